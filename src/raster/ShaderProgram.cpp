#include "raster/ShaderProgram.h"

#include "memory/FixedSizeHeap.h"

#include <algorithm>

void ShaderProgram::ShareSetup()
{
    for (ShaderProgram* runner : m_runners) {
        if (!runner || runner == this)
            continue;
        std::copy(std::begin(m_inputs), std::end(m_inputs), runner->m_inputs);
        std::copy(std::begin(m_images), std::end(m_images), runner->m_images);
        runner->rowsStarted = rowsStarted;
        runner->cancelled = cancelled;
    }
}

void DestroyShaderRunners(ShaderProgram* first)
{
    if (!first)
        return;
    // The first one holds the table, so it goes last.
    for (int i = ShaderProgram::kMaxRunners - 1; i >= 0; i--) {
        if (ShaderProgram* runner = first->m_runners[i]) {
            void* const block = runner->m_block;
            runner->~ShaderProgram();
            FixedFree(block);
        }
    }
}

// The address of the heap's block stands right before the result.
void* ShaderAlignedAlloc(size_t alignment, size_t size)
{
    const size_t room = alignment + sizeof(void*);
    void* const block = size <= SIZE_MAX - room ? FixedAlloc(size + room, kMayFail) : nullptr;
    if (!block)
        return nullptr;
    const uintptr_t result = (reinterpret_cast<uintptr_t>(block) + room - 1) & ~(alignment - 1);
    reinterpret_cast<void**>(result)[-1] = block;
    return reinterpret_cast<void*>(result);
}

void ShaderAlignedFree(void* block)
{
    if (block)
        FixedFree(static_cast<void**>(block)[-1]);
}
