#include "raster/fills/PerspectiveSpans.h"

#include "raster/BitmapImage.h"
#include "raster/fills/BitmapSpans.h"
#include "raster/pixels/ColorTransformTable.h"

#include <algorithm>
#include <cmath>

namespace {

// Texel positions in 16.16. A texture whose mapping is normalised repeats; others end at
// their limits.
struct TexelAxis {
    int64_t limit;
    bool normalised;

    int64_t At(double position) const
    {
        // What lies beyond all bounds (the horizon, mostly) may be anywhere in the texture.
        if (!(std::abs(position) < 1e15))
            return 0;
        if (normalised)
            return (int64_t(std::floor(position + 0.5)) & 0xffff) * limit;
        return int64_t(std::clamp(position + 0.5, 0.0, double(std::max<int64_t>(limit, 0))));
    }
};

} // namespace

static uint32_t GetTexel(const BitmapImage& image, int64_t x, int64_t y)
{
    const uint8_t* row = image.lockedPixels + std::clamp<int64_t>(y, 0, image.height - 1) * image.rowBytes;
    x = std::clamp<int64_t>(x, 0, image.width - 1);
    return image.format == kBitmap16 ? Rgb555ToArgb(reinterpret_cast<const uint16_t*>(row)[x])
                                     : reinterpret_cast<const uint32_t*>(row)[x];
}

void GetTriangleColors(const TriangleFillData& triangles, int x, int y, int count, uint32_t* out)
{
    const BitmapImage& image = *triangles.texture;
    if (image.format != kBitmap16 && image.format != kBitmap32) {
        std::fill_n(out, count, 0);
        return;
    }
    const TextureMapping& m = triangles.mapping;
    const double py = double(y) + m.offsetY;
    const double u = m.uB * py + m.uC, v = m.vB * py + m.vC, t = m.tB * py + m.tC;
    const TexelAxis columns = { m.uLimit, m.IsNormalised() };
    const TexelAxis rows = { m.vLimit, m.IsNormalised() };
    for (int i = 0; i < count; i++) {
        // Not from the pixel before: each has the same colour whatever is painted with it.
        const double px = double(x + i) + m.offsetX;
        const double reciprocal = 1 / (m.tA * px + t);
        const int64_t column = columns.At((m.uA * px + u) * reciprocal);
        const int64_t row = rows.At((m.vA * px + v) * reciprocal);
        if (!triangles.smooth || image.format == kBitmap16) {
            out[i] = GetTexel(image, (column + 0x7fff) >> 16, (row + 0x7fff) >> 16);
            continue;
        }
        const int64_t left = column >> 16;
        const int64_t top = row >> 16;
        out[i]
            = MixNeighbours(GetTexel(image, left, top), GetTexel(image, left + 1, top), GetTexel(image, left, top + 1),
                GetTexel(image, left + 1, top + 1), uint32_t(column >> 8 & 0xff), uint32_t(row >> 8 & 0xff));
    }
    if (triangles.opaque) {
        for (int i = 0; i < count; i++)
            out[i] |= 0xff000000;
    }
    if (triangles.table)
        ApplyColorTransformSpan(*triangles.table, out, count);
}
