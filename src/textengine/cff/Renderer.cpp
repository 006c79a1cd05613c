/*
 * Keeps a font with its drawing settings and turns requests for single glyphs into outlines or
 * coverage bitmaps. A GlyphRun works out scale, darkening and hinting zones, then Draw sends the
 * charstring through a tle_glyph_path into a sink: the outline builder or the scan converter. Both
 * entry points draw in a loop, since a darkened glyph that turns the other way is drawn a second
 * time. They share the renderer's status, which Begin clears and End hands to the caller, so one
 * renderer takes one request at a time.
 */
#include "textengine/cff/Renderer.h"

#include "textengine/cff/CharString.h"
#include "textengine/cff/OutlineBuilder.h"
#include "textengine/cff/ScanConverter.h"
#include "textengine/font/Font.h"

#include <algorithm>
#include <cmath>

struct tle_cff_renderer {
    explicit tle_cff_renderer(tle_allocator* from)
        : allocator(from)
        , cff(&status)
    {
    }

    tle_status status = 0;
    tle_allocator* allocator;
    tle_font* font = nullptr;
    int mode = kRenderBits;
    int outlineType = kOutlineAsIs;
    uint32_t flags = 0;
    tle_cff_font cff;
};

tle_cff_renderer* tle_create_cff_renderer(
    tle_allocator* allocator, tle_status* status, tle_font* font, tle_render_mode mode, uint32_t flags)
{
    if (!tle_font_has(font, tle_font::kCff)) {
        tle_fail(status, kTleUnsupported, kAreaRenderer, 113);
        return nullptr;
    }
    void* const block = allocator->allocate(allocator, sizeof(tle_cff_renderer));
    if (!block) {
        tle_fail(status, kTleNoMemory, kAreaRenderer, 123);
        return nullptr;
    }
    auto* renderer = ::new (block) tle_cff_renderer(allocator);
    renderer->font = font;
    // The setters refuse bad numbers into the renderer's own status, so a wrong mode or flag stops
    // the creation just as a failed Open does.
    tle_renderer_set_render_mode(renderer, &renderer->status, mode);
    tle_renderer_set_flags(renderer, &renderer->status, flags);
    if (!renderer->status)
        renderer->cff.Open(font->tables[tle_font::kCff]);
    if (!renderer->status)
        return renderer;
    // Copied first, as the status goes away with the renderer.
    tle_set_error(status, renderer->status);
    tle_free_cff_renderer(renderer);
    return nullptr;
}

void tle_free_cff_renderer(tle_cff_renderer* renderer)
{
    if (renderer)
        tle_delete(renderer->allocator, renderer);
}

void tle_renderer_set_render_mode(tle_cff_renderer* renderer, tle_status* status, int mode)
{
    if (mode < 0 || mode > kRenderStripes)
        tle_fail(status, kTleBadArgument, kAreaRenderer, 842);
    else
        renderer->mode = mode;
}

void tle_renderer_set_outline_type(tle_cff_renderer* renderer, tle_status* status, int type)
{
    if (type < 0 || type > kOutlineLines)
        tle_fail(status, kTleBadArgument, kAreaRenderer, 861);
    else
        renderer->outlineType = type;
}

void tle_renderer_set_flags(tle_cff_renderer* renderer, tle_status* status, uint32_t flags)
{
    if (flags > 15)
        tle_fail(status, kTleBadArgument, kAreaRenderer, 876);
    else
        renderer->flags = flags;
}

uint32_t tle_renderer_glyph_count(const tle_cff_renderer* renderer)
{
    return renderer->cff.GlyphCount();
}

// ---- The transform of a request

