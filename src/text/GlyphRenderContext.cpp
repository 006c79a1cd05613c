/*
 * Places glyphs on the device and gets their pictures by rendering outlines or from the text
 * engine. The constructor splits the transform into axes, scale and rotation for the later steps.
 * AddGlyph and LayoutGlyph meet in LayoutOnDevice, which snaps the pen, picks a settings row,
 * computes the box and lists a record without a picture; RenderAaGlyph makes the picture later
 * from such a record and row. AddPicture instead lists records with finished pictures. Outlines
 * and pictures are kept in the caches of TextRendererSettings, and images are counted: one
 * reference for the cache, one for each record.
 */
#include "text/GlyphRenderContext.h"

#include "display/CharacterDef.h"
#include "display/EngineFont.h"
#include "display/SObject.h"
#include "display/ShapeFills.h"
#include "display/TextHooks.h"
#include "display/TextRenderOptions.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/DrawTransform.h"
#include "raster/GlyphHooks.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"
#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/ColorTransformTable.h"
#include "text/GlyphOutlines.h"
#include "textengine/aa/AaNumbers.h"
#include "textengine/cff/Renderer.h"
#include "textengine/unicode/Characters.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr int kMostPixels = 1024; // a glyph that large isn't drawn

CharacterDef& FontOf(const GlyphRecord& glyph)
{
    return static_cast<CharacterDef&>(*glyph.font);
}

ScriptPlayer* MovieOf(const SObject& node)
{
    const ScriptThread* movie = ScriptThread::Of(node.character);
    return movie ? static_cast<ScriptPlayer*>(movie->rootMovie) : nullptr;
}

int VersionOf(const CharacterDef& font)
{
    return font.movie ? font.movie->GetSwfVersion() : 10;
}

uint32_t Premultiplied(uint32_t argb, const ColorTransformData& transform)
{
    WidePixel color
        = { uint16_t(argb & 0xff), uint16_t(argb >> 8 & 0xff), uint16_t(argb >> 16 & 0xff), uint16_t(argb >> 24) };
    // The transform works on straight channels, so premultiplying comes after it. 0xff804020 is
    // spread as 0x20, 0x40, 0x80, 0xff, blue first.
    ApplyColorTransformToWide(transform, &color, 1);
    return PremultiplyArgb(PackWide(color));
}

AaRenderSettings SettingsOf(CorePlayer& player, const GlyphRecord& glyph, const CsmSettings& row)
{
    AaRenderSettings settings;
    settings.x = settings.anchorX = glyph.x;
    settings.y = settings.anchorY = glyph.y;
    // Quarters of a pixel: 240 twips were stored as 48, which gives 12. The text's scale stays
    // apart in scaleX and scaleY.
    settings.size = float(glyph.size4) / 4;
    settings.scaleX = glyph.scaleX;
    settings.scaleY = glyph.scaleY;
    settings.angle = glyph.rotation;
    settings.lcdMode = glyph.lcd;
    // Turned glyphs aren't fitted. Han and Hiragana glyphs of newer fonts get strokes fitted
    // instead of pixels, decided here so that layout and rendering agree.
    settings.gridFitType = glyph.rotation != 0 ? int32_t(kAaFitNone) : glyph.gridFit;
    if (settings.gridFitType == kAaFitPixel && VersionOf(FontOf(glyph)) >= 10
        && FontOf(glyph).tagCode != kTagDefineFont4) {
        const int script = tle_script_of(glyph.code);
        if (script == kScriptHan || script == kScriptHiragana)
            settings.gridFitType = kAaFitStrokes;
    }
    settings.outsideCutoff = row.adjustedOutside;
    settings.insideCutoff = row.adjustedInside;
    settings.colourLimitOn = player.GetSwfVersion() >= 9;
    settings.colourLimitStrength = player.GetSwfVersion() == 9 ? 1.0f : 0.5f;
    return settings;
}

bool UsesHalfPixels(const GlyphRecord& glyph)
{
    return VersionOf(FontOf(glyph)) > 8;
}

