#pragma once

#include "gpu3d/ProgramFormat.h"

#include <cstring>

// Programs for tests, an instruction a line.

inline ProgramDestination Write(uint8_t type, int number, int mask = 15)
{
    return { uint16_t(number), uint8_t(mask), type };
}
inline ProgramSource Read(uint8_t type, int number, int swizzle = kIdentitySwizzle)
{
    return { uint16_t(number), 0, uint8_t(swizzle), type, 0, 0, 0 };
}
// The constant at the offset and the index that a component holds.
inline ProgramSource ReadIndirect(uint8_t indexType, int number, int component, int offset)
{
    return { uint16_t(number), uint8_t(offset), kIdentitySwizzle, kConstant, indexType, uint8_t(component), kIndirect };
}
inline ProgramSource ReadTexture(int sampler, int dimension = 0, int wrap = 0, int mip = 0, int filter = 0)
{
    const SamplerDescriptor descriptor { uint16_t(sampler), 0, 0, kSampler, uint8_t(dimension << 4), uint8_t(wrap << 4),
        uint8_t(filter << 4 | mip) };
    ProgramSource source;
    memcpy(&source, &descriptor, sizeof source);
    return source;
}

class TestBytecode {
public:
    explicit TestBytecode(ProgramType type)
        : bytes { 0xa0, 1, 0, 0, 0, 0xa1, uint8_t(type) }
    {
    }
    TestBytecode& Add(
        uint32_t opcode, const ProgramDestination& to, const ProgramSource& a = {}, const ProgramSource& b = {})
    {
        const ProgramToken token { opcode, to, { a, b } };
        const auto* const first = reinterpret_cast<const uint8_t*>(&token);
        bytes.insert(bytes.end(), first, first + sizeof token);
        return *this;
    }

    std::vector<uint8_t> bytes;
};
