// Thai and Lao. Thai fonts without features have marks in several places, under numbers
// that makers agreed on.

#include "textengine/font/Font.h"
#include "textengine/shaping/Shaper.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr int32_t kThai = 0x0e00;
constexpr int32_t kLastMark = 0x0e4f;

enum MarkClass : uint8_t {
    kOther = 0,
    kConsonant = 1,
    kTallConsonant = 2,     // reaches up where marks stand
    kDeepConsonant = 3,     // reaches down where vowels stand
    kCuttableConsonant = 4, // its lower part may go
    kAboveVowel = 5,
    kBelowVowel = 6,
    kTone = 7,
};

MarkClass ClassOf(int value) // the character's low byte
{
    switch (value) {
    case 0x1b:
    case 0x1d:
    case 0x1f:
    case 0x2c:
        return kTallConsonant;
    case 0x0e:
    case 0x0f:
    case 0x24:
    case 0x26:
        return kDeepConsonant;
    case 0x0d:
    case 0x10:
        return kCuttableConsonant;
    case 0x31:
    case 0x47:
    case 0x4d:
        return kAboveVowel;
    }
    if (value >= 0x34 && value <= 0x37)
        return kAboveVowel;
    if (value >= 0x38 && value <= 0x3a)
        return kBelowVowel;
    if (value >= 0x48 && value <= 0x4e)
        return kTone;
    return value >= 0x01 && value <= 0x2e ? kConsonant : kOther;
}

struct PresentationForms {
    uint8_t value;
    uint16_t left;    // beside a tall consonant
    uint16_t lowLeft; // there, without a vowel below
    uint16_t low;     // without a vowel below; of lower vowels: beneath a deep consonant
};

constexpr PresentationForms kForms[] = {
    { 0x31, 0xf710, 0, 0 },
    { 0x34, 0xf701, 0, 0 },
    { 0x35, 0xf702, 0, 0 },
    { 0x36, 0xf703, 0, 0 },
    { 0x37, 0xf704, 0, 0 },
    { 0x38, 0, 0, 0xf718 },
    { 0x39, 0, 0, 0xf719 },
    { 0x3a, 0, 0, 0xf71a },
    { 0x47, 0xf712, 0, 0 },
    { 0x48, 0xf713, 0xf705, 0xf70a },
    { 0x49, 0xf714, 0xf706, 0xf70b },
    { 0x4a, 0xf715, 0xf707, 0xf70c },
    { 0x4b, 0xf716, 0xf708, 0xf70d },
    { 0x4c, 0xf717, 0xf709, 0xf70e },
    { 0x4d, 0xf711, 0, 0 },
    { 0x4e, 0x0e4e, 0x0e4e, 0x0e4e },
};

// Puts the right forms of marks, where the font can't do it.
class FormChooser {
public:
    explicit FormChooser(tle_buffer* buffer)
        : m_buffer(*buffer)
    {
    }

    void Visit(int index)
    {
        const int value = m_buffer[index].shaperValue;
        const PresentationForms* const forms = std::find_if(
            std::begin(kForms), std::end(kForms), [=](const PresentationForms& each) { return each.value == value; });
        switch (const MarkClass markClass = ClassOf(value)) {
        case kAboveVowel:
            if (m_state == kTallConsonant)
                Put(index, forms->left);
            m_hasVowelAbove = true;
            break;
        case kBelowVowel:
            if (m_state == kCuttableConsonant) {
                Put(m_consonant, m_buffer[m_consonant].shaperValue == 0x0d ? 0xf70f : 0xf700);
                m_state = kConsonant;
            } else if (m_state == kDeepConsonant) {
                Put(index, forms->low);
            }
            break;
        case kTone:
            if (m_state == kTallConsonant)
                Put(index, m_hasVowelAbove ? forms->left : forms->lowLeft);
            else if (!m_hasVowelAbove)
                Put(index, forms->low);
            break;
        default:
            m_state = markClass;
            m_consonant = index;
            m_hasVowelAbove = false;
        }
    }

private:
    void Put(int index, int32_t character)
    {
        tle_status failure = 0;
        m_buffer[index].code = int32_t(tle_font_glyph(&failure, m_buffer[index].font, character));
    }

    tle_buffer& m_buffer;
    MarkClass m_state = kOther; // of the last consonant
    int m_consonant = 0;
    bool m_hasVowelAbove = false;
};

// SARA AM is a ring above and a vowel behind; tones stand over the ring.
int SplitVowels(tle_buffer* buffer, int start, int end)
{
    constexpr int32_t kThaiAm = 0x0e33, kLaoAm = 0x0eb3;

    for (int i = start; i < end; i++) {
        const int32_t character = (*buffer)[i].code;
        if ((*buffer)[i].kind != kCharacter || (character != kThaiAm && character != kLaoAm))
            continue;
        const int32_t script = character & ~0x7f; // 0x0e00 or 0x0e80
        const int32_t parts[] = { script + 0x4d, script + 0x32 };
        tle_buffer_expand(buffer, i, parts, 2);
        if (buffer->status)
            return end;
        const auto isTone = [&](int index) {
            const int32_t before = (*buffer)[index].code - script;
            return (*buffer)[index].kind == kCharacter && before >= 0x48 && before <= 0x4b;
        };
        int to = i;
        while (to > start && isTone(to - 1))
            to--;
        tle_buffer_move(buffer, i, to);
        end++;
        i++;
    }
    return end;
}

} // namespace

int tle_thai_prepare(tle_buffer* buffer, int start, int end)
{
    end = SplitVowels(buffer, start, end);
    for (int i = start; i < end; i++) {
        tle_element& element = (*buffer)[i];
        const bool isThai = element.kind == kCharacter && element.code > kThai && element.code <= kLastMark;
        element.shaperValue = uint8_t(isThai ? element.code - kThai : 0);
    }
    return tle_shape_prepare_generic(buffer, start, end, 4, 0);
}

int tle_thai_shape(tle_buffer* buffer, int start, int end, int32_t resolution)
{
    if (!tle_font_has((*buffer)[start].font, tle_font::kGsub)) {
        FormChooser chooser(buffer);
        for (int i = start; i < end; i++)
            chooser.Visit(i);
    }
    return tle_shape_features(buffer, start, end, resolution, tle_script_ot_tag((*buffer)[start].script));
}
