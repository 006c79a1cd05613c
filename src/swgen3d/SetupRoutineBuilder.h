#pragma once

#include "swgen3d/RoutineBuilder.h"

// Works out how the values of a triangle change over the screen: (state, record, the three
// vertices). Rows and spans are the caller's affair.
using SetupRoutine = void (*)(const RenderState* state, SetupRecord* record, const ProcessedVertex* vertices);

class SetupRoutineBuilder : public RoutineBuilder {
public:
    explicit SetupRoutineBuilder(const RenderState& state);

private:
    void BuildRoutine() override;
    void EmitVertexOrder();
    void EmitPositions();
    void EmitMatrix();
    void EmitReciprocalWPlane();
    void EmitDepthPlane();
    void EmitInterpolantPlanes();
    void EmitInterpolantPlane(size_t vertexOffset, int plane, bool isPerspective, bool isWrapped);
    void StorePlane(int plane, AsmFloats& numbers);
    void Pack(AsmFloats& result, AsmFloats& a, AsmFloats& b, AsmFloats& c);
    // a * b - c * d, in the first lane
    void Determinant(AsmFloats& result, AsmFloats& a, AsmFloats& b, AsmFloats& c, AsmFloats& d);

    AsmInt m_record;
    AsmInt m_vertices[3]; // addresses; the first is the reference
    AsmFloats m_w[3];
    AsmFloats m_packedW;
    AsmFloats m_reciprocalW[3];
    AsmFloats m_x[2]; // of the other two, from the reference
    AsmFloats m_y[2];
    AsmFloats m_matrix[3]; // from values at the vertices to gradients and the value at the reference
};
