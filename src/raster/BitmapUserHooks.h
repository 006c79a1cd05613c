#pragma once

#include "memory/Collector.h"

class PlayerBitmapData;
struct IntRect;

// What shows the pixels of a PlayerBitmapData; a display node is one.
class BitmapUserHooks : public CollectedObject {
public:
    // The pixels in the rectangle, or with isReplaced the memory that they lie in: what was
    // built to show them names the old one.
    virtual void OnPixelsChanged(PlayerBitmapData& bitmap, const IntRect& rect, bool isReplaced) = 0;
};
