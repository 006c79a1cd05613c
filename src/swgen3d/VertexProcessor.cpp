/*
 * Keeps the vertex settings in a RenderState and finds or builds the machine code that fits them.
 * A change to a setting that is compiled into the code drops the current routine; stream
 * addresses, constants, scale and offset are read from the state while the routine runs, so
 * changing them keeps it. UpdateVertexRoutine packs the compiled-in settings into a key, looks
 * that up in the cache and generates code on a miss.
 */
#include "swgen3d/VertexProcessor.h"

#include "swgen3d/VertexShaderBuilder.h"

#include <algorithm>

void VertexProcessor::SetStream(VertexUsage usage, int index, const VertexStreamElement& element)
{
    VertexStreamElement& current = m_vertexState.inputs[usage][index];
    // Address and stride are read while the routine runs.
    if (current.type != element.type)
        InvalidateVertexRoutine();
    current = element;
}

void VertexProcessor::ClearStreams()
{
    for (auto& usage : m_vertexState.inputs) {
        for (VertexStreamElement& element : usage) {
            if (!element.IsPresent())
                continue;
            InvalidateVertexRoutine();
            element.Clear();
        }
    }
}

void VertexProcessor::SetVertexShader(const ShaderCode* shader)
{
    if (m_vertexState.vertexShader != shader) {
        m_vertexState.vertexShader = shader;
        InvalidateVertexRoutine();
    }
    if (!shader || !m_vertexState.targets[0])
        return;
    // The literals go into the same array as constants set from outside, so the routine reads
    // whichever was written last.
    for (const ShaderInstruction& instruction : shader->Instructions()) {
        if (instruction.opcode == kOpDef)
            memcpy(m_vertexState.vertexConstants[instruction.destination.number], instruction.literals,
                sizeof instruction.literals);
    }
}

void VertexProcessor::SetVertexShaderConstantsF(int first, const float* values, int count)
{
    // The last row is left out because FetchConstant uses it for indices that are out of range. A
    // range that runs over the end is cut: 4 rows from kCount - 1 on copy just 1.
    constexpr int kCount = std::size(decltype(m_vertexState.vertexConstants) {}) - 1;
    if (first < 0 || first >= kCount || count <= 0)
        return;
    memcpy(m_vertexState.vertexConstants[first], values, sizeof(float[4]) * size_t(std::min(count, kCount - first)));
}

void VertexProcessor::SetScissorTransform(bool isEnabled)
{
    if (m_vertexState.movesPosition != isEnabled)
        InvalidateVertexRoutine();
    m_vertexState.movesPosition = isEnabled;
}

void VertexProcessor::SetScissorScale(float x, float y)
{
    const float scale[] = { x, y, 1, 1 };
    std::copy_n(scale, 4, m_vertexState.positionScale);
}

void VertexProcessor::SetScissorOffset(float x, float y)
{
    const float offset[] = { x, y, 0, 0 };
    std::copy_n(offset, 4, m_vertexState.positionOffset);
}

// All that the vertex builders read.
VertexProcessor::Key VertexProcessor::MakeKey() const
{
    const RenderState& state = m_vertexState;
    Key key;
    key.Add(state.vertexShader ? state.vertexShader->Serial() : 0, 32);
    key.Add(state.targets[0] != nullptr, 1);
    key.Add(state.doublesDepth, 1);
    key.Add(state.movesPosition, 1);
    key.Add(state.IsPointDraw(true), 1);
    for (int index = 0; index < 16; index++) {
        uint32_t types = 0;
        for (const auto& usage : state.inputs)
            types |= usage[index].type;
        // The bit is there for each index, used or not. It tells whether type fields follow, so
        // the keys of different states can't run into each other.
        key.Add(types != 0, 1);
        if (!types)
            continue;
        for (const auto& usage : state.inputs)
            key.Add(usage[index].type, 5);
    }
    for (const VertexStreamElement& output : state.outputs)
        key.Add(output.type, 5);
    key.Finish();
    return key;
}

bool VertexProcessor::UpdateVertexRoutine()
{
    if (m_vertexRoutine)
        return true;
    if (!m_vertexState.vertexShader && !m_vertexState.PreTransformedPosition())
        return false;
    const Key key = MakeKey();
    const Routine* routine = m_vertexRoutines.Find(key);
    if (!routine) {
        Routine made {};
        {
            VertexShaderBuilder builder(m_vertexState);
            builder.Generate();
            made = { builder.Code(), builder.GetKey() };
        }
        // A failure isn't put into the cache, so the next call tries again.
        if (!made.code)
            return false;
        routine = m_vertexRoutines.Insert(key, made);
    }
    m_vertexRoutine = reinterpret_cast<VertexRoutine>(routine->code);
    // Has to be set on a cache hit too, since no builder runs then to work out the outputs.
    m_vertexState.vertexOutputs = routine->detail;
    return true;
}
