#include "raster/filters/DropShadowFilter.h"

#include "player/CorePlayer.h"
#include "raster/filters/BlurLines.h"
#include "raster/filters/FilterPixels.h"
#include "raster/pixels/ArgbSpans.h"

#include "display/BitmapSurface.h"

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
    constexpr double kQuarterTurn = 1.57079632;
    static constexpr double kFarthest = 1 << 22; // scripts may ask for any distance
    if (std::isnan(angle) || std::isnan(distance))
        return { 0, 0 };
    const auto fixed = [](double pixels) {
        return std::isnan(pixels) ? 0 : int(std::nearbyint(std::clamp(pixels, -kFarthest, kFarthest) * 256));
    };
    return { fixed(std::sin(angle + kQuarterTurn) * distance * scale.x),
        fixed(-std::cos(angle + kQuarterTurn) * distance * scale.y) };
}

IntPoint DropShadowFilter::GetReach(const FilterScale& scale) const
{
    const auto reach = [this](double blur) {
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
        out = { input.xmin - std::abs(x) - wide, input.xmax + std::abs(x) + wide, input.ymin - std::abs(y) - high,
            input.ymax + std::abs(y) + high };
    } else {
        out.xmin += std::min(x - wide, 0);
        out.xmax += std::max(x + wide, 0);
        out.ymin += std::min(y - high, 0);
        out.ymax += std::max(y + high, 0);
    }
    if (inner)
        out = { std::max(out.xmin, sourceBounds.xmin), std::min(out.xmax, sourceBounds.xmax),
            std::max(out.ymin, sourceBounds.ymin), std::min(out.ymax, sourceBounds.ymax) };
    return out;
}

// ---- Colours

uint32_t DropShadowFilter::ColorOf(int value) const
{
    const uint32_t chosen = value < 0 ? secondColor : color;
    const int amount = std::min(255, std::abs(value) * strength >> 8);
    return PremultiplyPixel(PremultiplyPixel(chosen | 0xff000000, chosen >> 24), uint32_t(amount));
}

bool DropShadowFilter::DrawsOutside() const
{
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
            out[i] = inner ? 0 : effect;
            continue;
        }
        const uint32_t source = input.At(from.x + i, from.y);
        const uint32_t alpha = source >> 24;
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

// One byte for each pixel of an area of the source.
struct DropShadowFilter::Outline {
    Outline() = default;
    ~Outline() { FixedFree(bytes); }
    Outline(const Outline&) = delete;
    Outline& operator=(const Outline&) = delete;

    bool Allocate(const IntRect& covered)
    {
        area = covered;
        const size_t size = size_t(area.Width()) * size_t(area.Height());
        bytes = static_cast<uint8_t*>(FixedAlloc(size + 16, kMayFail)); // rows are read in sixteens
        return bytes;
    }
    uint8_t* Row(int y) const { return bytes + ptrdiff_t(y - area.ymin) * area.Width() - area.xmin; }

    bool Blur(double blurWidth, double blurHeight, int passes, RasterPlayer* player)
    {
        const int width = area.Width(), height = area.Height();
        Outline turned;
        return turned.Allocate({ 0, height, 0, width })
            && BlurLines({ bytes, width, turned.bytes, height, width, height, blurWidth, passes }, player)
            && BlurLines({ turned.bytes, height, bytes, width, height, width, blurHeight, passes }, player);
    }

    // The values of a row: each is a sum of four pixels, of which the first has its upper left
    // one at the given place.
    void Sample(int x, int y, const int (&weights)[4], int count, int16_t* out) const;

    IntRect area;
    uint8_t* bytes = nullptr;

private:
    static bool BlurLines(const BlurJob& job, RasterPlayer* player)
    {
        std::atomic<bool> done = true;
        ForFilterRows(player, job.lines, int64_t(job.lines) * job.length, [&](int first, int last) {
            BlurJob band = job;
            band.source += first * job.sourceStep;
            band.destination += first;
            band.lines = last - first;
            if (!BlurAlphaPlane(band))
                done = false;
        });
        return done;
    }
};

