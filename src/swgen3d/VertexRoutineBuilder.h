#pragma once

#include "swgen3d/ShaderRoutineBuilder.h"

// Makes one vertex ready for the triangles that use it: (state, output, index, the thread's cache).
using VertexRoutine = void (*)(const RenderState* state, ProcessedVertex* output, uint32_t index, VertexCache* cache);

// What vertex routines have in common: inputs from the streams, and the ways out. A value holds
// x, y, z and w of one vertex.
class VertexRoutineBuilder : public ShaderRoutineBuilder {
public:
    explicit VertexRoutineBuilder(const RenderState& state);

    uint32_t GetKey() const { return m_outputs; } // of VertexOutput

    static uint32_t MakeOutputKey(const RenderState& state);

protected:
    static constexpr int kInputs = 16;

    // An input that no stream feeds reads (0, 0, 0, 1).
    void FetchInput(AsmFloats& destination, const VertexStreamElement& element);

    void AdjustPosition();
    void EmitClipCode();
    void StoreCacheEntry(AsmInt& slot, AsmInt& entry);
    void EmitOutput(AsmInt& entry);

    const uint32_t m_outputs;
    AsmInt m_output;
    AsmInt m_index;
    AsmInt m_cache;
    AsmFloats m_position;
    AsmFloats m_texCoords[8];
    AsmFloats m_colours[2];
    AsmFloats m_fog;
    AsmFloats m_pointSize;
    AsmInt m_clipFlags;

private:
    static const ShaderFunctions& VertexFunctions();

    void CopyToOutput(AsmInt& entry);
    void StreamOutput();
    void StoreToStream(const VertexStreamElement& element, AsmFloats& value);
    void FetchHalfFloats(AsmFloats& destination, AsmInt& address, int count);
    // Calls action(its variable, its offset in ProcessedVertex) for all outputs but the position.
    template <class Action> void ForEachOutput(Action action);
};