namespace {

// Scales, a slant and a turn that together make the matrix.
void Decompose(double a, double b, double c, double d, tle_glyph_setup& out)
{
    double turnX = 1; // cosine and sine
    double turnY = 0;
    if (b == 0) {
        out.scaleX = a;
        out.shear = c;
        out.scaleY = d;
    } else {
        out.scaleX = std::hypot(a, b);
        out.shear = (a * c + b * d) / out.scaleX;
        out.scaleY = (a * d - b * c) / out.scaleX;
        turnX = a / out.scaleX;
        turnY = b / out.scaleX;
    }
    double* const r = out.rotation;
    r[0] = turnX;
    r[1] = turnY;
    r[2] = -turnY;
    r[3] = turnX;
    // The sign moves from the scale into the row it multiplies, so the whole matrix stays the
    // same.
    if (out.scaleY < 0) { // heights are hinted upwards
        out.scaleY = -out.scaleY;
        r[2] = -r[2];
        r[3] = -r[3];
    }
    // Happens with b == 0 alone, as hypot is never negative. The shear changes its sign too
    // because it multiplies the same row.
    if (out.scaleX < 0) {
        out.scaleX = -out.scaleX;
        out.shear = -out.shear;
        r[0] = -r[0];
        r[1] = -r[1];
    }
}

// How much a stem grows, in font units: small sizes look thin otherwise.
double DarkeningOf(double emRatio, double pixelsPerEm, double stem, double emboldening, bool darkens)
{
    // Keeps the division by emRatio below away from zero and from negative ratios.
    if (emRatio < 0.01 || (emboldening == 0 && !darkens))
        return 0;
    double amount = 0; // thousandths of an em
    if (darkens) {
        const double width = (stem + emboldening) * emRatio;
        // Thousandths of a pixel. Neighbouring cases meet at their limits, or nearly so: at 500
        // both give 400 / pixelsPerEm, and from 2333 on nothing is added.
        const double pixels = width * pixelsPerEm;
        if (pixels <= 500)
            amount = 400 / pixelsPerEm;
        else if (pixels <= 1000)
            amount = 525 / pixelsPerEm - width / 4;
        else if (pixels < 1667)
            amount = 275 / pixelsPerEm;
        else if (pixels < 2333)
            amount = 963 / pixelsPerEm - width * 0.41299;
    }
    return amount / (2 * emRatio) + emboldening / 2;
}

struct StemWidths {
    double x;
    double y;
};

StemWidths Darken(const tle_cff_renderer& renderer, const double* matrix, double pixelsPerEm, tle_glyph_setup& setup)
{
    constexpr double kSmallest = 4; // pixels an em
    constexpr double kThousand = 1000;

    const tle_cff_private& font = renderer.cff.Private();
    // DarkeningOf divides by this, so a size of zero must not reach it.
    const double ppem = std::max(pixelsPerEm, kSmallest);
    const bool darkens = renderer.flags & kRenderDarkened;
    const double ratioX = kThousand * matrix[0];
    const double ratioY = kThousand * matrix[3];
    // A negative stemWidth counts as not given; 75 thousandths of an em then stand in for it.
    const bool hasWidth = font.stemWidth >= 0;
    StemWidths stems = { hasWidth ? font.stemWidth / 65536.0 : 75 / std::max(ratioX, 0.001), 0 };
    // stemHeight isn't used as a height, it just picks one of two guesses: 40 beside a stemWidth
    // of 90 is below 45 and gives 75 thousandths of an em, while 50 gives 110.
    const bool isLight = font.stemHeight > 0 && hasWidth && font.stemHeight < font.stemWidth / 2;
    stems.y = (isLight ? 75 : 110) / std::max(ratioY, 0.001);

    double boldX = tle_font_bold_offset(renderer.font);
    const double boldY = tle_font_bold_stroke(renderer.font);
    // Asked before the minimum is applied, which would otherwise make every font bold.
    const bool isBold = boldX != 0;
    if (isBold)
        boldX = std::max(boldX, renderer.font->head.unitsPerEm / ppem); // a pixel at least
    setup.darkenX = DarkeningOf(ratioX, ppem, stems.x, boldX, darkens && !isBold);
    setup.darkenY = DarkeningOf(ratioY, ppem, stems.y, boldY, darkens);
    return stems;
}

bool IsTooLarge(const tle_glyph_request& request)
{
    // 2000 and 24000 pixels as 16.16 numbers.
    constexpr int32_t kLargestSize = 0x7d00000, kFarthest = 0x5dc00000;

    const auto exceeds = [](int32_t value, int32_t limit) { return value > limit || value < -limit; };
    return exceeds(request.a, kLargestSize) || exceeds(request.b, kLargestSize) || exceeds(request.c, kLargestSize)
        || exceeds(request.d, kLargestSize) || exceeds(request.x, kFarthest) || exceeds(request.y, kFarthest);
}

// A font that doesn't say where they stand has them where most have.
tle_blue_zones::Ideographs IdeographsOf(const tle_font& font)
{
    const int32_t bottom = font.baselines[0][kIdeographicBottom];
    const int32_t top = font.baselines[0][kIdeographicTop];
    // Taken from the font when they lie exactly an em apart: -120 and 880 do with 1000 units an
    // em, two zeros don't.
    return top - bottom == font.head.unitsPerEm ? tle_blue_zones::Ideographs { double(bottom), double(top) }
                                                : tle_blue_zones::Ideographs { -120, 880 };
}

// One glyph with all that its size decides.
class GlyphRun {
public:
    // On a bad glyph number the setup stays unfilled, and the status has to keep the caller from
    // Draw.
    GlyphRun(tle_cff_renderer& renderer, uint32_t glyph, const tle_glyph_request& request, int oversampling)
        : m_renderer(renderer)
        , m_glyph(glyph)
    {
        if (glyph >= renderer.cff.GlyphCount()) {
            tle_fail(&renderer.status, kTleBadArgument, kAreaOutline, 0x91);
            return;
        }
        // Comes before FontMatrix() and Private(), which are asked without naming the glyph.
        renderer.cff.SelectDictionary(glyph);
        double matrix[4];
        for (int i = 0; i < 4; i++)
            matrix[i] = renderer.cff.FontMatrix()[i] / 1073741824.0;
        const double a = request.a / 65536.0, b = request.b / 65536.0;
        const double c = request.c / 65536.0, d = request.d / 65536.0;
        Decompose(matrix[0] * a + matrix[1] * c, matrix[0] * b + matrix[1] * d, matrix[2] * a + matrix[3] * c,
            matrix[2] * b + matrix[3] * d, m_setup);
        const double pixelsPerEm = matrix[3] != 0 ? m_setup.scaleY / std::fabs(matrix[3]) : 0;
        const StemWidths stems = Darken(renderer, matrix, pixelsPerEm, m_setup);
        // Entries 0 and 2 make up x, so this stretches the picture sideways. It comes after
        // Darken, so that stems are worked out for true pixels.
        m_setup.rotation[0] *= oversampling;
        m_setup.rotation[2] *= oversampling;
        m_setup.isHinted = renderer.flags & kRenderHinted;
        const tle_blue_zones::Ideographs ideographs = IdeographsOf(*renderer.font);
        // Takes darkenY, so Darken has to come before.
        m_setup.zones.Build(
            renderer.cff.Private(), m_setup.scaleY, m_setup.darkenY, renderer.flags & kRenderDarkened, &ideographs);

        // How much of a pixel a thin stem covers.
        const double x = (m_setup.darkenX + stems.x) * pixelsPerEm * matrix[0];
        const double y = (m_setup.darkenY + stems.y) * pixelsPerEm * matrix[3];
        // Half coverage is the highest limit, and thin stems lower it so that they don't vanish:
        // 0.75 pixels wide and 1.1 high gives 255 * 0.375 + 0.5, cut to 96.
        m_threshold = int(std::clamp(255 * std::min(x / 2, y) + 0.5, 0.0, 128.0));
    }

