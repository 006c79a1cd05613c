#pragma once

#include "raster/shader/ShaderInterpreter.h"

class SseWriter;

// Compiles a shader at its first run into code for groups of four pixels. Gives the bits
// that the interpreter gives, which also serves where no code can be made; only shaders
// that ask for speed get ShaderFastMath's approximations.
//
// Within an if all lanes go on together: a mask says whose results are kept. What has no
// instructions of its own calls the interpreter's operation for the lanes of the mask.
class ShaderJitSSE2 : public ShaderInterpreter {
public:
    ShaderJitSSE2(const ShaderOp* ops, const ShaderImage* images);
    ~ShaderJitSSE2() override;

    void Run(int width, int rows, int laneCount) override;
    bool IsCompiled() const { return m_code; }

protected:
    void RunGroup() override;

private:
    // Registers of the code's own, behind the program's.
    enum OwnSlot {
        kX,
        kY,
        kOne,
        kMinusOne,
        kIntegerOne,
        kAllBits,
        kMagnitude,
        kLaneMask
    }; // a mask for each open if follows

    int Own(int slot) const { return m_ownSlots + slot; }
    int Mask() const { return Own(kLaneMask) + m_depth; }
    void Compile();
    void EmitOp(SseWriter& code, const ShaderOp& op);
    bool EmitArithmetic(SseWriter& code, const ShaderOp& op);
    bool EmitComparison(SseWriter& code, const ShaderOp& op);
    bool EmitRounding(SseWriter& code, const ShaderOp& op);
    bool EmitFastMath(SseWriter& code, const ShaderOp& op);
    void EmitStore(SseWriter& code, int slot);
    void EmitCall(SseWriter& code, const ShaderOp& op);
    static void RunForLanes(ShaderJitSSE2* runner, const ShaderOp* op, int lanes);

    int m_ownSlots;
    int m_depth = 0; // while compiling
    void* m_code = nullptr;
    size_t m_codeSize = 0;
    bool m_tried = false;
};
