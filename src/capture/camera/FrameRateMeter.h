#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

// How many pictures, and bytes of them, came lately.
class FrameRateMeter {
public:
    // 0 bytes: a picture that was dropped. About a second is kept.
    void Record(uint32_t bytes, double framesPerSecond);
    void Clear();

    double FrameRate() const;
    double ByteRate() const;
    double CurrentFps() const; // the frame rate, cut to one decimal

    // Whether a picture that comes now is to be taken, and if so, records it. A source that
    // was late may catch up.
    bool Limit(double framesPerSecond);

private:
    struct Entry {
        uint32_t intervalMs;
        uint32_t bytes;
    };
    static constexpr size_t kMostEntries = 1000;

    uint64_t IntervalSum() const;
    uint64_t ByteSum() const;
    size_t CountWithBytes() const;

    std::deque<Entry> m_entries; // the newest first
    uint32_t m_lastMs = 0;       // 0: none
};