    void SetOrigin(int32_t x, int32_t y)
    {
        m_setup.originX = x / 65536.0;
        m_setup.originY = y / 65536.0;
    }

    // Draws into the sink; false when it has to be drawn again, the other way round.
    bool Draw(tle_path_sink& sink)
    {
        tle_glyph_path path(m_setup, sink);
        const double width = tle_t2_execute(m_renderer.cff, &m_renderer.status, m_glyph, path) / 65536.0;
        // Kept within 32767 so that the product with 65536 fits 32 bits.
        advanceX = int32_t(std::clamp(width * m_setup.scaleX * m_setup.rotation[0], -32767.0, 32767.0) * 65536);
        advanceY = int32_t(std::clamp(width * m_setup.scaleX * m_setup.rotation[1], -32767.0, 32767.0) * 65536);
        // The direction matters just to darkening. isReversed stays set after the first turn, so
        // there are two drawings at most, and an error ends the caller's loop as well.
        const bool isTurned = (m_setup.darkenX != 0 || m_setup.darkenY != 0) && sink.Area() < 0 && !m_setup.isReversed;
        m_setup.isReversed |= isTurned;
        return !isTurned || m_renderer.status;
    }

    int Threshold() const { return m_threshold; }

    int32_t advanceX = 0;
    int32_t advanceY = 0;

private:
    tle_cff_renderer& m_renderer;
    uint32_t m_glyph;
    tle_glyph_setup m_setup;
    int m_threshold = 128;
};

bool Begin(tle_cff_renderer* renderer, const tle_glyph_request& request)
{
    // An error of an earlier request must not stop this one.
    renderer->status = 0;
    if (IsTooLarge(request))
        tle_fail(&renderer->status, kTleTooLarge, kAreaRenderer, 278);
    return !renderer->status;
}

bool End(tle_cff_renderer* renderer, tle_status* status)
{
    tle_set_error(status, renderer->status);
    return !renderer->status;
}

} // namespace