// An outline from the cache, or a new one.
class Edges {
public:
    Edges(CorePlayer& player, TextRendererSettings& settings, const GlyphRecord& glyph)
        : m_engine(settings.Engine())
    {
        const uint32_t key[] = { glyph.fontHash, glyph.code, OutlineScale(glyph) };
        const uint32_t now = TextRendererSettings::Now();
        bool isKnown = false;
        void* found = AaCacheFind(m_engine, settings.EdgeCache(), key, true, isKnown, now);
        if (isKnown) {
            m_outline = static_cast<AaNormalizedOutline*>(found);
            return;
        }
        BuiltOutline built;
        // A glyph without an outline leaves Get null and isn't remembered, so it is built again
        // next time.
        if (!BuildGlyphOutline(player, settings, FontOf(glyph), glyph.code, float(key[2]) / 65536, built))
            return;
        m_outline = AaNormalizeOutline(m_engine, &built.outline);
        // An outline that the cache refuses belongs to this object and goes with it; one that the
        // cache took must not be freed here.
        m_isOwn = !m_outline || !AaCacheInsert(m_engine, settings.EdgeCache(), found, key, m_outline, now);
    }
    ~Edges()
    {
        if (m_isOwn)
            FixedFree(m_outline);
    }
    Edges(const Edges&) = delete;

    const AaNormalizedOutline* Get() const { return m_outline; }

private:
    // The hinting of CFF glyphs depends on their size, that of others comes later.
    static uint32_t OutlineScale(const GlyphRecord& glyph)
    {
        if (FontOf(glyph).tagCode != kTagDefineFont4)
            return 0;
        const bool isFitted = glyph.gridFit == kAaFitPixel || glyph.gridFit == kAaFitSubpixel;
        // A fitted glyph of size4 48 and scaleY 2 is asked for at 24 pixels, in 16.16; unfitted
        // ones share an em of 1,024 pixels, one for each unit of the outline.
        return isFitted ? uint32_t(AaToInt(float(glyph.size4) * glyph.scaleY / 4 * 65536)) : 1024u << 16;
    }

    const AaContext* m_engine;
    AaNormalizedOutline* m_outline = nullptr;
    bool m_isOwn = false;
};

uint32_t ToFixed(float value)
{
    return uint32_t(AaToInt(value * 65536));
}

// Whole pixels are masked off the place, so 10.25 and 99.25 share a picture, and so does -0.75, as
// 0x4000 is left of each. Rotation is missing because RenderAaGlyph looks up unturned glyphs only,
// and colour because a picture holds coverage alone. The first word stays below 0x10000, which
// sets these keys apart from AddPicture's.
struct BitmapKey {
    uint32_t words[10];

    BitmapKey(CorePlayer& player, const GlyphRecord& glyph, const CsmSettings& row)
        : words { uint32_t(glyph.gridFit) | uint32_t(glyph.lcd) << 8, glyph.fontHash, glyph.code,
            (ToFixed(glyph.x) & 0xffff) << 16 | (ToFixed(glyph.y) & 0xffff), uint32_t(glyph.size4),
            ToFixed(glyph.scaleX), ToFixed(glyph.scaleY), ToFixed(row.adjustedInside), ToFixed(row.adjustedOutside),
            uint32_t(VersionOf(FontOf(glyph))) << 16 | uint32_t(player.GetSwfVersion()) }
    {
    }
};

// So that painting can jump over them: a word before k others without coverage says so.
void EncodeEmptyRuns(AaGlyphImage& image)
{
    constexpr uint32_t kLongest = 255;

    auto* row = reinterpret_cast<uint32_t*>(image.pixels);
    // Goes through each row from right to left, as a word tells what follows it. May run only once
    // on an image: it clears the top byte of covered words, by which they are recognised.
    for (int y = 0; y < image.height; y++, row += image.width) {
        uint32_t run = 0; // of empty words from here on
        for (int x = image.width - 1; x >= 0; x--) {
            const bool isEmpty = row[x] >> 24 == 0;
            // Capped at 256, so that run - 1 fits the top byte. Three empty words before a covered
            // one get 2, 1 and 0 there.
            run = isEmpty ? std::min(run + 1, kLongest + 1) : 0;
            row[x] = isEmpty ? (run - 1) << 24 : row[x] & 0xffffff;
        }
    }
}

