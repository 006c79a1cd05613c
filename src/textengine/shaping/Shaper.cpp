#include "textengine/shaping/Shaper.h"

#include "textengine/font/Font.h"
#include "textengine/layout/Locale.h"
#include "textengine/unicode/Characters.h"
#include "textengine/unicode/TextBreaks.h"

#include <iterator>
#include <utility>

// ---- Scripts

static int PrepareDefault(tle_buffer* buffer, int start, int end)
{
    return tle_shape_prepare_generic(buffer, start, end, 4, 0);
}

static int PrepareMarks(tle_buffer* buffer, int start, int end)
{
    return tle_shape_prepare_generic(buffer, start, end, 4, 0, true);
}

static int ShapeDefault(tle_buffer* buffer, int start, int end, int32_t resolution)
{
    return tle_shape_features(buffer, start, end, resolution, tle_script_ot_tag((*buffer)[start].script));
}

const tle_shaper& tle_shaper_of(int script)
{
    static constexpr tle_shaper kDefault = { PrepareDefault, ShapeDefault };
    static constexpr tle_shaper kArabic = { tle_arabic_prepare, tle_arabic_shape };
    static constexpr tle_shaper kHebrew = { PrepareMarks, ShapeDefault };
    static constexpr tle_shaper kIndic = { tle_indic_prepare, tle_indic_shape };
    static constexpr tle_shaper kKhmer = { tle_khmer_prepare, tle_indic_shape };
    static constexpr tle_shaper kThai = { tle_thai_prepare, tle_thai_shape };
    static constexpr tle_shaper kTibetan = { tle_tibetan_prepare, tle_tibetan_shape };

    switch (script) {
    case kScriptArabic:
        return kArabic;
    case kScriptHebrew:
        return kHebrew;
    case kScriptBengali:
    case kScriptDevanagari:
    case kScriptGujarati:
    case kScriptGurmukhi:
    case kScriptKannada:
    case kScriptMalayalam:
    case kScriptOriya:
    case kScriptSinhala:
    case kScriptTamil:
    case kScriptTelugu:
        return kIndic;
    case kScriptKhmer:
        return kKhmer;
    case kScriptLao:
    case kScriptThai:
        return kThai;
    case kScriptTibetan:
        return kTibetan;
    default:
        return kDefault;
    }
}

uint32_t tle_script_ot_tag(int script)
{
    static constexpr struct {
        int script;
        uint32_t tag;
    } kScriptTags[] = {
        { kScriptArabic, tle_tag("arab") },
        { kScriptArmenian, tle_tag("armn") },
        { kScriptBengali, tle_tag("bng2") },
        { kScriptBopomofo, tle_tag("bopo") },
        { kScriptBraille, tle_tag("brai") },
        { kScriptCanadian, tle_tag("cans") },
        { kScriptCherokee, tle_tag("cher") },
        { kScriptCyrillic, tle_tag("cyrl") },
        { kScriptDevanagari, tle_tag("dev2") },
        { kScriptEthiopic, tle_tag("ethi") },
        { kScriptGeorgian, tle_tag("geor") },
        { kScriptGreek, tle_tag("grek") },
        { kScriptGujarati, tle_tag("gjr2") },
        { kScriptGurmukhi, tle_tag("gur2") },
        { kScriptHangul, tle_tag("hang") },
        { kScriptHan, tle_tag("hani") },
        { kScriptHebrew, tle_tag("hebr") },
        { kScriptHiragana, tle_tag("kana") },
        { kScriptKanaBoth, tle_tag("kana") },
        { kScriptKatakana, tle_tag("kana") },
        { kScriptKhmer, tle_tag("khmr") },
        { kScriptKannada, tle_tag("knd2") },
        { kScriptLao, tle_tag("lao ") },
        { kScriptLatin, tle_tag("latn") },
        { kScriptMalayalam, tle_tag("mlm2") },
        { kScriptMongolian, tle_tag("mong") },
        { kScriptMyanmar, tle_tag("mymr") },
        { kScriptOgham, tle_tag("ogam") },
        { kScriptOriya, tle_tag("ory2") },
        { kScriptRunic, tle_tag("runr") },
        { kScriptSinhala, tle_tag("sinh") },
        { kScriptSyriac, tle_tag("syrc") },
        { kScriptTamil, tle_tag("tml2") },
        { kScriptTelugu, tle_tag("tel2") },
        { kScriptThaana, tle_tag("thaa") },
        { kScriptThai, tle_tag("thai") },
        { kScriptTibetan, tle_tag("tibt") },
    };
    for (const auto& row : kScriptTags) {
        if (row.script == script)
            return row.tag;
    }
    return tle_tag("DFLT");
}

