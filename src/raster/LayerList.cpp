#include "raster/LayerList.h"

#include <algorithm>
#include <cstring>
#include <iterator>

static constexpr const char* kBlendModeNames[] = { "opaque", "normal", "layer", "multiply", "screen", "lighten",
    "darken", "difference", "add", "subtract", "invert", "alpha", "erase", "overlay", "hardlight" };
static_assert(std::size(kBlendModeNames) == kBlendShader, "each blend mode has a name here");

const char* BlendModeName(int mode)
{
    return mode >= 0 && mode < kBlendShader ? kBlendModeNames[mode] : nullptr;
}

int BlendModeFromName(const char* name)
{
    for (int mode = 0; mode < kBlendShader; mode++) {
        if (strcmp(name, kBlendModeNames[mode]) == 0)
            return mode;
    }
    return -1;
}

bool LayerList::Push(uint8_t type, const ColorTransformData* transform, ShaderProgram* shader)
{
    if (IsFull())
        return false;
    BlendLevel& level = m_levels[m_count++];
    level.groupId = 0;
    level.type = type;
    level.shader = shader;
    SetLevelTransform(m_count - 1, transform);
    return true;
}

void LayerList::CopyFrom(const LayerList& other)
{
    m_count = other.m_count;
    std::copy_n(other.m_levels, m_count, m_levels);
}

void LayerList::SetLevelTransform(int level, const ColorTransformData* transform)
{
    m_levels[level].hasTransform = transform != nullptr;
    if (transform)
        m_levels[level].transform = *transform;
}
