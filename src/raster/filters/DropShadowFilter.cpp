/*
 * Draws shadows, glows and bevels from the alpha of the source. Apply splits the result into bands
 * of rows, and each band makes its own Outline, which holds the alpha as bytes, blurred across and
 * down. Outline::MoveTo has to prepare a group of rows before Sample may read values from them,
 * shifted by the offset. A table turns these values into colours, and the colours either go
 * straight to the destination with the source drawn over them, or through ComposeRow when the
 * effect lies inside, on top, or stands without the source.
 */
#include "raster/filters/DropShadowFilter.h"

#include "raster/RasterPlayer.h"
#include "raster/filters/BlurLines.h"
#include "raster/filters/FilterPixels.h"
#include "raster/pixels/ArgbSpans.h"
#include "runtime/PaintBreak.h"

#include "raster/BitmapSurface.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <emmintrin.h>

DropShadowFilter::DropShadowFilter(int filterType)
    : type(filterType)
{
    constexpr double kEighthTurn = 0.785398163;
    if (type == kGlowFilter) {
        color = 0xffff0000;
        blurX = blurY = 6;
        // Strength is in 1/256, so this doubles the glow.
        strength = 512;
        return;
    }
    angle = kEighthTurn;
    distance = 4;
    if (type == kBevelFilter) {
        color = 0xffffffff;
        inner = bevel = true;
    }
}

BitmapFilter* DropShadowFilter::Clone() const
{
    return new (kMayFail) DropShadowFilter(*this);
}

bool DropShadowFilter::Equals(const BitmapFilter& other) const
{
    if (other.GetType() != type)
        return false;
    const auto& b = static_cast<const DropShadowFilter&>(other);
    return color == b.color && secondColor == b.secondColor && blurX == b.blurX && blurY == b.blurY
        && quality == b.quality && strength == b.strength && angle == b.angle && distance == b.distance
        && inner == b.inner && knockout == b.knockout && compositeSource == b.compositeSource && bevel == b.bevel
        && onTop == b.onTop;
}

// ---- Geometry

IntPoint DropShadowFilter::GetOffset(const FilterScale& scale) const
{
    // Sine and cosine a quarter turn on amount to cosine and negative sine, so x is cos(angle) *
    // distance and y is sin(angle) * distance, in 1/256 pixels. An eighth turn and a distance of 4
    // give 724 for both at scale 1: two pixels and 212/256.
    constexpr double kQuarterTurn = 1.57079632;
    static constexpr double kFarthest = 1 << 22; // scripts may ask for any distance
    if (std::isnan(angle) || std::isnan(distance))
        return { 0, 0 };
    const auto fixed = [](double pixels) {
        // The limit of 1 << 22 times 256 is 1 << 30, which still fits in an int. NaN is caught
        // again because an endless angle or distance may produce it here.
        return std::isnan(pixels) ? 0 : int(std::nearbyint(std::clamp(pixels, -kFarthest, kFarthest) * 256));
    };
    return { fixed(std::sin(angle + kQuarterTurn) * distance * scale.x),
        fixed(-std::cos(angle + kQuarterTurn) * distance * scale.y) };
}

IntPoint DropShadowFilter::GetReach(const FilterScale& scale) const
{
    const auto reach = [this](double blur) {
        // How many whole pixels the blur spreads to each side. The upper limit keeps the
        // conversion to int defined for blurs of any size.
        return int(std::nearbyint(std::min((BlurPassFactor(quality) * std::max(1.0, blur) + 1) * 0.5, 1e6)));
    };
    return { reach(ScaleBlur(blurX, scale.x)), reach(ScaleBlur(blurY, scale.y)) };
}