void PlaceGlyph(GlyphRecord& glyph, int originX, int originY, int width, int height)
{
    glyph.x0 = originX;
    glyph.x1 = originX + width;
    // The origin counts upwards, the record downwards: originY -2 and height 12 give top -10 and
    // bottom 2.
    glyph.top = -(originY + height);
    glyph.bottom = glyph.top + height;
}

} // namespace

bool WantsAdvancedAntiAliasing(SObject& node)
{
    const TextRenderOptions* options = node.GetTextObject();
    const ScriptPlayer* movie = MovieOf(node);
    int type = options->antiAliasType;
    // A switch set for the whole movie beats the text's own choice; without either, version 8 and
    // later get the advanced kind.
    if (movie && movie->antiAliasing != TextRendererSettings::kNoSwitch)
        type = movie->antiAliasing;
    else if (type == TextRenderOptions::kDefault)
        type = node.GetSwfVersion() >= 8 ? TextRenderOptions::kAdvanced : TextRenderOptions::kNormal;
    return type == TextRenderOptions::kAdvanced;
}

bool UsesAdvancedAntiAliasing(SObject& node)
{
    constexpr int kLargestScale = 4;
    return WantsAdvancedAntiAliasing(node) && node.GetRasterContext()->GetScale() <= kLargestScale;
}

// ---- Layout

GlyphRenderContext::GlyphRenderContext(SObject& node, const DrawTransform& transform, int turns)
    : m_node(node)
    , m_player(*CorePlayer::Of(&node))
    , m_transform(transform)
    , m_settings(TextRendererSettings::Of(m_player))
{
    const float parts = float(node.GetRasterContext()->GetScale());
    const Matrix2D& matrix = transform.matrix;
    m_a = float(MatrixGetA(matrix)) / parts;
    m_b = float(MatrixGetB(matrix)) / parts;
    m_c = float(MatrixGetC(matrix)) / parts;
    m_d = float(MatrixGetD(matrix)) / parts;
    m_tx = float(matrix.tx) / parts;
    m_ty = float(matrix.ty) / parts;
    float* axes = m_axes;
    for (const float axis : { m_a, m_b, m_c, m_d })
        *axes++ = axis;
    // Only the axes of the glyphs are turned; m_a to m_d keep the transform. One turn makes (0,
    // -1, 1, 0) of (1, 0, 0, 1): the baseline then runs up the screen, and m_rotation is a
    // positive quarter turn.
    for (int i = 0; i < turns; i++) { // each to the left
        const float x[] = { m_axes[0], m_axes[1] };
        m_axes[0] = -m_axes[2];
        m_axes[1] = -m_axes[3];
        m_axes[2] = x[0];
        m_axes[3] = x[1];
    }
    m_scaleX = std::hypot(m_axes[0], m_axes[1]) * kTwips;
    m_scaleY = std::hypot(m_axes[2], m_axes[3]) * kTwips;
    m_rotation = -std::atan2(m_axes[1], m_axes[0]);

    constexpr float kStraight = 0.001f;
    // Holds for a positive determinant, so nothing mirrored or of no size, and for axes whose
    // cosine is at most 0.001, so nothing slanted. Their lengths may differ.
    m_isTurnedOnly = m_axes[0] * m_axes[3] > m_axes[1] * m_axes[2]
        && std::fabs(m_axes[0] * m_axes[2] + m_axes[1] * m_axes[3]) * kTwips * kTwips
            <= kStraight * m_scaleX * m_scaleY;
    const int wanted = node.GetTextObject()->gridFitType;
    m_gridFit = wanted <= kAaFitSubpixel ? wanted : int(kAaFitPixel);
    // The slightest rotation would turn off fitting in SettingsOf and the cache in RenderAaGlyph,
    // so one below 0.001 radians is dropped when glyphs are to be fitted.
    if (m_gridFit != kAaFitNone && std::fabs(m_rotation) < kStraight)
        m_rotation = 0;
    // Coverage of single stripes only holds over opaque pixels.
    m_stripes = m_settings.displayMode == TextRendererSettings::kStripes && m_rotation == 0
        && transform.layers.GetCount() == 0 && !DisplayContext::Of(&node)->isTransparent;
}

