#pragma once

#include "HarmlessBases.h"
#include "memory/Collector.h"
#include "raster/FrameSourceHooks.h"

HARMLESS_BASES_BEGIN

class BitmapImage;
class SObject;
class SecurityContext;

// The pictures of one video node. Counted.
class VideoHooks : public FrameSourceHooks {
public:
    // Embedded video: the data of a VideoFrame tag.
    virtual bool IsKeyFrame(const uint8_t* data, int length) { return false; }
    virtual bool Decode(SObject* node, const uint8_t* data, int length) { return false; }
    virtual bool UpdateBitmap(BitmapImage* image) { return false; }
};

// A stream whose pictures nodes show, and whose sound clips play; NetStream is one.
class MediaStreamHooks : public CollectedObject {
public:
    // Whose the pictures are; isLoading: that isn't known yet.
    virtual SecurityContext* GetPictureContext(bool& isLoading)
    {
        isLoading = false;
        return nullptr;
    }
};

HARMLESS_BASES_END
