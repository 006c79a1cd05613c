#pragma once

#include "gpu3d/ProgramValidator.h"

class ShaderTokenBuilder;

// A valid program as Direct3D 9 shader tokens, the end token included. The info becomes that of the
// program that was really translated. False when the program needs more registers than there are.
bool TranslateProgram(std::span<const uint8_t> program, ShaderTokenBuilder& tokens, ProgramInfo& info);

// The register that vertex programs read their half pixel from: (-1 / width, 1 / height, 0, 0).
constexpr int kHalfPixelConstant = 132;
