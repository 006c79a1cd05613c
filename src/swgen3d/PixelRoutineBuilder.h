#pragma once

#include "swgen3d/PixelStageBuilder.h"

// Draws triangles that are set up: (state, first SetupRecord, count, cluster).
//
// Each cluster has its own bands of rows, so that several threads can draw at once. The clusters
// take turns, and most small triangles lie in one or two of their bands.
using RasterRoutine = void (*)(const RenderState* state, SetupRecord* records, int count, int cluster);

// The loops over triangles, pairs of rows, and quads.
class RasterRoutineBuilder : public PixelStageBuilder {
public:
    using PixelStageBuilder::PixelStageBuilder;

protected:
    // Addresses of the rows that the quad's upper pixels lie in.
    struct Rows {
        explicit Rows(CodeAssembler* assembler);

        AsmInt colour[4];
        AsmInt depth;
        AsmInt stencil;
    };

    void BuildRoutine() override;
    // The columns are those of the quad's pixels, less that of the reference vertex.
    virtual void EmitPixelBody(Rows& rows, AsmInt& coverage, AsmInt& x, AsmFloats& columns) = 0;

private:
    void EmitTriangle(AsmInt& firstBand);
    void EmitRowPair(Rows& rows, AsmInt& row);
    void EmitCoverage(AsmInt& coverage, AsmFloats& columns, AsmFloats& left, AsmFloats& right);
    void EmitRowValues(AsmInt& row);
    template <class Action> void ForEachRow(Rows& rows, Action action);
};

// What happens to a quad: tests, the program, and the colours it gives.
class PixelRoutineBuilder : public RasterRoutineBuilder {
public:
    using RasterRoutineBuilder::RasterRoutineBuilder;

private:
    void EmitPixelBody(Rows& rows, AsmInt& coverage, AsmInt& x, AsmFloats& columns) override;
    void EmitInterpolants(AsmFloats& columns, AsmFloats& fog);
    void ClampColourOutputs();
    void Clamp(VectorRegister& colour); // from 0 to 1
    void EmitAlphaTest(AsmInt& coverage);
    void EmitColourOutputs(Rows& rows, AsmInt& x, AsmFloats& depth, AsmFloats& fog, AsmInt& passMask);

    void TranslatePixelShader(AsmInt& coverage);
    void TranslateInstruction(const ShaderInstruction& instruction, AsmInt& coverage);
    void TranslateMatrix(const ShaderInstruction& instruction, VectorRegister& result);
    bool TranslateScalar(const ShaderInstruction& instruction, AsmFloats& result);
    void TranslateComponent(const ShaderInstruction& instruction, int component, AsmFloats& result);
    void EmitTexKill(VectorRegister& killed, AsmInt& coverage);

    VectorRegister* RegisterOf(const ShaderOperand& operand, int row = 0);
    // A component as the instruction reads it. The variable is for one that is negated.
    AsmOperand Source(const ShaderOperand& operand, int component, AsmFloats& negated, int row = 0);
    bool IsUnit(const ShaderOperand& operand, int component); // a number from 0 to 1
    void CopySource(AsmFloats& result, const ShaderOperand& operand, int component, int row = 0);
};