uint32_t tle_language_tag(const tle_element& element)
{
    return tle_locale_ot_tag(element.locale);
}

// ---- Preparing characters

bool tle_is_line_control(int32_t character)
{
    return character == '\t' || character == '\n' || character == '\r' || character == 0x85 || character == 0x2028
        || character == 0x2029;
}

int tle_shape_control(tle_buffer* buffer, int position)
{
    tle_element& element = (*buffer)[position];
    element.isControl = true;
    element.zeroAdvance = true;
    const tle_element* const before = position > 0 ? &(*buffer)[position - 1] : nullptr;
    if (before && before->level == element.level && before->IsText() && element.breakState == kBreakNever) {
        const bool zeroAdvance = before->zeroAdvance;
        tle_buffer_merge(buffer, position - 1, position + 1, before->code);
        (*buffer)[position - 1].zeroAdvance = zeroAdvance;
        return -1;
    }
    element.code = ' ';
    return 0;
}

// Neither a control nor mirrored, which all but a few are.
static bool IsPlain(int32_t character, const CharacterRecord& known)
{
    return character > ' ' && !(known.flags & kCharacterIgnorable) && known.bidiClass != kBidiON
        && (known.lineBreakClass < kLineBK || known.lineBreakClass > kLineNL);
}

int tle_shape_prepare_generic(
    tle_buffer* buffer, int start, int end, int joinerLevel, int nonJoinerLevel, bool marksTakeNoRoom)
{
    for (int i = start; i < end; i++) {
        tle_element& element = (*buffer)[i];
        if (element.kind != kCharacter)
            continue;
        const int32_t character = element.code;
        const CharacterRecord& known = tle_character(character);
        if (marksTakeNoRoom)
            element.zeroAdvance = known.flags & kCharacterMark;
        if (IsPlain(character, known))
            continue;
        if (tle_is_line_control(character)) {
            const int clusterEnd = tle_buffer_cluster_end(buffer, i, end);
            element.code = ' ';
            for (int k = i + 1; k < clusterEnd; k++) {
                (*buffer)[k].code = ' ';
                (*buffer)[k].zeroAdvance = true;
            }
            i = clusterEnd - 1;
            continue;
        }
        if (character < ' ' || tle_is_default_ignorable(character)) {
            const int change = tle_shape_control(buffer, i);
            end += change;
            i += change;
            if (character == kZeroWidthJoiner || character == kZeroWidthNonJoiner) {
                tle_element& behind = (*buffer)[i + 1];
                behind.ligatureLevel = uint8_t(character == kZeroWidthJoiner ? joinerLevel : nonJoinerLevel);
                behind.hadJoiner = character == kZeroWidthJoiner; // ligatures of emoji name it
            }
        } else if (element.level % 2) {
            element.code = tle_mirror(character);
        }
    }
    return end;
}

// ---- What features depend on

namespace {

enum SettingGroup : uint8_t {
    kAlways = 0,
    kByCaseCode = 1,
    kByTitle = 2,
    kByDigitCase = 3,
    kByDigitWidth = 4,
    kBySlashedZero = 5,
    kByKerning = 6,
    kByLigatureLevel = 7,
    kByVariant = 8,
    kByKana = 9,
    kByWidth = 10,
    kByProportionalKana = 11,
    kByProportionalAlternates = 12,
    kByItalic = 13,
    kGroupCount = 14,
};

// Which settings occur in a range: a bit for each value of a group.
struct SettingSummary {
    uint16_t values[kGroupCount] = {};

    bool Has(int group, int value) const { return group == kAlways || values[group] >> value & 1; }

