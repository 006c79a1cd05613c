#pragma once

#include "raster/shader/ShaderJitSSE.h"

// Adds what needs integers in XMM registers: comparisons and selections, rounding, sampling and
// writing pixels, for a whole group at once. The compiler that the program uses.
class ShaderJitSSE2 : public ShaderJitSSE {
public:
    ShaderJitSSE2(const ShaderOp* ops, const ShaderImage* images);

protected:
    void BeginRun() override; // floats too small to be normal count as 0
    void EmitOp(const ShaderOp& op) override;
    bool EmitPacked(const ShaderOp& op) override;
    bool EmitOutput(const ShaderOp& op) override;

private:
    using Texels = Address[4];

    // What finds the nearest pixels of a small image, four at once.
    struct alignas(16) Places {
        float xOffset[4];
        float yOffset[4];
        int16_t last[8];  // column, row
        int16_t steps[8]; // to the next column and row, in units of four bytes
    };

    bool EmitComparison(const ShaderOp& op);
    bool EmitRounding(const ShaderOp& op);
    bool EmitSample(const ShaderOp& op);
    void EmitNearestTexels(const ShaderOp& op, Texels& texels);
    void EmitFetchedTexels(const ShaderOp& op, Texels& texels);
    void EmitUnpackTexels(const ShaderOp& op, const Texels& texels);
    void EmitUnpackBytes(const ShaderOp& op, const Texels& texels);

    alignas(16) int32_t m_integerOne[4];
    alignas(16) int32_t m_byteMask[4];
    Places m_places[kMaxImages];
};