IntRect DropShadowFilter::GetFilterRect(
    const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const
{
    const IntPoint offset = GetOffset(scale);
    const IntPoint reach = GetReach(scale);
    const int x = multiplier * (offset.x >> 8);
    const int y = multiplier * (offset.y >> 8);
    const int wide = multiplier * reach.x;
    const int high = multiplier * reach.y;
    IntRect out = input;
    if (bevel) {
        // A bevel takes values from both sides of a pixel, so it grows by the offset in both
        // directions.
        out = { input.xmin - std::abs(x) - wide, input.xmax + std::abs(x) + wide, input.ymin - std::abs(y) - high,
            input.ymax + std::abs(y) + high };
    } else {
        // The source stays within the result, however far the shadow lies away. With an offset of
        // 10 and a reach of 4 the left side stays and the right one grows by 14.
        out.xmin += std::min(x - wide, 0);
        out.xmax += std::max(x + wide, 0);
        out.ymin += std::min(y - high, 0);
        out.ymax += std::max(y + high, 0);
    }
    // An inner effect is seen only where the source is.
    if (inner)
        out = { std::max(out.xmin, sourceBounds.xmin), std::min(out.xmax, sourceBounds.xmax),
            std::max(out.ymin, sourceBounds.ymin), std::min(out.ymax, sourceBounds.ymax) };
    return out;
}

// ---- Colours

uint32_t DropShadowFilter::ColorOf(int value) const
{
    const uint32_t chosen = value < 0 ? secondColor : color;
    // A strength of 256 leaves the value as it is. With 512, 100 becomes 200, and everything from
    // 128 on is full.
    const int amount = std::min(255, std::abs(value) * strength >> 8);
    return PremultiplyPixel(PremultiplyPixel(chosen | 0xff000000, chosen >> 24), uint32_t(amount));
}

bool DropShadowFilter::DrawsOutside() const
{
    // These two fall into the shape from its edge, so their outline is made from what the source
    // leaves free. A bevel is inner as well but takes the alpha as it is.
    return inner && (type == kDropShadowFilter || type == kGlowFilter);
}

// Lays the effect over, under or into a row of the source, which begins at the given place.
void DropShadowFilter::ComposeRow(
    const FilterInput& input, const uint32_t* effects, const IntPoint& from, int count, uint32_t* out) const
{
    const bool hasRow = from.y >= 0 && from.y < input.GetHeight();
    for (int i = 0; i < count; i++) {
        const uint32_t effect = effects[i];
        const bool isInside = hasRow && from.x + i >= 0 && from.x + i < input.GetWidth();
        if (!isInside) {
            // Outside the source an inner effect has nothing to lie on, while an outer one stands
            // there alone.
            out[i] = inner ? 0 : effect;
            continue;
        }
        const uint32_t source = input.At(from.x + i, from.y);
        const uint32_t alpha = source >> 24;
        // Knockout cuts the source's shape out of an outer effect, by as much as each pixel is
        // opaque. Below, an inner effect is instead cut to that shape.
        if (knockout && !inner)
            out[i] = onTop ? effect : PremultiplyPixel(effect, 255 - alpha);
        else if (!inner)
            out[i] = ArgbOver(effect, compositeSource ? source : 0);
        else if (knockout || !compositeSource)
            out[i] = PremultiplyPixel(effect, alpha);
        else if (alpha == 255)
            out[i] = ArgbOver(effect, source);
        else
            out[i] = PremultiplyPixel(ArgbOver(effect, UnpremultiplyPixel(source) | 0xff000000), alpha);
    }
}

// ---- The outline

// One byte for each pixel of some rows of the source, which follow one another down the
// window that is drawn. Each thread has its own.
class DropShadowFilter::Outline {
public:
    // The offset is in 256ths of a pixel.
    Outline(const DropShadowFilter& filter, const FilterInput& input, const IntRect& window, IntPoint offset,
        const FilterScale& scale);

    explicit operator bool() const { return m_rows && m_bytes && m_across && m_down; }

    // Makes ready what the window's rows from this one on take their values from; as many as
    // it answers.
    int MoveTo(int y);
    // Values of a row: each is a sum of four pixels, of which the first has its upper left one
    // at the given place.
    void Sample(int x, int y, const int (&weights)[4], int count, int16_t* out) const;

private:
    // The more rows at once, the fewer are blurred twice; but they should stay near the processor.
    static constexpr int kMostRows = 192;

    void ReadRow(int y, uint8_t* out) const;

    const FilterInput& m_input;
    const uint8_t m_invert;
    // Rounded down, also for negative offsets; the fraction is left to the weights given to
    // Sample.
    const IntPoint m_offset; // whole pixels
    const int m_rowCount;
    const int m_above, m_below; // of the window's rows, as far as the offsets lead
    const int m_reach;          // beside the columns that values are taken from
    // The order of the members from here on matters, as each is initialised from ones above it:
    // the blurs need the width and the height, and the buffers need both.
    int m_left;
    int m_width;
    int m_top = 0;
    LineBlur m_across;
    const int m_height;
    LineBlur m_down;
    const FilterBuffer m_bytes;
    const FilterBuffer m_rows;
};

// Farther away nothing counts, and a small picture would cost gigabytes.
static int LimitReach(int reach, int passes)
{
    // Bounds the columns beside the window, whose number would otherwise grow with the blur.
    return std::min(reach, std::max(passes, 2) * (BlurBox::kWidest / 2 + 1));
}

static double LimitBlur(double width, double length)
{
    return std::min(width, length * 0.5);
}

// Makes room for the rows of one group and all that flows into them. A one-sided effect needs just
// one row more than the group, whatever the offset, since m_above and m_below add up to 1: an
// offset of 2 rows down gives 3 and -2. A bevel reads on both sides, so its outline grows with
// twice the offset.
DropShadowFilter::Outline::Outline(const DropShadowFilter& filter, const FilterInput& input, const IntRect& window,
    IntPoint offset, const FilterScale& scale)
    : m_input(input)
    , m_invert(filter.DrawsOutside() ? 255 : 0)
    , m_offset { offset.x >> 8, offset.y >> 8 }
    , m_rowCount(std::min(window.Height(), kMostRows))
    , m_above(filter.bevel ? std::abs(m_offset.y) + 1 : m_offset.y + 1)
    , m_below(filter.bevel ? std::abs(m_offset.y) + 1 : -m_offset.y)
    , m_reach(LimitReach(filter.GetReach(scale).x, filter.quality))
    , m_left(window.xmin - m_reach - 2 - (filter.bevel ? std::abs(m_offset.x) : m_offset.x))
    , m_width(window.Width() + 2 * m_reach + 3 + (filter.bevel ? 2 * std::abs(m_offset.x) : 0))
    , m_across(LimitBlur(ScaleBlur(filter.blurX, scale.x), m_width), filter.quality, m_width)
    , m_height(
          m_rowCount + m_above + m_below + 2 * LineBlur(ScaleBlur(filter.blurY, scale.y), filter.quality, 0).GetReach())
    , m_down(ScaleBlur(filter.blurY, scale.y), filter.quality, m_height)
    , m_bytes(size_t(m_width) * size_t(m_height) + 16) // rows are read in sixteens
    , m_rows(size_t(m_height) * sizeof(uint8_t*))
{
}

void DropShadowFilter::Outline::ReadRow(int y, uint8_t* out) const
{
    // The first column that lies on the source, and below it the first one after it. For a row
    // above or below the source both are the same, so the whole row becomes what counts as empty.
    const int first = std::clamp(-m_left, 0, m_width);
    const int last
        = y >= 0 && y < m_input.GetHeight() ? std::clamp(m_input.GetWidth() - m_left, first, m_width) : first;
    std::fill(out, out + first, m_invert);
    if (last > first && m_input.GetOpaqueBits())
        std::fill(out + first, out + last, uint8_t(~m_invert));
    else if (last > first)
        ExtractAlphaSpan(m_input[y] + m_left + first, out + first, last - first, m_invert);
    std::fill(out + last, out + m_width, m_invert);
}

int DropShadowFilter::Outline::MoveTo(int y)
{
    const int reach = m_down.GetReach();
    // The topmost row that the blur of the first value reaches. Sample finds its bytes by this, so
    // it may only ask for rows of the group prepared last.
    m_top = y - m_above - reach;
    auto** const rows = reinterpret_cast<uint8_t**>(m_rows.Bytes());
    for (int i = 0; i < m_height; i++) {
        rows[i] = m_bytes.Bytes() + ptrdiff_t(i) * m_width;
        ReadRow(m_top + i, rows[i]);
    }
    // Above and below the source all bytes are the same, and stay so.
    const int first = std::clamp(-m_top, 0, m_height);
    const int last = std::clamp(m_input.GetHeight() - m_top, first, m_height);
    // Goes first, while the rows still hold plain alpha, and is done in place.
    if (m_across.GetReach() > 0)
        m_across.BlurRows(rows + first, rows + first, last - first);
    // The columns at the sides only feed the blur across; Sample reads none before m_reach + 1.
    m_down.BlurColumns(rows, m_width - m_reach, reach, m_reach + 1);
    return m_rowCount;
}

void DropShadowFilter::Outline::Sample(int x, int y, const int (&weights)[4], int count, int16_t* out) const
{
    // The upper left one of the four pixels; the lower ones are a whole row of bytes further on.
    const uint8_t* const upper = m_bytes.Bytes() + ptrdiff_t(y - m_top) * m_width + x - m_left;
    const uint8_t* const lower = upper + m_width;
    const auto weigh = [](const uint8_t* at, int weight) {
        const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(at));
        return _mm_mullo_epi16(_mm_unpacklo_epi8(bytes, _mm_setzero_si128()), _mm_set1_epi16(short(weight)));
    };
    int i = 0;
    for (; i + 8 <= count; i += 8) {
        const __m128i sum = _mm_add_epi16(_mm_add_epi16(weigh(upper + i, weights[0]), weigh(upper + i + 1, weights[1])),
            _mm_add_epi16(weigh(lower + i, weights[2]), weigh(lower + i + 1, weights[3])));
        // The weights add up to 256, so a sum is at most 255 * 256 = 65280. That fits in 16 bits
        // only without a sign, hence the shift that fills with zeros.
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), _mm_srli_epi16(sum, 8));
    }
    for (; i < count; i++)
        out[i] = int16_t(
            (weights[0] * upper[i] + weights[1] * upper[i + 1] + weights[2] * lower[i] + weights[3] * lower[i + 1])
            >> 8);
}