    SettingSummary(const tle_buffer& buffer, int start, int end)
    {
        uint32_t last = ~0u;
        for (int i = start; i < end; i++) {
            const tle_element& element = buffer[i];
            if (element.style.word != last)
                Add(tle_style { .word = last = element.style.word });
            if (i == start)
                continue;
            values[kByKerning] |= uint16_t(1 << element.kerning);
            values[kByLigatureLevel] |= uint16_t((2 << element.ligatureLevel) - 1); // and every lower one
        }
    }

private:
    void Add(tle_style style)
    {
        values[kByCaseCode] |= uint16_t(1 << style.caseCode);
        values[kByTitle] |= uint16_t(1 << style.title);
        values[kByDigitCase] |= uint16_t(1 << style.digitCase);
        values[kByDigitWidth] |= uint16_t(1 << style.digitWidth);
        values[kBySlashedZero] |= uint16_t(1 << style.slashedZero);
        values[kByVariant] |= uint16_t(1 << style.eastAsianVariant);
        values[kByKana] |= uint16_t(1 << style.kana);
        values[kByWidth] |= uint16_t(1 << style.widthVariant);
        values[kByProportionalKana] |= uint16_t(1 << style.proportionalKana);
        values[kByProportionalAlternates] |= uint16_t(1 << style.proportionalAlternates);
        values[kByItalic] |= uint16_t(1 << style.italic);
    }
};

template <class Test> bool AllGlyphs(const int* positions, int count, Test test)
{
    for (int i = positions[0]; i <= positions[count - 1]; i++) {
        if (!test(i))
            return false;
    }
    return true;
}

// The places between the glyphs of a match.
template <class Test> bool AllInside(const int* positions, int count, Test test)
{
    for (int i = positions[0] + 1; i <= positions[count - 1]; i++) {
        if (!test(i))
            return false;
    }
    return true;
}

bool IsKerned(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllInside(positions, count, [&](int i) { return buffer[i].kerning == kKerningOn; });
}
bool HasLigatureLevel(const tle_buffer& buffer, const int* positions, int count, int level)
{
    return AllInside(positions, count, [&](int i) { return buffer[i].ligatureLevel >= level; });
}

template <class Test> bool AllStyles(const tle_buffer& buffer, const int* positions, int count, Test test)
{
    return AllGlyphs(positions, count, [&](int i) { return test(buffer[i].style); });
}

bool IsVertical(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllGlyphs(positions, count, [&](int i) { return buffer[i].rotation == 1; });
}
bool IsTitle(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllStyles(buffer, positions, count, [](tle_style style) { return style.caseCode == 1 || style.title; });
}
bool IsUpperCase(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllStyles(
        buffer, positions, count, [](tle_style style) { return style.caseCode == 1 || style.caseCode == 2; });
}
bool HasCaseCode(const tle_buffer& buffer, const int* positions, int count, int value)
{
    return AllStyles(buffer, positions, count, [=](tle_style style) { return int(style.caseCode) == value; });
}
bool HasDigitCase(const tle_buffer& buffer, const int* positions, int count, int value)
{
    return AllStyles(buffer, positions, count, [=](tle_style style) { return int(style.digitCase) == value; });
}
bool HasDigitWidth(const tle_buffer& buffer, const int* positions, int count, int value)
{
    return AllStyles(buffer, positions, count, [=](tle_style style) { return int(style.digitWidth) == value; });
}
bool HasSlashedZero(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllStyles(buffer, positions, count, [](tle_style style) { return style.slashedZero; });
}
bool HasVariant(const tle_buffer& buffer, const int* positions, int count, int value)
{
    return AllStyles(buffer, positions, count, [=](tle_style style) { return int(style.eastAsianVariant) == value; });
}
bool IsKana(const tle_buffer& buffer, const int* positions, int count, int rotation)
{
    return AllGlyphs(positions, count, [&](int i) { return buffer[i].rotation == rotation && buffer[i].style.kana; });
}
bool HasWidth(const tle_buffer& buffer, const int* positions, int count, int value)
{
    return AllStyles(buffer, positions, count, [=](tle_style style) { return int(style.widthVariant) == value; });
}
bool IsProportionalKana(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllStyles(buffer, positions, count, [](tle_style style) { return style.proportionalKana; });
}
bool HasProportionalAlternates(const tle_buffer& buffer, const int* positions, int count, int rotation)
{
    return AllGlyphs(positions, count,
        [&](int i) { return buffer[i].rotation == rotation && buffer[i].style.proportionalAlternates; });
}
bool IsItalic(const tle_buffer& buffer, const int* positions, int count, int)
{
    return AllStyles(buffer, positions, count, [](tle_style style) { return style.italic; });
}

constexpr tle_script_feature kSubstitutions[] = {
    { tle_tag("case"), { IsUpperCase, 0, kAlways, 0 } },
    { tle_tag("titl"), { IsTitle, 1, kAlways, 0 } },
    { tle_tag("ccmp"), { nullptr, 0, kAlways, 0 } },
    { tle_tag("locl"), { nullptr, 0, kAlways, 0 } },
    { tle_tag("vert"), { IsVertical, 0, kAlways, 0 } },
    { tle_tag("lnum"), { HasDigitCase, 1, kByDigitCase, 1 } },
    { tle_tag("onum"), { HasDigitCase, 2, kByDigitCase, 2 } },
    { tle_tag("pnum"), { HasDigitWidth, 1, kByDigitWidth, 1 } },
    { tle_tag("tnum"), { HasDigitWidth, 2, kByDigitWidth, 2 } },
    { tle_tag("zero"), { HasSlashedZero, 1, kBySlashedZero, 1 } },
    { tle_tag("c2sc"), { HasCaseCode, 3, kByCaseCode, 3 } },
    { tle_tag("smcp"), { HasCaseCode, 4, kByCaseCode, 4 } },
    { tle_tag("jp78"), { HasVariant, 1, kByVariant, 1 } },
    { tle_tag("jp83"), { HasVariant, 2, kByVariant, 2 } },
    { tle_tag("jp90"), { HasVariant, 3, kByVariant, 3 } },
    { tle_tag("jp04"), { HasVariant, 4, kByVariant, 4 } },
    { tle_tag("expt"), { HasVariant, 5, kByVariant, 5 } },
    { tle_tag("hojo"), { HasVariant, 6, kByVariant, 6 } },
    { tle_tag("nlck"), { HasVariant, 7, kByVariant, 7 } },
    { tle_tag("trad"), { HasVariant, 8, kByVariant, 8 } },
    { tle_tag("tnam"), { HasVariant, 9, kByVariant, 9 } },
    { tle_tag("simp"), { HasVariant, 10, kByVariant, 10 } },
    { tle_tag("hkna"), { IsKana, 0, kByKana, 1 } },
    { tle_tag("vkna"), { IsKana, 1, kByKana, 1 } },
    { tle_tag("fwid"), { HasWidth, 1, kByWidth, 1 } },
    { tle_tag("hwid"), { HasWidth, 2, kByWidth, 2 } },
    { tle_tag("qwid"), { HasWidth, 3, kByWidth, 3 } },
    { tle_tag("twid"), { HasWidth, 4, kByWidth, 4 } },
    { tle_tag("pwid"), { HasWidth, 5, kByWidth, 5 } },
    { tle_tag("pkna"), { IsProportionalKana, 1, kByProportionalKana, 1 } },
    { tle_tag("ital"), { IsItalic, 1, kByItalic, 1 } },
    { tle_tag("rlig"), { HasLigatureLevel, 1, kByLigatureLevel, 1 } },
    { tle_tag("liga"), { HasLigatureLevel, 2, kByLigatureLevel, 2 } },
    { tle_tag("clig"), { HasLigatureLevel, 2, kByLigatureLevel, 2 } },
    { tle_tag("dlig"), { HasLigatureLevel, 3, kByLigatureLevel, 3 } },
    { tle_tag("hlig"), { HasLigatureLevel, 4, kByLigatureLevel, 4 } },
};

constexpr tle_script_feature kPositions[] = {
    { tle_tag("cpsp"), { IsUpperCase, 0, kAlways, 0 } },
    { tle_tag("palt"), { HasProportionalAlternates, 0, kByProportionalAlternates, 1 } },
    { tle_tag("vpal"), { HasProportionalAlternates, 1, kByProportionalAlternates, 1 } },
    { tle_tag("mark"), { nullptr, 0, kAlways, 0 } },
    { tle_tag("mkmk"), { nullptr, 0, kAlways, 0 } },
    { tle_tag("kern"), { IsKerned, 1, kByKerning, 1 } },
};

// The features of one request; those that can't apply are left out.
class FeatureRequest {
public:
    explicit FeatureRequest(const SettingSummary& summary)
        : m_summary(summary)
    {
    }

