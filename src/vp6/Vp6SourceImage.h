#pragma once

#include <cstddef>
#include <cstdint>

// A picture as the compressor reads it: planar, 4:2:0, in whole macroblocks.
struct Vp6SourceImage {
    int32_t width = 0;
    int32_t height = 0;
    ptrdiff_t yStride = 0; // either way
    ptrdiff_t chromaStride = 0;
    const uint8_t* y = nullptr; // row 0 of each plane
    const uint8_t* u = nullptr;
    const uint8_t* v = nullptr;
    const uint8_t* alpha = nullptr; // may be missing; as large as y
};
