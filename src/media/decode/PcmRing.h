#pragma once

#include "memory/Locks.h"
#include "memory/StreamTime.h"

#include <cstdint>
#include <deque>
#include <vector>

// Decoded sound on its way to the mixer: stereo frames at 44100 Hz, and when they are to be
// heard. One thread writes, another reads.
class PcmRing {
public:
    static constexpr int kRoom = 11025; // frames

    int FreeFrames(); // of kRoom; may be below 0
    void Write(StreamTime timestamp, const int16_t* frames, int count);
    void WriteGap(StreamTime timestamp); // silence from there until the time of what follows

    int Read(int16_t* out, int count, StreamTime& timestamp); // of the first one read
    bool IsEmpty();
    void Clear();

private:
    struct Chunk {
        StreamTime timestamp;
        std::vector<int16_t> samples; // empty: a gap
    };

    int ReadGap(int16_t* out, int count);

    CriticalSectionLock m_lock;
    std::deque<Chunk> m_chunks;
    int m_frames = 0;     // that are there
    int64_t m_offset = 0; // frames read of the first chunk
};
