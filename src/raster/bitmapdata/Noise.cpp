// Pictures made of numbers alone: noise, clouds and dissolves.

#include "memory/OwnedPtr.h"
#include "raster/BitmapSurface.h"
#include "raster/PlayerBitmapData.h"
#include "raster/bitmapdata/PixelCopy.h"
#include "raster/filters/FilterPixels.h"
#include "raster/pixels/ArgbSpans.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace {

constexpr uint32_t kOpaque = 0xff000000;

// The minimal standard generator, with the seeds of the turbulence filter of SVG 1.1.
class NoiseRandom {
public:
    explicit NoiseRandom(int64_t seed)
    {
        constexpr int64_t kMax = 2147483646;
        if (seed <= 0)
            seed = 1 - seed % kMax;
        m_value = int32_t(std::min(seed, kMax));
    }
    int32_t Next() { return m_value = int32_t(int64_t(m_value) * 16807 % 2147483647); }

private:
    int32_t m_value;
};

// The part of the rectangle that lies in the surface; false without any.
bool ClipToSurface(const BitmapSurface* surface, IntRect& rect)
{
    if (!surface || !surface->IsValid() || rect.IsEmpty() || !IsFilterFormat(*surface))
        return false;
    rect = { std::max(rect.xmin, 0), std::min(rect.xmax, surface->GetWidth()), std::max(rect.ymin, 0),
        std::min(rect.ymax, surface->GetHeight()) };
    return rect.xmin < rect.xmax && rect.ymin < rect.ymax;
}

} // namespace

void PlayerBitmapData::Noise(const IntRect& rect, int seed, int low, int high, int channels, bool grey)
{
    IntRect area = rect;
    if (!ClipToSurface(m_surface, area))
        return;
    const LockedPixels pixels(*m_surface);
    if (!pixels)
        return;
    const bool isTransparent = IsTransparent();
    const int range = std::max(high - low + 1, 1);
    NoiseRandom random(seed);
    const auto next = [&] { return uint32_t(random.Next() % range + low) & 255; };
    for (int y = area.ymin; y < area.ymax; y++) {
        uint32_t* const row = pixels[y];
        for (int x = area.xmin; x < area.xmax; x++) {
            uint32_t color = 0;
            if (grey) {
                color = next() * 0x10101;
            } else {
                for (const auto& [channel, shift] : { std::pair(kRed, 16), std::pair(kGreen, 8), std::pair(kBlue, 0) })
                    color |= channels & channel ? next() << shift : 0;
            }
            const uint32_t alpha = isTransparent && channels & kAlpha ? next() : 255;
            row[x] = PremultiplyPixel(color | kOpaque, alpha);
        }
    }
}

// ---- Clouds

namespace {

// Gradient noise on a lattice that repeats, as the turbulence filter of SVG 1.1 makes it.
// All channels share the lattice and differ in their gradients.
class Turbulence : public FixedObject {
public:
    static constexpr int kMaxChannels = 4;

    struct Stitch {
        int width, height; // in lattice cells
        int wrapX, wrapY;
    };

    explicit Turbulence(int seed)
    {
        NoiseRandom random(seed);
        for (auto& gradients : m_gradients) {
            for (int i = 0; i < kSize; i++) {
                double* const g = gradients[i];
                for (int j = 0; j < 2; j++)
                    g[j] = double(random.Next() % (2 * kSize) - kSize) / kSize;
                const double length = std::sqrt(g[0] * g[0] + g[1] * g[1]);
                for (int j = 0; j < 2 && length > 0; j++)
                    g[j] /= length;
            }
        }
        for (int i = 0; i < kSize; i++)
            m_lattice[i] = i;
        for (int i = kSize - 1; i > 0; i--)
            std::swap(m_lattice[i], m_lattice[random.Next() % kSize]);
        for (int i = 0; i < kSize + 2; i++) {
            m_lattice[kSize + i] = m_lattice[i];
            for (auto& gradients : m_gradients)
                std::copy_n(gradients[i], 2, gradients[kSize + i]);
        }
    }

