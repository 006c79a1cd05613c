#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstddef>
#include <cstdint>

// Softens both directions of a plane; its sizes are multiples of 8.
void JpegDeblockPlane(uint8_t* plane, uint8_t* scratch, int width, int height, int strength);

// The planes of a decoded JPEG, with 8 samples to spare on the left and above and at
// least 16 on the other sides, for softening the edges of its blocks.
class JpegPlanes {
public:
    JpegPlanes(int components, int width, int height);
    ~JpegPlanes() { FixedFree(m_samples); }
    JpegPlanes(const JpegPlanes&) = delete;
    JpegPlanes& operator=(const JpegPlanes&) = delete;

    bool IsAllocated() const { return m_samples != nullptr; }

    // Interleaved samples of a row.
    void SetRow(int row, const uint8_t* samples);
    void FillBorders();
    void Deblock(int component, int strength);
    void ConvertRow(int row, uint32_t* pixels) const; // of YCbCr or grey planes

private:
    static constexpr int kMargin = 8;

    uint8_t* Row(int component, int row) const // of the image
    {
        return m_samples + size_t(component) * m_planeBytes + size_t(row + kMargin) * size_t(m_pitch);
    }

    const int m_components;
    const int m_width;
    const int m_height;
    const int m_pitch;
    const int m_rows;
    const size_t m_planeBytes;
    uint8_t* m_samples; // the planes and one to work with
};