    void Add(const tle_script_feature* features, int count)
    {
        for (int i = 0; i < count && m_count < kMost; i++) {
            if (!m_summary.Has(features[i].record.group, features[i].record.value) || !IsWanted(features[i].tag))
                continue;
            m_tags[m_count] = features[i].tag;
            m_records[m_count++] = features[i].record;
        }
    }

    const uint32_t* Tags() const { return m_tags; }
    int Count() const { return m_count; }
    tle_feature_filter Filter() const { return { m_records }; }

private:
    static constexpr int kMost = 64;

    bool IsWanted(uint32_t tag) const
    {
        const bool hasTitle = m_summary.Has(kByCaseCode, 1);
        if (tag == tle_tag("case") || tag == tle_tag("cpsp"))
            return hasTitle || m_summary.Has(kByCaseCode, 2);
        return tag != tle_tag("titl") || hasTitle || m_summary.Has(kByTitle, 1);
    }

    const SettingSummary& m_summary;
    uint32_t m_tags[kMost];
    tle_feature_record m_records[kMost];
    int m_count = 0;
};

} // namespace

// ---- Advances

static int32_t RoundedAdvance(const tle_font* font, const tle_element& element, int32_t resolution, int32_t advance)
{
    constexpr int32_t kUsualResolution = 72 * kTleOne;

    tle_status failure = 0;
    const int32_t pixels = (tle_muldiv(resolution, element.fontSize, kUsualResolution) + kTleOne / 2) >> 11;
    if (pixels <= 0)
        return advance;
    const int width = tle_font_pixel_advance(&failure, font, uint32_t(element.code), pixels);
    return tle_muldiv(width, font->head.unitsPerEm, pixels);
}