// The list's fill covers the text's box, with some room for what sticks out.
GlyphRunList* GlyphRenderContext::GetGlyphList()
{
    constexpr int kMargin = 60; // twips

    // Made when the first glyph needs it, so a context that only measures adds no fill. After a
    // failure the next glyph tries again.
    if (m_list)
        return m_list;
    uint32_t index = 0;
    RFillStyle* fill = AddSpecialFillRecord(&m_node, index, m_stripes);
    if (!fill)
        return nullptr;
    IntRect bounds = m_node.GetCharacterBounds(Strokes::with);
    bounds.Inflate(kMargin);
    AddTransformedRectToRegion(bounds, m_transform.matrix, fill, m_node.GetDisplay(), m_node.cachedEdges);
    m_list = fill->GetGlyphs();
    return m_list;
}

CsmSettings GlyphRenderContext::FindRow(CharacterDef& font, float size, uint32_t color)
{
    const ScriptPlayer* const movie = MovieOf(m_node);
    if (m_font != &font) {
        m_font = &font;
        m_entry = m_settings.FindFontEntry(ScriptThread::Of(m_node.character), font);
    }
    const int type = CsmColorType(color);
    const CsmFontEntry* const builtIn = m_settings.FindBuiltIn(*m_entry);
    const bool isSwitched = movie && movie->antiAliasing != TextRendererSettings::kNoSwitch;
    CsmRowPair rows;
    // The font's own rows for the colour's type come first, then built-in ones, then both for the
    // other type; the first that aren't empty stay. A movie's switch leaves out the font's own
    // rows.
    for (const int each : { type, 1 - type }) {
        if (rows.IsEmpty() && !isSwitched)
            rows = FindCsmRows(*m_entry, size, each);
        if (rows.IsEmpty() && builtIn)
            rows = FindCsmRows(*builtIn, size, each);
    }
    return InterpolateCsmRow(m_node.GetTextObject(), size, rows);
}

// Few different fractions let glyphs share their pictures.
GlyphRenderContext::Place GlyphRenderContext::Snap(const CharacterDef& font, Place pen) const
{
    const auto round
        = [](float value, float parts, float shift = 0) { return std::nearbyint(value * parts + shift) / parts; };
    // Whole degrees, so 0.4 counts as upright. At angles other than quarter turns the pen stays
    // exact.
    const int degrees = int(std::nearbyint(m_rotation / 3.141f * 180));
    if (degrees % 90 != 0)
        return pen;
    const bool isFitted = m_gridFit != kAaFitNone;
    if (font.tagCode == kTagDefineFont4) {
        // Fitting takes whole pixels across the baseline: of x for text on its side, of y for
        // upright text.
        if (degrees % 180 != 0)
            return { isFitted ? std::nearbyint(pen.x) : round(pen.x, 4), round(pen.y, 4) };
        return { round(pen.x, m_gridFit == kAaFitPixel ? 8 : 4), isFitted ? std::nearbyint(pen.y) : round(pen.y, 4) };
    }
    // The shift adds half a pixel before rounding: with eighths, 10.3 becomes 86.4, then 86 / 8 =
    // 10.75. Here y is the fitted one even for text on its side.
    const float x = m_gridFit == kAaFitPixel ? round(pen.x, 8, 4) : round(pen.x, 4, 2);
    return { x, isFitted ? std::nearbyint(pen.y) : round(pen.y, 4) };
}

bool GlyphRenderContext::AddGlyph(CharacterDef* font, uint16_t code, int height, uint32_t color, int x, int y)
{
    const float parts = float(m_node.GetRasterContext()->GetScale());
    return LayoutOnDevice(*font, code, height, color, { float(x) / parts, float(y) / parts }, false, nullptr);
}

