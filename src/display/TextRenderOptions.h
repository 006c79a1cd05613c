#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

class SObject;

// How the text of one node is smoothed. Made again when its character changes.
struct TextRenderOptions : FixedObject {
    enum AntiAlias : uint8_t { kNormal = 0, kAdvanced = 1, kDefault = 3 };
    enum GridFit : uint8_t { kFitNone = 0, kFitPixel = 1, kFitSubpixel = 2, kFitDefault = 7 };

    uint8_t antiAliasType = kNormal;
    uint8_t gridFitType = kFitDefault;
    float thickness = 0;
    float sharpness = 0;
    SObject* node = nullptr;
    uint16_t characterId = 0; // that it was made for
    uint8_t absolute = 0;
};
