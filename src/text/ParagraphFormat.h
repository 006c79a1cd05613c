#pragma once

#include "memory/PlainArray.h"

#include <cstdint>

enum class TextAlign : int32_t { left = 0, right = 1, center = 2, justify = 3 };

constexpr int kBulletIndent = 720; // twips by which lines with a bullet begin later

// Lengths are twips; indent and leading may be negative.
struct ParagraphFormat : FixedObject {
    static constexpr int kMostTabStops = 100; // each paragraph and each tab goes through them

    bool Equals(const ParagraphFormat& other) const
    {
        return tabStops == other.tabStops && align == other.align && leftMargin == other.leftMargin
            && rightMargin == other.rightMargin && indent == other.indent && leading == other.leading
            && blockIndent == other.blockIndent && bullet == other.bullet;
    }
    uint32_t Hash() const
    {
        uint32_t hash = uint32_t(align) * 2 + bullet;
        for (const int32_t value : { leftMargin, rightMargin, indent, leading, blockIndent, tabStops.Count() })
            hash = (hash ^ uint32_t(value)) * 16777619u;
        for (const int32_t stop : tabStops)
            hash = (hash ^ uint32_t(stop)) * 16777619u;
        return hash ^ hash >> 15;
    }

    PlainArray<int32_t> tabStops; // pixels
    TextAlign align = TextAlign::left;
    int32_t leftMargin = 0;
    int32_t rightMargin = 0;
    int32_t indent = 0; // of the first line
    int32_t leading = 0;
    int32_t blockIndent = 0;
    bool bullet = false;
};
