#include "raster/JpegDeblocking.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static int PaddedSize(int size)
{
    return (size + 31) & ~7;
}

JpegPlanes::JpegPlanes(int components, int width, int height)
    : m_components(components)
    , m_width(width)
    , m_height(height)
    , m_pitch(PaddedSize(width))
    , m_rows(PaddedSize(height))
    , m_planeBytes(size_t(m_pitch) * size_t(m_rows))
    , m_samples(static_cast<uint8_t*>(FixedAlloc(m_planeBytes * size_t(components + 1), kZeroFill | kMayFail)))
{
}

void JpegPlanes::SetRow(int row, const uint8_t* samples)
{
    for (int component = 0; component < m_components; component++) {
        uint8_t* target = Row(component, row);
        std::fill_n(target, kMargin, samples[component]);
        for (int x = 0; x < m_width; x++)
            target[kMargin + x] = samples[x * m_components + component];
        const uint8_t last = m_components == 1 ? 0 : target[kMargin + m_width - 1];
        std::fill(target + kMargin + m_width, target + m_pitch, last);
    }
}

void JpegPlanes::FillBorders()
{
    for (int component = 0; component < m_components; component++) {
        for (int row = -kMargin; row < 0; row++)
            memcpy(Row(component, row), Row(component, 0), size_t(m_pitch));
        for (int row = m_height; row < m_rows - kMargin; row++)
            memcpy(Row(component, row), Row(component, m_height - 1), size_t(m_pitch));
    }
}

void JpegPlanes::Deblock(int component, int strength)
{
    uint8_t* plane = Row(component, -kMargin);
    JpegDeblockPlane(plane, m_samples + size_t(m_components) * m_planeBytes, m_pitch, m_rows, strength);
}

static uint8_t Limited(int value)
{
    return uint8_t(std::clamp(value, 0, 255));
}

// p are the 14 samples around an edge, which lies before the eighth; the middle 8
// are written, each step bytes behind the one before.
static void SoftenEdge(const uint8_t* p, uint8_t* out, size_t step, int threshold)
{
    int equal = 0;
    for (int i = 3; i < 10; i++)
        equal += p[i] == p[i + 1];
    if (equal >= 6) {
        // Flat on both sides: the eye sees any step, so it is spread out.
        for (int i = 3; i <= 10; i++, out += step) {
            const int sum = p[i - 3] + p[i - 2] + p[i - 1] + 2 * p[i] + p[i + 1] + p[i + 2] + p[i + 3];
            *out = uint8_t((sum + 4) >> 3);
        }
        return;
    }
    // Small steps are taken away, large ones belong to the picture.
    int change = (p[5] - 3 * p[6] + 3 * p[7] - p[8] + 4) >> 3;
    const int size = std::abs(change);
    if (size >= 2 * threshold)
        change = 0;
    else if (size >= threshold)
        change = change < 0 ? size - 2 * threshold : 2 * threshold - size;
    const uint8_t middle[8] = { p[3], p[4], p[5], Limited(p[6] + change), Limited(p[7] - change), p[8], p[9], p[10] };
    for (const uint8_t sample : middle) {
        *out = sample;
        out += step;
    }
}

// Across the edges between columns; the result lies transposed in out. The last 8
// rows and the outermost 4 columns are left out.
static void SoftenColumns(const uint8_t* plane, uint8_t* out, int width, int height, int threshold)
{
    for (int y = 0; y < height - 8; y++) {
        const uint8_t* row = plane + size_t(y) * size_t(width);
        for (int x = 8; x < width; x += 8)
            SoftenEdge(row + x - 7, out + size_t(x - 4) * size_t(height) + y, size_t(height), threshold);
    }
}

void JpegDeblockPlane(uint8_t* plane, uint8_t* scratch, int width, int height, int strength)
{
    const int threshold = std::min(strength / 4, 127);
    SoftenColumns(plane, scratch, width, height, threshold);
    SoftenColumns(scratch, plane, height, width, threshold);
}

void JpegPlanes::ConvertRow(int row, uint32_t* pixels) const
{
    const uint8_t* luma = Row(0, row) + kMargin;
    if (m_components == 1) {
        for (int x = 0; x < m_width; x++)
            pixels[x] = 0xFF000000 | luma[x] * 0x010101u;
        return;
    }
    const uint8_t* cb = Row(1, row) + kMargin;
    const uint8_t* cr = Row(2, row) + kMargin;
    for (int x = 0; x < m_width; x++) {
        const int y = luma[x];
        const uint8_t red = Limited(y + ((cr[x] - 128) * 91881 >> 16));
        const uint8_t green = Limited(y - ((cb[x] * 22554 + cr[x] * 46802 - 8877568) >> 16));
        const uint8_t blue = Limited(y + ((cb[x] - 128) * 116130 >> 16));
        pixels[x] = 0xFF000000 | uint32_t(red) << 16 | uint32_t(green) << 8 | blue;
    }
}