// A wide character whose ink fills half of it gives the other half up.
static void CutHalf(tle_buffer* buffer, int index, int32_t em, int32_t& xOffset, int32_t& left, int32_t& right)
{
    enum { kKeepMiddle = 1, kKeepStart = 2 }; // 0: the end

    tle_element& element = (*buffer)[index];
    if (element.xAdvance != em || element.halfWidth > kKeepStart)
        return;
    const int32_t half = em / 2;
    if (element.halfWidth == kKeepStart) {
        right -= half;
    } else {
        const int32_t cut = element.halfWidth == kKeepMiddle ? half / 2 : half;
        xOffset -= cut;
        left -= cut;
        right -= element.halfWidth == kKeepMiddle ? cut : 0;
    }
    element.xAdvance = half;
}

static void PlaceDefault(tle_buffer* buffer, int start, int end, const tle_font* font, int32_t resolution)
{
    const int rotation = (*buffer)[start].rotation;
    const int32_t em = font->head.unitsPerEm;
    const bool isVertical = rotation == 1 || rotation == 3;
    const bool rounds = resolution != 0 && tle_font_is_device(font);
    tle_status failure = 0;
    for (int i = start; i < end; i++) {
        tle_element& element = (*buffer)[i];
        element.onBaseline = true;
        element.isAttached = false;
        if (element.kind == kSpaceGlyph)
            continue;
        const uint32_t glyph = uint32_t(element.code);
        int32_t advance = 0;
        if (!element.zeroAdvance) {
            advance = isVertical ? tle_font_vadvance(&failure, font, glyph) : tle_font_advance(&failure, font, glyph);
            if (rounds && !isVertical)
                advance = RoundedAdvance(font, element, resolution, advance);
        }
        int32_t xOffset = rotation == 2 ? advance : 0;
        if (isVertical) {
            const int32_t origin = tle_font_vertical_origin(&failure, font, glyph);
            xOffset = rotation == 1 ? origin : advance - origin;
        }
        int32_t left = xOffset;
        int32_t right = advance - left;
        element.xAdvance = advance;
        CutHalf(buffer, i, em, xOffset, left, right);
        element.boxRight = right;
        if (!element.own && xOffset == 0 && left == 0) // as in common
            continue;
        tle_buffer_set(buffer, i, &tle_attrs::xOffset, xOffset);
        tle_buffer_set(buffer, i, &tle_attrs::boxLeft, left);
        tle_buffer_set(buffer, i, &tle_attrs::yOffset, 0);
        tle_buffer_set(buffer, i, &tle_attrs::yAdvance, 0);
    }
}

