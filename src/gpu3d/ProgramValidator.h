#pragma once

#include "gpu3d/ProgramErrors.h"
#include "gpu3d/ProgramFormat.h"

#include <span>

// What a valid program reads and writes. Masks have a bit for each component.
struct ProgramInfo {
    struct ConstantRange {
        uint16_t first;
        uint16_t count;
    };
    static constexpr int kMaxRanges = 8;

    ProgramType type {};
    SamplerDescriptor samplers[kSamplers] {};
    uint8_t attributes[kAttributes] {};
    uint8_t varyings[kVaryings] {};
    uint8_t constants[kVertexConstants] {};
    uint8_t output = 0;
    uint8_t temporaries[kTemporaries] {};
    uint8_t fixedConstants[kFixedConstants] {};
    uint8_t scratches[kScratches] {};
    uint8_t address = 0;
    bool hasIndirect = false;
    bool hasTrigonometry = false; // sin or cos
    bool hasComparisons = false;  // kil among them
    int rangeCount = 0;           // of constants that are read
    ConstantRange ranges[kMaxRanges] {};
};

// Programs come from content. What passes keeps to the registers that exist and reads nothing that
// nobody wrote. Internal programs were rewritten and may use some registers more.
bool ValidateProgram(
    std::span<const uint8_t> program, bool isInternal, ProgramErrorReport& report, const char* programText);

ProgramInfo AnalyzeProgram(std::span<const uint8_t> program); // a valid one

// Whether the pixel program finds what the vertex program writes.
bool LinkPrograms(const ProgramInfo& fragment, const ProgramInfo& vertex, ProgramErrorReport& report);

bool ValidateAndLinkPrograms(std::span<const uint8_t> fragment, std::span<const uint8_t> vertex,
    ProgramInfo& fragmentInfo, ProgramInfo& vertexInfo, ProgramErrorReport& report);