    // A place on one side of the lattice.
    struct Cell {
        Cell() = default;
        explicit Cell(double position)
        {
            constexpr double kFar = 1073741824.0;
            // Far away there is nothing left behind the point.
            double t = std::isfinite(position) ? position : 0;
            if (std::fabs(t) >= kFar)
                t = std::fmod(t, kFar);
            t += kOffset;
            low = RoundToInt(t - 0.5);
            high = low + 1;
            part = t - low;
            curve = part * part * (3 - 2 * part);
        }
        void Wrap(int limit, int width)
        {
            low -= low >= limit ? width : 0;
            high -= high >= limit ? width : 0;
        }

        int low, high;
        double part, curve;
    };

    void Evaluate(const Cell& column, const Cell& row, int channels, double* out) const
    {
        const int left = m_lattice[column.low & kMask];
        const int right = m_lattice[column.high & kMask];
        const int top = row.low & kMask;
        const int bottom = row.high & kMask;
        const int corners[4]
            = { m_lattice[left + top], m_lattice[right + top], m_lattice[left + bottom], m_lattice[right + bottom] };
        for (int i = 0; i < channels; i++) {
            const auto dot = [&](int corner, double dx, double dy) {
                const double* g = m_gradients[i][corners[corner]];
                return dx * g[0] + dy * g[1];
            };
            const auto mix = [](double t, double a, double b) { return a + t * (b - a); };
            const double above = mix(column.curve, dot(0, column.part, row.part), dot(1, column.part - 1, row.part));
            const double below
                = mix(column.curve, dot(2, column.part, row.part - 1), dot(3, column.part - 1, row.part - 1));
            out[i] = mix(row.curve, above, below);
        }
    }

private:
    static constexpr int kSize = 256;
    static constexpr int kMask = kSize - 1;
    static constexpr int kOffset = 4096;

    int m_lattice[2 * kSize + 2];
    double m_gradients[kMaxChannels][2 * kSize + 2][2];
};

// The nearest frequency with which whole waves fit into the size.
double FitFrequency(double frequency, int size)
{
    if (frequency == 0)
        return 0;
    const double low = std::floor(size * frequency) / size;
    const double high = std::ceil(size * frequency) / size;
    return frequency / low < high / frequency ? low : high;
}

} // namespace

bool PlayerBitmapData::PerlinNoise(const IntRect& rect, const Perlin& noise)
{
    constexpr int kMaxOctaves = 16; // the others change nothing
    IntRect area = rect;
    if (!ClipToSurface(m_surface, area))
        return false;
    const auto frequencyOf = [](double base) { return base != 0 ? 1 / std::fabs(base) : 0.0; };
    double frequencyX = frequencyOf(noise.baseX);
    double frequencyY = frequencyOf(noise.baseY);
    Turbulence::Stitch first = {};
    if (noise.stitch) {
        frequencyX = FitFrequency(frequencyX, area.Width());
        frequencyY = FitFrequency(frequencyY, area.Height());
        constexpr int kMostCells = 0x3fff; // doubled 15 times, it still is a number
        first.width = std::min(RoundToInt(area.Width() * frequencyX), kMostCells);
        first.height = std::min(RoundToInt(area.Height() * frequencyY), kMostCells);
        first.wrapX = first.width + 4096;
        first.wrapY = first.height + 4096;
    }
    const bool hasAlpha = noise.channels & kAlpha && IsTransparent();
    const int colors = noise.grey ? 1 : std::popcount(unsigned(noise.channels & (kRed | kGreen | kBlue)));
    const int count = colors + hasAlpha;
    const int octaves = std::clamp(noise.octaves, 0, kMaxOctaves);

    const LockedPixels pixels(*m_surface);
    const OwnedPtr<Turbulence> turbulence(new (kMayFail) Turbulence(noise.seed));
    if (!pixels || !turbulence)
        return false;
    Turbulence::Stitch stitches[kMaxOctaves] = { first };
    for (int k = 1; k < octaves; k++) {
        const Turbulence::Stitch& last = stitches[k - 1];
        stitches[k] = { last.width * 2, last.height * 2, last.wrapX * 2 - 4096, last.wrapY * 2 - 4096 };
    }

    const auto paintRow = [&](int i) {
        Turbulence::Cell rows[kMaxOctaves];
        double gy = frequencyY;
        for (int k = 0; k < octaves; k++, gy *= 2) {
            rows[k] = Turbulence::Cell(gy * (i + noise.offsetsY[k]));
            if (noise.stitch)
                rows[k].Wrap(stitches[k].wrapY, stitches[k].height);
        }
        uint32_t* const row = pixels[area.ymin + i] + area.xmin;
        for (int j = 0; j < area.Width(); j++) {
            double sums[Turbulence::kMaxChannels] = {};
            double ratio = 255;
            double gx = frequencyX;
            for (int k = 0; k < octaves; k++, gx *= 2, ratio /= 2) {
                Turbulence::Cell column(gx * (noise.offsetsX[k] + j));
                if (noise.stitch)
                    column.Wrap(stitches[k].wrapX, stitches[k].width);
                double values[Turbulence::kMaxChannels];
                turbulence->Evaluate(column, rows[k], count, values);
                for (int n = 0; n < count; n++)
                    sums[n] += ratio * (noise.fractal ? values[n] : std::fabs(values[n]));
            }
            int values[Turbulence::kMaxChannels];
            for (int n = 0; n < count; n++)
                values[n] = noise.fractal ? RoundToInt(sums[n] + 255) >> 1 : RoundToInt(sums[n]);
            const int alpha = hasAlpha ? std::clamp(values[colors], 0, 255) : 255;
            uint32_t pixel = uint32_t(alpha) << 24;
            int next = 0;
            for (const auto& [channel, shift] : { std::pair(kRed, 16), std::pair(kGreen, 8), std::pair(kBlue, 0) }) {
                if (noise.grey || noise.channels & channel)
                    pixel |= uint32_t(std::clamp(values[noise.grey ? 0 : next++], 0, alpha)) << shift;
            }
            row[j] = pixel;
        }
    };
    const int64_t work = int64_t(area.Width()) * area.Height() * octaves; // each as long as a pixel of a blur
    ForFilterRows(m_player, area.Height(), work, [&](int from, int to) {
        for (int i = from; i < to; i++)
            paintRow(i);
    });
    return true;
}

