#pragma once

#include "swgen3d/VertexRoutineBuilder.h"

// The routine of a vertex program. A vertex that a triangle before used comes from the cache.
class VertexShaderBuilder : public VertexRoutineBuilder {
public:
    explicit VertexShaderBuilder(const RenderState& state);

private:
    void BuildRoutine() override;
    void EmitVertexBody();
    void PassTransformedVertex();

    void TranslateVertexShader();
    void TranslateInstruction(const ShaderInstruction& instruction);
    void DeclareInput(const ShaderInstruction& instruction);
    void EmitOperation(const ShaderInstruction& instruction, AsmFloats& result);
    void WriteDestination(const ShaderInstruction& instruction, AsmFloats& value);
    AsmFloats* DestinationRegister(const ShaderOperand& operand);

    AsmFloats& LoadInput(uint32_t number);
    // The value as the instruction reads it, or another row of a matrix.
    void FetchSource(AsmFloats& result, const ShaderOperand& operand, int row = 0);
    // The first component that the swizzle names, in all lanes.
    void FetchScalar(AsmFloats& result, const ShaderOperand& operand);
    void FetchConstant(AsmFloats& result, const ShaderOperand& operand, int row);

    void EmitDot(AsmFloats& result, const ShaderInstruction& instruction, int terms);
    void EmitMatrix(AsmFloats& result, const ShaderInstruction& instruction);
    void EmitReciprocal(AsmFloats& result, AsmFloats& value, bool isPartial);
    void EmitReciprocalSqrt(AsmFloats& result, AsmFloats& value, bool isPartial);
    void EmitNormalized(AsmFloats& result, AsmFloats& value, bool isPartial);
    void EmitFloor(AsmFloats& result, AsmFloats& value);
    void EmitLit(AsmFloats& result, AsmFloats& value);
    void EmitOldExp(AsmFloats& result, AsmFloats& value);
    void EmitOldLog(AsmFloats& result, AsmFloats& value);

    AsmFloats m_temps[32];
    AsmFloats m_inputs[kInputs];
    AsmFloats m_address;
    AsmFloats m_predicate;

    struct InputUsage {
        uint32_t usage;
        uint32_t index;
    };
    InputUsage m_inputUsages[kInputs];
};
