#pragma once

#include "swgen3d/RenderState.h"
#include "swgen3d/RoutineCache.h"
#include "swgen3d/VertexRoutineBuilder.h"

// The vertex half of the renderer's state, and the routine for it. Nothing may be set while
// something is drawn.
class VertexProcessor {
public:
    explicit VertexProcessor(RenderState& state)
        : m_vertexState(state)
    {
    }
    VertexProcessor(const VertexProcessor&) = delete;
    VertexProcessor& operator=(const VertexProcessor&) = delete;

    // The address is that of vertex 0 of the draw.
    void SetStream(VertexUsage usage, int index, const VertexStreamElement& element);
    void ClearStreams();

    // Constants that the program defines are set with it. Null: none.
    void SetVertexShader(const ShaderCode* shader);
    void SetVertexShaderConstantsF(int first, const float* values, int count); // four floats each

    // What a scissor rectangle cuts off is moved out of the picture.
    void SetScissorTransform(bool isEnabled);
    void SetScissorScale(float x, float y);
    void SetScissorOffset(float x, float y);

protected:
    // False when there is none.
    bool UpdateVertexRoutine();
    VertexRoutine CurrentVertexRoutine() const { return m_vertexRoutine; }
    void InvalidateVertexRoutine() { m_vertexRoutine = nullptr; }

private:
    using Key = RoutineKey<42>;

    Key MakeKey() const;

    RenderState& m_vertexState;
    RoutineCache<Key> m_vertexRoutines;
    VertexRoutine m_vertexRoutine = nullptr;
};