// ---- All together

// Beyond the source nothing changes with the distance.
static int32_t LimitOffset(int32_t offset, int32_t low, int32_t high, int size, int blur)
{
    // In 64 bits, as the sum is multiplied by 256. A window from 0 to 100, a source 100 wide and a
    // reach of 4 allow 100 + 100 + 8 + 4 = 212 pixels.
    const int64_t farthest = int64_t(std::max(std::abs(low), std::abs(high)) + size + 2 * blur + 4) * 256;
    return int32_t(std::clamp<int64_t>(offset, -farthest, farthest));
}

// The source from a point of it on, where it reaches.
static void DrawSourceOver(const FilterInput& input, const IntPoint& at, int count, uint32_t* pixels)
{
    if (at.y < 0 || at.y >= input.GetHeight())
        return;
    // Cuts the span to the columns that the source has. Elsewhere the effect that is already in
    // pixels stays untouched.
    const int from = std::clamp(-at.x, 0, count);
    const int to = std::clamp(input.GetWidth() - at.x, from, count);
    // An opaque source hides the effect altogether, so its pixels are copied and not mixed.
    if (input.GetOpaqueBits() && to > from)
        input.CopyRow({ at.x + from, at.x + to, at.y, at.y + 1 }, at.y, pixels + from);
    else if (to > from)
        CompositeSpanOver(input[at.y] + at.x + from, pixels + from, to - from);
}

