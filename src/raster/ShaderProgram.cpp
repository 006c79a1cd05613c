#include "raster/ShaderProgram.h"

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
    for (int i = ShaderProgram::kMaxRunners - 1; i > 0; i--) {
        if (first->m_runners[i] != first)
            delete first->m_runners[i];
    }
    delete first;
}
