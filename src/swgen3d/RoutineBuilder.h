#pragma once

#include "swgen3d/CodeAssembler.h"
#include "swgen3d/ConstantPool.h"
#include "swgen3d/RenderState.h"

// Writes one routine for a state. The routine reads that very record while it runs, so it lives
// no longer.
class RoutineBuilder : public CodeAssembler {
public:
    explicit RoutineBuilder(const RenderState& state)
        : m_state(state)
    {
    }

    void Generate()
    {
        BuildRoutine();
        m_code = TakeCode();
    }
    void* Code() const { return m_code; } // the caller's, for FreeGeneratedCode; null when memory is exhausted

protected:
    virtual void BuildRoutine() = 0;

    const RenderState& m_state;

private:
    void* m_code = nullptr;
};
