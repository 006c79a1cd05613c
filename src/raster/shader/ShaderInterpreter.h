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
    // The list as the loader made it, which is copied, and its textures' images or null.
    ShaderInterpreter(const ShaderOp* ops, const ShaderImage* images);
    ~ShaderInterpreter() override;
    ShaderInterpreter(const ShaderInterpreter&) = delete;
    ShaderInterpreter& operator=(const ShaderInterpreter&) = delete;

    void Run(int width, int rows, int laneCount) override;

private:
    friend ShaderProgram* CreateShaderRunners(const ShaderOp* ops, const ShaderImage* images, bool parallel);

    union alignas(16) Register {
        float f[4];
        int32_t i[4];
    };
    struct Lanes {
        int start;
        int end;
    };

    void LinkBranches();
    bool PrepareInputs(int width);
    void LoadValues();
    void RunOps(size_t first, size_t end, Lanes lanes);
    void RunOp(const ShaderOp& op, Lanes lanes);
    void RunFloatOp(const ShaderOp& op, Lanes lanes);
    void RunIntegerOp(const ShaderOp& op, Lanes lanes);
    void Sample(const ShaderOp& op, Lanes lanes);
    void WriteOutput(const ShaderOp& op);
    void FinishGroup();
    void FinishRow();

    std::vector<ShaderOp> m_ops; // with the places that branches lead to
    Register* m_registers = nullptr;
    int m_laneCount = 0;
    int m_boundImages = 0;
};

// A set of runners, as many as may take part, or a single one. Destroyed with
// DestroyShaderRunners.
ShaderProgram* CreateShaderRunners(const ShaderOp* ops, const ShaderImage* images, bool parallel);
