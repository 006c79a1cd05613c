#pragma once

#include "display/VideoHooks.h"
#include "memory/FixedSizeHeap.h"
#include "memory/HeldMemory.h"

// Turns the frames of a video that lies in a movie into its node's bitmap. Counted; on the
// main thread.
class VideoDisplay : public VideoHooks, public FixedObject {
public:
    // For the codec of the node's character; null for others. The caller gets a reference.
    static VideoDisplay* Create(SObject* node);

    void AddRef() override { m_references++; }
    void Release() override;
    bool Decode(SObject* node, const uint8_t* data, int length) override;
    bool UpdateBitmap(BitmapImage* image) override;

protected:
    explicit VideoDisplay(Collector* collector)
        : m_heldMemory(collector)
    {
    }

    // Of the node's character: pixels, and the Video object's deblocking from 0 to 7.
    struct Wanted {
        int width;
        int height;
        int deblocking;
    };
    virtual bool DecodeFrame(const Wanted& wanted, const uint8_t* data, size_t length) = 0;
    virtual bool Draw(BitmapImage& image) = 0; // the last frame

private:
    int m_references = 1;
    bool m_hasPicture = false;
    HeldMemory m_heldMemory; // of a display node
};
