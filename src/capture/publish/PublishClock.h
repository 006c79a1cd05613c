#pragma once

#include "memory/Locks.h"

#include <cstdint>

// Stamps what a stream publishes. It runs by itself, or is held to the times of a source
// that counts its own, such as a microphone its samples. Any thread.
class PublishClock {
public:
    uint32_t Now();
    void Anchor(uint32_t ms); // it shows that now
    void RunFree();           // goes on from what it shows

private:
    uint32_t Read() const;

    CriticalSectionLock m_lock;
    uint32_t m_value = 0; // when it was set
    uint32_t m_setAt = 0; // by the player's clock
    bool m_isSet = false;
};