bool GlyphRenderContext::LayoutGlyph(CharacterDef& font, uint16_t code, int height, uint32_t color, float x, float y,
    bool measureOnly, AaGlyphScale* scale)
{
    return LayoutOnDevice(font, code, height, color, OnDevice(x, y), measureOnly, scale);
}

bool GlyphRenderContext::LayoutOnDevice(
    CharacterDef& font, uint16_t code, int height, uint32_t color, Place pen, bool measureOnly, AaGlyphScale* scale)
{
    const bool isKnown
        = font.tagCode == kTagDefineFont2 || font.tagCode == kTagDefineFont3 || font.tagCode == kTagDefineFont4;
    // In device pixels: 240 twips at a scale of 2 give 24. The tests below are written as
    // negations so that a NaN fails them too.
    const float size = float(height) * m_scaleY / kTwips;
    // Mirrored or slanted, larger than any picture, or nowhere near the screen.
    if (!isKnown || !m_isTurnedOnly || height <= 0 || !(size < kMostPixels) || !(std::fabs(pen.x) < 1e6f)
        || !(std::fabs(pen.y) < 1e6f))
        return false;
    pen = Snap(font, pen);
    GlyphRecord glyph;
    glyph.font = &font;
    glyph.code = code;
    glyph.fontHash = FontContentHash(m_player, font);
    glyph.x = pen.x;
    glyph.y = -pen.y;
    // Unscaled, in quarters of a pixel, capped at what 16 bits hold: very large text under a small
    // scale passes the test on size above.
    glyph.size4 = int16_t(std::min(std::nearbyint(float(height) / 5), 32767.0f));
    glyph.scaleX = m_scaleX;
    glyph.scaleY = m_scaleY;
    glyph.rotation = m_rotation;
    glyph.lcd = m_stripes;
    glyph.gridFit = uint8_t(m_gridFit);
    if (!glyph.fontHash)
        return false;

    const CsmSettings row = FindRow(font, size, color);
    const Edges edges(m_player, m_settings, glyph);
    // No outline means nothing to draw, which is success if the font has the glyph and failure if
    // it doesn't; scale isn't written then, so callers can't count on it. For fonts of the text
    // engine a missing glyph can't be told from a space here.
    if (!edges.Get())
        return font.tagCode == kTagDefineFont4 || FindGlyphOfCode(font, code) >= 0; // a space
    AaPlacement placement;
    AaPixelBox box;
    AaGlyphScale fitted;
    AaComputePlacement(m_settings.Engine(), edges.Get(), SettingsOf(m_player, glyph, row), placement, box, fitted,
        nullptr, UsesHalfPixels(glyph));
    if (scale)
        *scale = fitted;
    // Before GetGlyphList, which would add a fill.
    if (measureOnly)
        return true;
    GlyphRunList* list = GetGlyphList();
    if (!list || box.width >= kMostPixels || box.height >= kMostPixels)
        return false;
    PlaceGlyph(glyph, box.originX, box.originY, box.width, box.height);
    glyph.color = Premultiplied(color, m_transform.colorTransform);
    // No picture yet: RenderAaGlyph makes it from this record and the same row.
    list->AddGlyph(glyph, row);
    return true;
}

// ---- Pictures of the text engine

namespace {

struct PicturePlace {
    double x;
    double y;
    int shift = 0; // stripes to the right
};

double RoundUp(double value) // of ties
{
    return std::floor(value + 0.5);
}

double RoundDown(double value)
{
    return std::ceil(value - 0.5);
}

// Engine rows go down the screen, a glyph image's go up.
AaGlyphImage* CopyPicture(const AaContext* engine, const tle_glyph_bitmap& picture, bool isStriped)
{
    AaGlyphImage* image = AaCreateGlyphImage(engine, isStriped, picture.width, picture.height, 2);
    if (!image)
        return nullptr;
    image->extra[0] = uint32_t(picture.left);
    image->extra[1] = uint32_t(picture.top);
    const int width = picture.width;
    for (int y = 0; y < picture.height; y++) {
        const uint8_t* from = picture.pixels.Data() + (picture.height - 1 - y) * picture.pitch;
        if (!isStriped) {
            std::copy_n(from, width, image->pixels + y * width);
            continue;
        }
        auto* to = reinterpret_cast<uint32_t*>(image->pixels) + y * width;
        for (int x = 0; x < width; x++, from += 3) {
            // Bytes 0x10, 0x20, 0x30 become 0xff102030; the top byte marks a covered word until
            // EncodeEmptyRuns replaces it.
            const uint32_t stripes = uint32_t(from[0] << 16 | from[1] << 8 | from[2]);
            to[x] = stripes ? 0xff000000 | stripes : 0;
        }
    }
    if (isStriped)
        EncodeEmptyRuns(*image);
    image->refCount = 1;
    return image;
}

} // namespace