bool DropShadowFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const
{
    // The effect leaves pixels partly transparent, so the destination must have an alpha channel,
    // while the source need not.
    if (!IsFilterFormat(source) || destination.GetFormat() != kSurfaceArgb32)
        return false;
    if (sourceRect.IsEmpty() || destinationRect.IsEmpty())
        return true;
    // Shows how far the result begins before any source, and the area is moved by as much. The
    // size of 100 has no influence, as an outer effect only adds to the sides. An inner one
    // doesn't grow.
    const IntRect probe = inner ? IntRect { 0, 0, 0, 0 } : GetFilterRect({}, { 0, 100, 0, 100 }, 1, scale);
    IntRect area = destinationRect; // in destination pixels
    area.Offset(-probe.xmin, -probe.ymin);
    const IntRect result = GetFilterRect(sourceBounds, sourceRect, 1, scale);
    // Measured before the area is cut to the destination, so that the cut does not shift the
    // picture.
    const IntPoint toSource = { result.xmin - area.xmin, result.ymin - area.ymin };
    area = { std::max(area.xmin, 0), std::min(area.xmax, destination.GetWidth()), std::max(area.ymin, 0),
        std::min(area.ymax, destination.GetHeight()) };
    if (area.xmin >= area.xmax || area.ymin >= area.ymax)
        return true;
    IntRect window = area;
    window.Offset(toSource.x, toSource.y);

    RasterPlayer* const player = destination.GetPlayer();
    const int version = player ? player->GetSwfVersion() : 13;
    IntPoint offset = GetOffset(scale);
    const IntPoint reach = GetReach(scale);
    const int beside = bevel ? 1 : 0;
    const FilterInput input(source, sourceBounds, &source == &destination);
    const LockedPixels out(destination);
    // The size of the outline is checked with the offset as it was asked for, before it is limited
    // below. The offset counts only for a bevel, as only there does the outline grow with it.
    if (!input || !out
        || !IsValidBitmapSize(window.Width() + 2 * (reach.x + beside * std::abs(offset.x >> 8)) + 3,
            window.Height() + 2 * (reach.y + beside * std::abs(offset.y >> 8)) + 3, version))
        return false;

    if (bevel) { // both sides are in one outline
        offset.x = LimitOffset(offset.x, window.xmin, window.xmax, input.GetWidth(), reach.x);
        offset.y = LimitOffset(offset.y, window.ymin, window.ymax, input.GetHeight(), reach.y);
    }

    // The index is the value plus 255. Without a bevel values are never negative, and the lower
    // part stays unset.
    uint32_t colors[511]; // of the values -255 to 255
    for (int value = bevel ? -255 : 0; value < 256; value++)
        colors[value + 255] = ColorOf(value);
    const int fx = offset.x & 255, fy = offset.y & 255;
    const int w00 = (256 - fx) * (256 - fy) >> 8, w10 = fx * (256 - fy) >> 8, w01 = (256 - fx) * fy >> 8;
    // The remainder and not a product of its own, so that the four add up to exactly 256 and a
    // full 255 stays 255. With 212 for both fractions the others are 7, 36 and 36, which leaves
    // 177.
    const int w11 = 256 - w00 - w10 - w01;
    const IntPoint whole = { offset.x >> 8, offset.y >> 8 };
    // The common case: the effect is written straight into the destination and the source drawn
    // over it, without a buffer between.
    const bool liesUnder = !knockout && !inner && compositeSource && !onTop;
    const int width = area.Width();

    const auto drawPart = [&](const Outline& outline, int row, int first, int count) {
        constexpr int kPart = 1024;
        int16_t values[kPart], lit[kPart];
        uint32_t effects[kPart];
        const int x = window.xmin + first, y = window.ymin + row;
        uint32_t* const pixels = out[area.ymin + row] + area.xmin + first;
        uint32_t* const drawn = liesUnder ? pixels : effects;
        // The effect at x comes from the outline at x minus the offset. For 2 and 212/256 pixels
        // that lies between x - 3 and x - 2, nearer to the former, so the weights stand in reverse
        // order.
        outline.Sample(x - whole.x - 1, y - whole.y - 1, { w11, w01, w10, w00 }, count, values);
        if (bevel) {
            outline.Sample(x + whole.x, y + whole.y, { w00, w10, w01, w11 }, count, lit);
            // The difference of the values on both sides, from -255 to 255: positive ones take the
            // first colour, negative ones the second, and flat places give 0.
            for (int i = 0; i < count; i++)
                drawn[i] = colors[lit[i] - values[i] + 255];
        } else {
            for (int i = 0; i < count; i++)
                drawn[i] = colors[values[i] + 255];
        }
        if (!liesUnder) {
            ComposeRow(input, effects, { x, y }, count, pixels);
        } else {
            DrawSourceOver(input, { x, y }, count, pixels);
        }
    };
    // Set by any band that gets no memory for its outline. The others still draw, but Apply then
    // answers false.
    std::atomic<bool> isWhole = true;
    ForFilterRows(player, area.Height(), int64_t(width) * area.Height(), [&](int from, int to) {
        Outline outline(*this, input, window, offset, scale);
        if (!outline) {
            isWhole = false;
            return;
        }
        int ready = from;
        for (int row = from; row < to && !PaintBreak::IsDue(); row++) {
            // True for the first row of the band, and again whenever the prepared rows are used
            // up.
            if (row == ready)
                ready += outline.MoveTo(window.ymin + row);
            // The pieces must not be longer than kPart, the length of the buffers in drawPart.
            for (int first = 0; first < width; first += 1024)
                drawPart(outline, row, first, std::min(width - first, 1024));
        }
    });
    return isWhole;
}
