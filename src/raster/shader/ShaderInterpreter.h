#pragma once

#include "raster/ShaderProgram.h"
#include "raster/shader/ShaderOp.h"

#include <vector>

// Runs a shader's operations one after the other, each for a group of up to four pixels.
//
// The registers hold a value for each lane. They start at 0; constants and parameters are
// loaded before each run. From an outermost if to its end the lanes run one by one.
class ShaderInterpreter : public ShaderProgram {
public:
    // The list as the loader made it, which is copied, and the images or null. Derived
    // classes may ask for registers of their own, behind the program's.
    ShaderInterpreter(const ShaderOp* ops, const ShaderImage* images, int ownRegisters = 0);
    ~ShaderInterpreter() override;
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

    virtual void RunGroup();
    void RunOp(const ShaderOp& op, Lanes lanes);

    std::vector<ShaderOp> m_ops; // with the places that branches lead to
    Register* m_registers = nullptr;
    int m_laneCount = 0;

private:
    void LinkBranches();
    bool PrepareInputs(int width);
    void LoadValues();
    void RunOps(size_t first, size_t end, Lanes lanes);
    void RunFloatOp(const ShaderOp& op, Lanes lanes);
    void RunIntegerOp(const ShaderOp& op, Lanes lanes);
    void Sample(const ShaderOp& op, Lanes lanes);
    void WriteOutput(const ShaderOp& op);
    void FinishGroup();
    void FinishRow();

    int m_boundImages = 0;
};
