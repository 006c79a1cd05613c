#include "raster/ShaderProgram.h"

#include <algorithm>

ShaderProgram* ShaderProgram::GetRunner(int index)
{
    if (index <= 0 || index >= kMaxImages)
        return index == 0 ? this : nullptr;
    ShaderProgram* runner = m_runners[index];
    if (runner && runner != this) {
        std::copy(std::begin(m_inputs), std::end(m_inputs), runner->m_inputs);
        std::copy(std::begin(m_images), std::end(m_images), runner->m_images);
    }
    return runner;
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