void DropShadowFilter::Outline::Sample(int x, int y, const int (&weights)[4], int count, int16_t* out) const
{
    const uint8_t* const upper = Row(y) + x;
    const uint8_t* const lower = upper + area.Width();
    const auto weigh = [](const uint8_t* at, int weight) {
        const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(at));
        return _mm_mullo_epi16(_mm_unpacklo_epi8(bytes, _mm_setzero_si128()), _mm_set1_epi16(short(weight)));
    };
    int i = 0;
    for (; i + 8 <= count; i += 8) {
        const __m128i sum = _mm_add_epi16(_mm_add_epi16(weigh(upper + i, weights[0]), weigh(upper + i + 1, weights[1])),
            _mm_add_epi16(weigh(lower + i, weights[2]), weigh(lower + i + 1, weights[3])));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), _mm_srli_epi16(sum, 8));
    }
    for (; i < count; i++)
        out[i] = int16_t(
            (weights[0] * upper[i] + weights[1] * upper[i + 1] + weights[2] * lower[i] + weights[3] * lower[i + 1])
            >> 8);
}

// Of everything that the window's pixels take their values from, with room for the blur.
bool DropShadowFilter::MakeOutline(const FilterInput& input, const IntRect& window, const FilterScale& scale,
    RasterPlayer* player, Outline& outline) const
{
    const double blurWidth = std::max(1.0, ScaleBlur(blurX, scale.x));
    const double blurHeight = std::max(1.0, ScaleBlur(blurY, scale.y));
    const IntPoint offset = GetOffset(scale);
    const IntPoint reach = GetReach(scale);
    const int x = offset.x >> 8, y = offset.y >> 8;
    IntRect area = window;
    if (bevel)
        area = { area.xmin - std::abs(x), area.xmax + std::abs(x), area.ymin - std::abs(y), area.ymax + std::abs(y) };
    else
        area.Offset(-x, -y);
    area = { area.xmin - reach.x - 2, area.xmax + reach.x + 1, area.ymin - reach.y - 2, area.ymax + reach.y + 1 };
    // A low source would limit the blur's height, as a narrow one does its width.
    if (const int half = area.Height() >> 1; blurHeight > half) {
        const int missing = int(std::nearbyint(std::min(blurHeight, 255.0) - half));
        area.ymin -= std::max(missing, 0);
        area.ymax += std::max(missing, 0);
    }
    if (!CorePlayer::IsValidBitmapSize(area.Width(), area.Height(), player ? player->GetSwfVersion() : 13)
        || !outline.Allocate(area))
        return false;

    const uint8_t invert = DrawsOutside() ? 255 : 0;
    const uint32_t opaque = input.GetOpaqueBits();
    const int first = std::clamp(0, area.xmin, area.xmax);
    const int last = std::clamp(input.GetWidth(), first, area.xmax);
    ForFilterRows(player, area.Height(), int64_t(area.Width()) * area.Height(), [&](int from, int to) {
        for (int row = area.ymin + from; row < area.ymin + to; row++) {
            uint8_t* const out = outline.Row(row);
            if (row < 0 || row >= input.GetHeight()) {
                std::fill(out + area.xmin, out + area.xmax, invert);
                continue;
            }
            const uint32_t* const in = input[row];
            std::fill(out + area.xmin, out + first, invert);
            for (int column = first; column < last; column++)
                out[column] = uint8_t((in[column] | opaque) >> 24) ^ invert;
            std::fill(out + last, out + area.xmax, invert);
        }
    });
    const bool blurs = quality > 0 && (blurWidth > 1.00001 || blurHeight > 1.00001);
    return !blurs || outline.Blur(blurWidth, blurHeight, quality, player);
}

// ---- All together

