#pragma once

#include <cstdint>

struct ShaderImage;

// Reading a shader's textures at computed places.
//
// Coordinates are in pixels, the middle of the first one at 0.5, and are rounded to 1/256.
// Beyond the edges the edge pixels go on. A destination is the first of four registers of
// four lanes each; the mask's bit 3 stands for the first one.

// One lane; the offsets are already added.
void ShaderSampleNearest(const ShaderImage& image, int lane, float x, float y, uint32_t mask, float* destination);

// The pixel at an address, as components from 0 to 1; floats as they are.
void ShaderUnpackPixel(const ShaderImage& image, const uint8_t* pixel, int lane, uint32_t mask, float* destination);

// Mixes four pixels, for the lanes from first to end; x, y and the pair of offsets as the
// registers and the input state hold them. A lane's coordinates are read before its results
// are written, so these may share registers.
void ShaderSampleBilinear8(int first, int end, const float* x, const float* y, const float* offsets, int width,
    int height, int stride, uint32_t mask, const uint8_t* pixels, float* destination);
void ShaderSampleBilinearFloat(int first, int end, const float* x, const float* y, const float* offsets, int width,
    int height, int stride, int channels, uint32_t mask, const uint8_t* pixels, float* destination);

// The same for all four lanes. Written with SSE instructions only: it leaves the x87 unit alone.
void SampleBilinear8Sse2(
    const ShaderImage& image, const float* offsets, const float* x, const float* y, uint32_t mask, float* destination);
