#pragma once

#include "raster/FillData.h"

// Each band of a paint runs shaders of its own.

// The colours of a shader fill for the pixels x to x + count - 1 of row y.
void GetShaderColors(const ShaderFillData& shader, int band, int x, int y, int count, uint32_t* out);

// The shader sees the destination as its first texture and the source as its second.
void BlendWithShader(ShaderProgram* first, int band, const uint32_t* source, uint32_t* destination, int count);
