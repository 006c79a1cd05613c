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
