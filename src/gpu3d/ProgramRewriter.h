#pragma once

#include "gpu3d/ProgramFormat.h"

#include <optional>

// Puts programs into a form that shaders can express: each instruction that has none becomes
// several, with values in scratch registers between them. What results is a program again.

enum RewriteFlag : uint32_t {
    kExpandMatrices = 0x00000001,
    kExpandNrm = 0x00000002,
    kSpecialTex = 0x00000008,
    kExpandDiv = 0x00000010,
    kExpandSat = 0x00000020,
    kNrmInPlace = 0x00000040,
    kLoadIndexes = 0x00000100,
    kExpandSqt = 0x00000200,
    kWholeTex = 0x00001000,
    kCopyKil = 0x00002000,
    kOneAttribute = 0x00004000,
    kSplitScalars = 0x00010000,
    kWholeNrm = 0x00020000,
    kOneVarying = 0x00040000,
    kPlainTexSource = 0x00080000,
    kPlainCrsSources = 0x00100000,
    kIndirectLast = 0x00200000,
    kCopyOutput = 0x00400000,
    kPowInPlace = 0x00800000,
    kCrsInPlace = 0x01000000,
    kMatrixInPlace = 0x02000000,
    kWholeMatrices = 0x04000000,
};

constexpr uint32_t kVertexRewrites = 0x07b34370;
constexpr uint32_t kFragmentRewrites = 0x01dd321b;

// The program in its new form, which is the old one when nothing was to change. Nothing when the
// scratch registers run out.
std::optional<std::vector<uint8_t>> RewriteProgram(std::span<const uint8_t> program, uint32_t flags);