// ---- Dissolving

int PlayerBitmapData::PixelDissolve(BitmapSurface* source, const IntRect& sourceRect, BitmapSurface* destination,
    IntPoint at, int seed, int count, uint32_t color)
{
    // Feedback masks that run through all numbers of so many bits but 0.
    static constexpr uint32_t kMasks[33] = { 0, 0, 0x3, 0x6, 0xc, 0x14, 0x30, 0x60, 0xb8, 0x110, 0x240, 0x500, 0xca0,
        0x1b00, 0x3500, 0x6000, 0xb400, 0x12000, 0x20400, 0x72000, 0x90000, 0x140000, 0x300000, 0x420000, 0xd80000,
        0x1200000, 0x3880000, 0x7200000, 0x9000000, 0x14000000, 0x32800000, 0x48000000, 0xa3000000 };

    if (sourceRect.IsEmpty() || !source || !destination || !source->IsValid() || !destination->IsValid()
        || !IsFilterFormat(*source) || !IsFilterFormat(*destination))
        return seed;
    IntRect from = sourceRect;
    IntRect to = { at.x, WrapAdd(at.x, from.Width()), at.y, WrapAdd(at.y, from.Height()) };
    if (!ClipCopyRects(source->GetWidth(), source->GetHeight(), *destination, from, to))
        return seed;
    const int widthBits = std::bit_width(unsigned(from.Width() - 1));
    const int heightBits = std::bit_width(unsigned(from.Height() - 1));
    if (widthBits == 0 || heightBits == 0)
        return seed;

    const LockedPixels in(*source);
    const LockedPixels out(*destination);
    if (!in || !out)
        return seed;
    const bool fills = source == destination;
    const auto set = [&](int x, int y) {
        const uint32_t pixel = fills ? color : in[from.ymin + y][from.xmin + x] | in.GetOpaqueBits();
        out[to.ymin + y][to.xmin + x] = pixel | out.GetOpaqueBits();
    };
    set(0, 0);
    const int bits = widthBits + heightBits;
    const uint32_t mask = kMasks[bits];
    const uint64_t steps = uint64_t(1) << bits;
    uint32_t x = uint32_t(seed) & uint32_t(steps - 1);
    if (x == 0)
        x = mask;
    for (uint64_t step = 0; count > 0 && step < steps; step++) {
        const int column = int(x & ((1u << widthBits) - 1));
        const int row = int(x >> widthBits);
        if (column < from.Width() && row < from.Height()) {
            set(column, row);
            count--;
        }
        x = x >> 1 ^ (x & 1 ? mask : 0);
    }
    return int(x);
}
