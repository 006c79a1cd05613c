#pragma once

#include <cstdint>

// The rasteriser's working pixel: premultiplied colours of 0 to 255 with room for sums
// and products. Its lanes lie in memory like the bytes of a 32-bit pixel.
struct alignas(8) WidePixel {
    uint16_t blue = 0;
    uint16_t green = 0;
    uint16_t red = 0;
    uint16_t alpha = 0;

    bool operator==(const WidePixel&) const = default;
};
