#pragma once

#include "swf/Geometry.h"

#include <cstdint>

class ShaderProgram;

// How a group of display objects is laid over what lies below it.
enum BlendMode : uint8_t {
    kBlendOpaque = 0, // hides everything below
    kBlendNormal = 1,
    kBlendLayer = 2,
    kBlendMultiply = 3,
    kBlendScreen = 4,
    kBlendLighten = 5,
    kBlendDarken = 6,
    kBlendDifference = 7,
    kBlendAdd = 8,
    kBlendSubtract = 9,
    kBlendInvert = 10,
    kBlendAlpha = 11,
    kBlendErase = 12,
    kBlendOverlay = 13,
    kBlendHardlight = 14,
    kBlendShader = 15,
    kBlendModeCount = 16,
};

// "opaque" to "hardlight"; null for any other number.
const char* BlendModeName(int mode);
// -1 for an unknown name.
int BlendModeFromName(const char* name);

struct BlendLevel {
    uint32_t groupId; // fills with the same id at a level belong to one group there
    uint8_t type;     // a BlendMode; 1 only records nesting
    bool hasTransform;
    ColorTransformData transform; // of the whole group
    ShaderProgram* shader;        // the first runner of the set, for type 15; not owned
};

// The blend groups that a fill belongs to, outermost first. A plain value: the walk
// down the display tree copies it and pushes a level for each object with a blend
// mode of its own.
class LayerList {
public:
    static constexpr int kMaxLevels = 24;

    LayerList() { }
    LayerList(const LayerList& other) { CopyFrom(other); }
    LayerList& operator=(const LayerList& other)
    {
        CopyFrom(other);
        return *this;
    }

    int GetCount() const { return m_count; }
    bool IsFull() const { return m_count == kMaxLevels; }
    BlendLevel& operator[](int level) { return m_levels[level]; }
    const BlendLevel& operator[](int level) const { return m_levels[level]; }
    BlendLevel& Innermost() { return m_levels[m_count - 1]; }

    // False when the list is full. The transform may be null.
    bool Push(uint8_t type, const ColorTransformData* transform = nullptr, ShaderProgram* shader = nullptr);
    void Pop() { m_count--; }
    void CopyFrom(const LayerList& other);
    void SetLevelTransform(int level, const ColorTransformData* transform);
    void FreeAllLevels() { m_count = 0; }

private:
    int m_count = 0;
    union { // levels beyond the count hold nothing
        BlendLevel m_levels[kMaxLevels];
    };
};