// ---- Outlines

bool tle_renderer_glyph_outline(tle_cff_renderer* renderer, tle_status* status, uint32_t glyph,
    const tle_glyph_request& request, tle_glyph_outline& out)
{
    out.Clear();
    // Clear leaves the advance alone, so the origin set here is what a failed request returns.
    out.advanceX = request.x;
    out.advanceY = request.y;
    if (Begin(renderer, request)) {
        GlyphRun run(*renderer, glyph, request, 1);
        run.SetOrigin(request.x, request.y);
        // A failed constructor skips the loop. Each pass clears what the one before wrote, as the
        // builder appends.
        for (bool isDone = renderer->status; !isDone;) {
            out.Clear();
            tle_outline_builder builder(out, tle_outline_type(renderer->outlineType), &renderer->status);
            isDone = run.Draw(builder);
        }
        if (!renderer->status) {
            out.advanceX = tle_add(request.x, run.advanceX);
            out.advanceY = tle_add(request.y, run.advanceY);
        }
    }
    if (!End(renderer, status))
        out.Clear();
    return !renderer->status;
}

// ---- Bitmaps

// Spreads the stripes so that no colour shows: neighbours share their coverage.
static void FilterRow(uint8_t* row, int width, bool isShort)
{
    static constexpr int kLong[] = { 1, 11, 12, 11, 1 };
    static constexpr int kShort[] = { 0, 2, 2, 2, 0 };

    const int* const weights = isShort ? kShort : kLong;
    const int sum = isShort ? 6 : 36;
    // The row is overwritten in place, so the window keeps the old values. It starts one place
    // before the row, since the loop shifts first.
    int window[5] = { 0, 0, 0, width > 0 ? row[0] : 0, width > 1 ? row[1] : 0 };
    for (int i = 0; i < width; i++) {
        std::copy(window + 1, window + 5, window);
        window[4] = i + 2 < width ? row[i + 2] : 0;
        // Starting from half the sum rounds. A single 255 among zeros becomes 7, 78, 85, 78, 7
        // with the long weights.
        int total = sum / 2;
        for (int k = 0; k < 5; k++)
            total += weights[k] * window[k];
        row[i] = uint8_t(total / sum);
    }
}

