#pragma once

#include "codecs/VideoFrame.h"
#include "memory/Locks.h"
#include "memory/StreamTime.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// One picture, copied out of its decoder: planes, or 32-bit pixels where the codec makes
// such. Nobody changes it once it is filled.
class VideoFrameBuffer {
public:
    VideoFrameBuffer() = default;
    ~VideoFrameBuffer();
    VideoFrameBuffer(const VideoFrameBuffer&) = delete;
    VideoFrameBuffer& operator=(const VideoFrameBuffer&) = delete;

    // Rows of width x height; the planes of the source begin with what is to be seen. False
    // without memory. A null plane a: opaque.
    bool CopyPlanes(
        const VideoPlanes& planes, int yPitch, int chromaPitch, int alphaPitch, int newWidth, int newHeight);
    uint32_t* MakePixels(int newWidth, int newHeight); // row by row; null without memory

    int width = 0;
    int height = 0;
    bool hasPixels = false; // and no planes
    VideoPlanes planes = {};
    int yPitch = 0; // of a, too
    int chromaPitch = 0;
    size_t ByteSize() const { return m_capacity; }
    const uint32_t* Pixels() const { return static_cast<const uint32_t*>(m_memory); }

private:
    bool Reserve(size_t bytes);

    void* m_memory = nullptr; // from malloc: pictures needn't lie where value words reach
    size_t m_capacity = 0;
};

// Keeps the buffers of pictures that were shown for the next ones.
class VideoFramePool : public std::enable_shared_from_this<VideoFramePool> {
public:
    ~VideoFramePool();

    // Any thread.
    std::shared_ptr<VideoFrameBuffer> Take(); // it comes back by itself
    void FreeUnused();

private:
    static constexpr size_t kMostKept = 4;

    void GiveBack(VideoFrameBuffer* buffer);

    CriticalSectionLock m_lock;
    std::vector<VideoFrameBuffer*> m_free;
};

// A decoded picture on its way to the displays.
struct DecodedFrame {
    StreamTime timestamp; // when it is to be shown
    std::shared_ptr<VideoFrameBuffer> buffer;
    int matrix = 0; // a ColorMatrix
    bool isFullRange = false;
    int stereoLayout = 0; // a StereoSettings::Layout
};
