#pragma once

#include "memory/FixedSizeHeap.h"

// Calms pictures down: each sample becomes a mean of its last seven values, in which those
// that differ much don't count.
class Vp6Denoiser {
public:
    Vp6Denoiser() = default;
    ~Vp6Denoiser() { FixedFree(m_history); }
    Vp6Denoiser(const Vp6Denoiser&) = delete;
    Vp6Denoiser& operator=(const Vp6Denoiser&) = delete;

    bool Resize(size_t length); // false without memory
    void Restart() { m_count = 0; }
    // Part of a picture, in place. The parts come in the same order each time.
    void Denoise(uint8_t* samples, size_t offset, size_t length, int strength);
    void EndPicture() { m_count++; }

private:
    static constexpr int kPictures = 7;

    uint8_t* m_history = nullptr; // picture by picture
    size_t m_length = 0;
    uint64_t m_count = 0;
};
