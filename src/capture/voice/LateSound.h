#pragma once

#include <cstdint>

// Tells when live sound has fallen behind: after a sleep, or when the line has stood, all that was said meanwhile
// comes at once. Then nobody wants to hear it any more.
class LateSound {
public:
    // Of so much that waits, all is to be dropped.
    bool IsTooMuch(uint32_t nowMs, uint32_t waitingMs)
    {
        constexpr uint32_t kMostMs = 1000;
        constexpr uint32_t kRestMs = 300; // for a while afterwards: more of it may still come
        constexpr uint32_t kWhileMs = 1000;
        const bool isRest = m_hasDropped && nowMs - m_droppedMs < kWhileMs;
        if (waitingMs <= (isRest ? kRestMs : kMostMs))
            return false;
        m_hasDropped = true;
        m_droppedMs = nowMs;
        return true;
    }

private:
    bool m_hasDropped = false;
    uint32_t m_droppedMs = 0;
};
