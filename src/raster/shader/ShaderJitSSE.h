#pragma once

#include "raster/shader/ShaderJitX87.h"

#include <xmmintrin.h>

// Computes what SSE does well for four lanes at once; within an if, for the one lane. The x87
// code does the rest.
//
// Lanes that the program does not use are computed, too: they do no harm.
class ShaderJitSSE : public ShaderJitX87 {
public:
    using ShaderJitX87::ShaderJitX87;

protected:
    void BeginRun() override; // until its end results too small for a normal float become 0
    void EndRun() override;
    void EmitBegin() override;
    void EmitOp(const ShaderOp& op) override;
    void EmitAdvancePosition() override;
    // Leaves the result in XMM0, or answers false and writes nothing.
    virtual bool EmitPacked(const ShaderOp& op);
    virtual bool EmitOutput(const ShaderOp& op); // false: nothing written

    bool IsFast() const { return m_ops[0].flag; }
    // Registers of the shader: their lanes that the code is for. XMM8 to XMM15 keep what was stored
    // last, so that a result is there at once for the next operation.
    void Load(int xmm, int reg);
    void Store(int xmm, int reg);
    void Apply(RunnerCode::Op op, int xmm, int reg); // uses XMM7 for a single lane
    template <class Function> void Call(Function* function)
    {
        m_code.Call(function);
        ForgetKept();
    }
    void ForgetKept();
    bool EmitBinary(int first, RunnerCode::Op op, int second);
    void EmitTranspose();

private:
    bool EmitFastMath(const ShaderOp& op);
    void EmitClampScaleTranspose(const ShaderOp& op);
    void MarkMmxDirty() { m_isMmxDirty = true; }
    void LeaveMmx();

    static constexpr int kFirstKept = 8;
    int Find(int reg) const; // where it is kept; 0: nowhere

    int m_kept[8] = {}; // the registers in XMM8 to XMM15, from 1; 0: none
    int m_nextKept = 0;
    bool m_isMmxDirty = false; // the code written last leaves no constants on the x87 stack
    uint32_t m_savedMxcsr = 0;
};