bool GlyphRenderContext::AddPicture(
    CharacterDef& font, uint16_t glyph, float height, float skew, bool isHinted, uint32_t color, float x, float y)
{
    constexpr float kLargestSize = 100;

    const Place pen = OnDevice(x, y);
    const float size = height * m_scaleY / kTwips;
    const uint32_t hash = FontContentHash(m_player, font);
    if (!(size > 0) || size > kLargestSize || !(std::fabs(pen.x) < 1e6f) || !(std::fabs(pen.y) < 1e6f) || !hash)
        return false;

    // Few different fractions let glyphs share their pictures.
    PicturePlace place = { RoundUp(pen.x * 4) / 4, RoundDown(pen.y * 4) / 4 };
    if (m_axes[1] == 0 && m_axes[2] == 0) {
        if (m_stripes) {
            // In stripes the pen is rounded to sixths, of which whole thirds become a shift and an
            // odd sixth goes into the picture. For 10.55 that is 63 sixths: whole 10, rest 3, so x
            // is 10 + 1/6 and shift 1. Two pictures thus serve six places.
            const double sixths = RoundUp(pen.x * 6);
            const double whole = std::floor(sixths / 6);
            const int rest = int(sixths - 6 * whole);
            place.x = whole + (rest & 1 ? 1.0 / 6 : 0);
            place.shift = rest / 2;
        }
        // Hinted glyphs keep their baseline on a whole pixel, on this axis or, for text on its
        // side, on x.
        if (isHinted)
            place.y = RoundDown(pen.y);
    } else if (m_axes[0] == 0 && isHinted) {
        place.x = RoundUp(pen.x);
    }
    // Only the fraction goes into the matrix and the key; the whole part moves the record, so the
    // same picture serves all over the screen.
    const double wholeX = std::floor(place.x);
    const double wholeY = std::floor(place.y);

    // Ems grow upwards.
    Matrix2D matrix;
    MatrixIdentity(matrix, &m_player);
    // Twips times axes give pixels an em, 12 for 240 twips at scale 1. skew leans the glyph along
    // its own baseline: 0.25 moves the top of the em by a quarter of an em.
    MatrixSet(matrix, m_axes[0] * height, -m_axes[1] * height, (m_axes[0] * skew - m_axes[2]) * height,
        (m_axes[3] - m_axes[1] * skew) * height, int32_t((place.x - wholeX) * 65536),
        int32_t((place.y - wholeY) * 65536));
    const auto [a, b, c, d] = MatrixToFixed(matrix);
    // Fractions are below 1, so each fits 16 bits. Bit 16 of the first word tells these from the
    // keys of RenderAaGlyph in the same cache; the last two words are 0.
    const uint32_t key[10] = { 0x10000u | uint32_t(m_stripes) << 8 | uint32_t(isHinted), hash, glyph,
        uint32_t(matrix.tx) << 16 | uint32_t(matrix.ty), uint32_t(a), uint32_t(b), uint32_t(c), uint32_t(d) };
    const AaContext* const engine = m_settings.Engine();
    const uint32_t now = TextRendererSettings::Now();
    bool isKnown = false;
    void* const found = AaCacheFind(engine, m_settings.BitmapCache(), key, true, isKnown, now);
    auto* image = isKnown ? static_cast<AaGlyphImage*>(found) : nullptr;
    if (!image) {
        if (!font.LoadHintedGlyph(glyph, matrix, isHinted, m_stripes))
            return false;
        const tle_glyph_bitmap& picture = *LoadedPicture(font);
        if (picture.width == 0 || picture.height == 0)
            return true; // a space
        if (picture.width >= kMostPixels || picture.height >= kMostPixels)
            return false;
        image = CopyPicture(engine, picture, m_stripes);
        if (!image)
            return false;
        // The image comes with one reference, for the record; the cache holds a second one.
        if (AaCacheInsert(engine, m_settings.BitmapCache(), found, key, image, now))
            image->refCount++;
    } else {
        image->refCount++;
    }

    GlyphRunList* const list = GetGlyphList();
    if (!list) {
        // Gives back the record's reference, as no record will hold it.
        AaReleaseImage(image);
        return false;
    }
    GlyphRecord record;
    record.font = &font;
    record.code = glyph;
    record.lcd = m_stripes;
    record.x0 = int32_t(wholeX) + int32_t(image->extra[0]);
    record.x1 = record.x0 + image->width;
    record.top = int32_t(wholeY) + int32_t(image->extra[1]);
    record.bottom = record.top + image->height;
    record.color = Premultiplied(color, m_transform.colorTransform);
    record.subpixelShift = uint8_t(place.shift);
    record.bitmap = static_cast<GlyphBitmap*>(image);
    list->AddGlyph(record, CsmSettings());
    return true;
}