static void ReduceToBits(tle_glyph_bitmap& out, int threshold)
{
    const int pitch = (out.width + 7) / 8;
    uint8_t* const pixels = out.pixels.Data();
    for (int y = 0; y < out.height; y++) {
        const uint8_t* const row = pixels + y * out.width;
        uint8_t* const bits = pixels + y * pitch; // never ahead of what is read
        for (int byte = 0; byte < pitch; byte++) {
            int value = 0;
            // With a threshold of 0, row[x] > 0 keeps blank pixels from being set. Bits past the
            // width stay zero.
            for (int x = 8 * byte; x < 8 * byte + 8; x++)
                value = value << 1 | (x < out.width && row[x] >= threshold && row[x] > 0);
            bits[byte] = uint8_t(value);
        }
    }
    out.pitch = pitch;
}

static void Render(
    tle_cff_renderer* renderer, const GlyphRun& run, tle_scan_converter& converter, tle_glyph_bitmap& out)
{
    const bool isStriped = renderer->mode == kRenderStripes;
    const bool isShort = renderer->flags & kRenderShortFilter;
    tle_scan_converter::Box box;
    // Nothing to draw leaves the sizes at zero without an error; a picture too large has set the
    // status.
    if (!converter.GetBox(box))
        return;
    if (isStriped) {
        // Columns are thirds of a pixel here. The padding is as far as the filter reaches, and
        // multiples of three make the divisions by 3 below exact.
        const int padding = isShort ? 1 : 2;
        box.left = tle_round_down3(box.left - padding);
        box.right = tle_round_up3(box.right + padding);
    }
    out.width = out.pitch = box.right - box.left;
    out.height = box.top - box.bottom;
    if (!out.pixels.Resize(out.width * out.height)) {
        tle_fail(&renderer->status, kTleNoBuffer, kAreaOutline, 0x1b8);
        return;
    }
    converter.Render(box, out.pixels.Data());
    out.left = box.left;
    out.top = box.bottom;
    if (isStriped) {
        for (int y = 0; y < out.height && !(renderer->flags & kRenderUnfiltered); y++)
            FilterRow(out.pixels.Data() + y * out.width, out.width, isShort);
        // Counts pixels from here on, while pitch stays in bytes.
        out.width /= 3;
        out.left /= 3;
    } else if (renderer->mode == kRenderBits) {
        ReduceToBits(out, run.Threshold());
    }
}

bool tle_renderer_glyph_bitmap(tle_cff_renderer* renderer, tle_status* status, uint32_t glyph,
    const tle_glyph_request& request, tle_glyph_bitmap& out)
{
    const bool isStriped = renderer->mode == kRenderStripes;
    out.width = out.height = out.left = out.top = out.pitch = 0;
    out.pixels.Clear();
    out.advanceX = request.x;
    out.advanceY = request.y;
    if (Begin(renderer, request)) {
        GlyphRun run(*renderer, glyph, request, isStriped ? 3 : 1);
        // Whole pixels of the origin only move the picture.
        run.SetOrigin((request.x & 0xffff) * (isStriped ? 3 : 1), request.y & 0xffff);
        for (bool isDone = renderer->status; !isDone;) {
            tle_scan_converter converter(renderer->allocator, &renderer->status);
            isDone = run.Draw(converter);
            if (isDone && !renderer->status)
                Render(renderer, run, converter, out);
        }
        if (!renderer->status) {
            // Together with the mask above this rounds down: an origin of -0.25 was drawn at 0.75
            // and moves by -1.
            out.left += request.x >> 16;
            out.top += request.y >> 16;
            // Undoes the threefold x of the rotation, rounding up above zero: 301 gives 101.
            out.advanceX = tle_add(request.x, isStriped ? (run.advanceX + 2) / 3 : run.advanceX);
            out.advanceY = tle_add(request.y, run.advanceY);
        }
    }
    if (!End(renderer, status))
        out.width = out.height = out.left = out.top = out.pitch = 0;
    return !renderer->status;
}
