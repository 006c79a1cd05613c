#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstddef>
#include <cstdint>

struct AacEncoder;

// 16-bit samples become AAC, with the configuration that its decoder needs.
class CAACEncoder : public FixedObject {
public:
    static constexpr int kConfigurationLength = 2;

    CAACEncoder(int rate, int channels);
    ~CAACEncoder();
    CAACEncoder(const CAACEncoder&) = delete;
    CAACEncoder& operator=(const CAACEncoder&) = delete;

    bool IsReady() const { return m_encoder; } // else it cannot be done, and nothing comes out
    const uint8_t* Configuration() const { return m_configuration; }

    void PutSamples(const int16_t* samples, size_t count);
    // The oldest frame, valid until the next call; false when none is complete.
    bool NextFrame(const uint8_t*& bytes, size_t& length);

private:
    AacEncoder* const m_encoder;
    uint8_t m_configuration[kConfigurationLength] = {};
};