// ---- Drawing

void RenderAaGlyph(CorePlayer& player, const CsmSettings& row, GlyphRecord& glyph)
{
    constexpr int kExtraWords = sizeof(AaPlacementRecord) / 4;
    static_assert(kExtraWords == 12);

    TextRendererSettings& settings = TextRendererSettings::Of(player);
    const AaContext* const engine = settings.Engine();
    const AaRenderSettings how = SettingsOf(player, glyph, row);
    const BitmapKey key(player, glyph, row);
    const uint32_t now = TextRendererSettings::Now();
    AaGlyphScale scale;
    bool isKnown = false;
    void* found = nullptr;
    // Only unturned glyphs are cached, as the key doesn't hold the rotation. For others found
    // stays null, which keeps them out below.
    if (glyph.rotation == 0) {
        found = AaCacheFind(engine, settings.BitmapCache(), key.words, true, isKnown, now);
        if (isKnown) {
            auto* image = static_cast<AaGlyphImage*>(found);
            int32_t originX = 0;
            int32_t originY = 0;
            // The key holds just the fraction of the place; the record kept with the image lets
            // its whole pixels be worked out for this glyph without the outline.
            AaPlaceCachedImage(engine, how, *reinterpret_cast<AaPlacementRecord*>(image->extra), originX, originY,
                scale, UsesHalfPixels(glyph));
            PlaceGlyph(glyph, originX, originY, image->width, image->height);
            image->refCount++;
            glyph.bitmap = static_cast<GlyphBitmap*>(image);
            return;
        }
    }
    const Edges edges(player, settings, glyph);
    AaPlacement placement;
    AaPixelBox box;
    AaPlacementRecord record;
    AaComputePlacement(engine, edges.Get(), how, placement, box, scale, &record, UsesHalfPixels(glyph));
    if (box.width == 0 || box.height == 0 || box.width >= kMostPixels || box.height >= kMostPixels)
        return;
    AaGlyphImage* image = AaCreateGlyphImage(engine, glyph.lcd, box.width, box.height, kExtraWords);
    if (!image)
        return;
    AaRenderGlyph(engine, edges.Get(), placement, *image);
    if (glyph.lcd)
        EncodeEmptyRuns(*image);
    // Kept for later finds, which place the image by it.
    std::memcpy(image->extra, &record, sizeof record);
    image->refCount = 1;
    // One reference is the glyph's; the second is counted only when the cache took the image.
    if (found && AaCacheInsert(engine, settings.BitmapCache(), found, key.words, image, now))
        image->refCount++;
    PlaceGlyph(glyph, box.originX, box.originY, box.width, box.height);
    glyph.bitmap = static_cast<GlyphBitmap*>(image);
}