static void KernByTable(tle_buffer* buffer, int start, int end, const tle_font* font)
{
    for (int i = start; i + 1 < end; i++) {
        if ((*buffer)[i + 1].kerning != kKerningOn)
            continue;
        tle_status failure = 0;
        const int32_t change
            = font->kerning->Pair(&failure, uint32_t((*buffer)[i].code), uint32_t((*buffer)[i + 1].code));
        if (!failure)
            (*buffer)[i].xAdvance += change;
    }
}

// ---- The driver

// What a font does wrong costs its features, not the text.
static void KeepMemoryFailure(tle_buffer* buffer, tle_status failure)
{
    if (tle_kind_of(failure) == kTleNoMemory)
        tle_set_error(&buffer->status, failure);
}

int tle_shape_features(tle_buffer* buffer, int start, int end, int32_t resolution, uint32_t scriptTag,
    tle_script_features substitutions, tle_script_features positions)
{
    const tle_font* const font = (*buffer)[start].font;
    const uint32_t language = tle_language_tag((*buffer)[start]);
    const SettingSummary summary(*buffer, start, end);
    tle_status failure = 0;
    if (tle_font_has(font, tle_font::kGsub)) {
        FeatureRequest request(summary);
        request.Add(kSubstitutions, int(std::size(kSubstitutions)));
        request.Add(substitutions.features, substitutions.count);
        const tle_feature_filter filter = request.Filter();
        end = tle_font_apply_features(font, &failure, tle_tag("GSUB"), scriptTag, language, request.Tags(),
            request.Count(), buffer, start, end, start, end, &filter);
        KeepMemoryFailure(buffer, std::exchange(failure, 0)); // the other tables may be sound
    }
    PlaceDefault(buffer, start, end, font, resolution);

    const uint32_t kern = tle_tag("kern");
    if (font->kerning && summary.Has(kByKerning, kKerningOn)
        && !(tle_font_has(font, tle_font::kGpos)
            && tle_font_has_lookups(font, &failure, tle_tag("GPOS"), scriptTag, language, &kern, 1)))
        KernByTable(buffer, start, end, font);
    KeepMemoryFailure(buffer, std::exchange(failure, 0));

    if (tle_font_has(font, tle_font::kGpos)) {
        FeatureRequest request(summary);
        request.Add(kPositions, int(std::size(kPositions)));
        request.Add(positions.features, positions.count);
        const tle_feature_filter filter = request.Filter();
        end = tle_font_apply_features(font, &failure, tle_tag("GPOS"), scriptTag, language, request.Tags(),
            request.Count(), buffer, start, end, start, end, &filter);
    }
    KeepMemoryFailure(buffer, failure);
    return end;
}

int tle_shape_stages(tle_buffer* buffer, int start, int end, uint32_t scriptTag, tle_script_features features)
{
    constexpr int kMost = 16;
    uint32_t tags[kMost];
    tle_feature_record records[kMost];
    for (int i = 0; i < features.count; i++) {
        tags[i] = features.features[i].tag;
        records[i] = features.features[i].record;
    }
    const tle_element& first = (*buffer)[start];
    const tle_feature_filter filter = { records, true };
    tle_status failure = 0;
    end = tle_font_apply_features(first.font, &failure, tle_tag("GSUB"), scriptTag, tle_language_tag(first), tags,
        features.count, buffer, start, end, start, end, &filter);
    KeepMemoryFailure(buffer, failure);
    return end;
}