bool DropShadowFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const
{
    if (!IsFilterFormat(source) || destination.GetFormat() != kSurfaceArgb32)
        return false;
    if (sourceRect.IsEmpty() || destinationRect.IsEmpty())
        return true;
    const IntRect probe = inner ? IntRect { 0, 0, 0, 0 } : GetFilterRect({}, { 0, 100, 0, 100 }, 1, scale);
    IntRect area = destinationRect; // in destination pixels
    area.Offset(-probe.xmin, -probe.ymin);
    const IntRect result = GetFilterRect(sourceBounds, sourceRect, 1, scale);
    const IntPoint toSource = { result.xmin - area.xmin, result.ymin - area.ymin };
    const IntPoint cut = { std::max(-area.xmin, 0), std::max(-area.ymin, 0) };
    area = { std::max(area.xmin, 0), std::min(area.xmax, destination.GetWidth()), std::max(area.ymin, 0),
        std::min(area.ymax, destination.GetHeight()) };
    if (area.xmin >= area.xmax || area.ymin >= area.ymax)
        return true;
    IntRect window = area;
    window.Offset(toSource.x, toSource.y);

    CorePlayer* const player = destination.GetPlayer();
    const FilterInput input(source, sourceBounds, &source == &destination);
    const LockedPixels out(destination);
    Outline outline;
    if (!input || !out || !MakeOutline(input, window, scale, player, outline))
        return false;
    uint32_t colors[511]; // of the values -255 to 255
    for (int value = bevel ? -255 : 0; value < 256; value++)
        colors[value + 255] = ColorOf(value);

    const IntPoint offset = GetOffset(scale);
    const int fx = offset.x & 255, fy = offset.y & 255;
    const int w00 = (256 - fx) * (256 - fy) >> 8, w10 = fx * (256 - fy) >> 8, w01 = (256 - fx) * fy >> 8;
    const int w11 = 256 - w00 - w10 - w01;
    const IntPoint whole = { offset.x >> 8, offset.y >> 8 };
    const bool liesUnder = !knockout && !inner && compositeSource && !onTop;
    // Older content sees the source moved by what is cut off at the destination's edge.
    const bool shifts = player && player->GetSwfVersion() < 10 && (knockout || inner);
    const IntPoint shift = shifts ? IntPoint { -cut.x, -cut.y } : IntPoint { 0, 0 };
    const int width = area.Width();
    ForFilterRows(player, area.Height(), int64_t(width) * area.Height(), [&](int from, int to) {
        constexpr int kPart = 1024;
        int16_t values[kPart], lit[kPart];
        uint32_t effects[kPart];
        for (int row = from; row < to; row++) {
            const int y = window.ymin + row;
            for (int done = 0; done < width; done += kPart) {
                const int count = std::min(kPart, width - done);
                const int x = window.xmin + done;
                uint32_t* const pixels = out[area.ymin + row] + area.xmin + done;
                uint32_t* const drawn = liesUnder ? pixels : effects;
                outline.Sample(x - whole.x - 1, y - whole.y - 1, { w11, w01, w10, w00 }, count, values);
                if (bevel) {
                    outline.Sample(x + whole.x, y + whole.y, { w00, w10, w01, w11 }, count, lit);
                    for (int i = 0; i < count; i++)
                        drawn[i] = colors[lit[i] - values[i] + 255];
                } else {
                    for (int i = 0; i < count; i++)
                        drawn[i] = colors[values[i] + 255];
                }
                if (!liesUnder) {
                    ComposeRow(input, effects, { x + shift.x, y + shift.y }, count, pixels);
                } else if (y >= 0 && y < input.GetHeight()) {
                    const int first = std::clamp(-x, 0, count);
                    const int last = std::clamp(input.GetWidth() - x, first, count);
                    if (input.GetOpaqueBits() && last > first)
                        input.CopyRow({ x + first, x + last, y, y + 1 }, y, pixels + first);
                    else if (last > first)
                        CompositeSpanOver(input[y] + x + first, pixels + first, last - first);
                }
            }
        }
    });
    return true;
}
