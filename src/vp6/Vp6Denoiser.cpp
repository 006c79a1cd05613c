#include "vp6/Vp6Denoiser.h"

#include <algorithm>
#include <cstring>
#include <utility>

bool Vp6Denoiser::Resize(size_t length)
{
    if (length == m_length)
        return true;
    FixedFree(std::exchange(m_history, nullptr));
    m_length = 0;
    m_count = 0;
    m_history = static_cast<uint8_t*>(FixedAlloc(length * kPictures, kMayFail));
    if (m_history)
        m_length = length;
    return m_history != nullptr;
}

void Vp6Denoiser::Denoise(uint8_t* samples, size_t offset, size_t length, int strength)
{
    uint8_t* pictures[kPictures];
    for (int i = 0; i < kPictures; i++)
        pictures[i] = m_history + size_t(i) * m_length + offset;
    if (!m_count) {
        for (uint8_t* picture : pictures)
            memcpy(picture, samples, length);
        return;
    }
    memcpy(pictures[m_count % kPictures], samples, length);
    for (size_t i = 0; i < length; i++) {
        const int sample = samples[i];
        int total = 0;
        int sum = 0;
        for (const uint8_t* picture : pictures) {
            const int difference = sample - picture[i];
            const int weight = std::max(16 - 3 * (difference * difference >> strength), 0);
            total += weight;
            sum += weight * picture[i];
        }
        samples[i] = uint8_t((65536 / total) * (total / 2 + sum) >> 16);
    }
}
