#pragma once

#include "memory/FixedSizeHeap.h"
#include "raster/ShaderProgram.h"
#include "raster/shader/ShaderOp.h"

#include <new>
#include <vector>

// Runs a shader's operations one after the other, each for a group of up to four pixels.
//
// The registers hold a value for each lane. They start at 0; constants and parameters are
// loaded before each run. From an outermost if to its end the lanes run one by one.
//
// Also the base of the compilers, which fall back on it.
class ShaderInterpreter : public ShaderProgram {
public:
    // A runner of this kind for a list as the loader made it, which is copied, and the images
    // or null. Its registers lie right below it. For DestroyShaderRunners.
    template <class Runner> static Runner* New(const ShaderOp* ops, const ShaderImage* images);

    ShaderInterpreter(const ShaderOp* ops, const ShaderImage* images); // for New
    ShaderInterpreter(const ShaderInterpreter&) = delete;
    ShaderInterpreter& operator=(const ShaderInterpreter&) = delete;

    void Run(int width, int rows, int laneCount) override;

protected:
    union alignas(16) Register {
        float f[4];
        int32_t i[4];
    };
    struct Lanes {
        int start;
        int end;
    };

    // Around the rows of a run. Between the two nothing may leave by a jump.
    virtual void BeginRun() { }
    virtual void EndRun() { }
    virtual void RunRow();
    void Sample(const ShaderOp& op, Lanes lanes);

    std::vector<ShaderOp> m_ops; // with the places that branches lead to
    Register* m_registers;
    int m_laneCount = 0;
    int m_rowWidth = 0; // a multiple of the lane count
    int m_boundImages = 0;

private:
    void LinkBranches();
    bool PrepareInputs();
    void RunOps(size_t first, size_t end, Lanes lanes);
    void RunOp(const ShaderOp& op, Lanes lanes);
    void RunFloatOp(const ShaderOp& op, Lanes lanes);
    void RunIntegerOp(const ShaderOp& op, Lanes lanes);
    void WriteOutput(const ShaderOp& op);
    void FinishGroup();
    void FinishRow();

    struct Value { // loaded into every lane before a run
        int32_t reg;
        int32_t bits;
    };
    std::vector<Value> m_values;
};

template <class Runner> Runner* ShaderInterpreter::New(const ShaderOp* ops, const ShaderImage* images)
{
    const size_t registers = size_t(ops->b) + 1;
    auto* const block
        = static_cast<Register*>(FixedNewArray(registers + sizeof(Runner) / sizeof(Register), sizeof(Register)));
    Runner* const runner = new (block + registers) Runner(ops, images);
    runner->m_block = block;
    return runner;
}
