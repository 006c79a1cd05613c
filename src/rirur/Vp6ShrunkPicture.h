#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// Makes large pictures fit a VP6 stream, which counts macroblocks in a byte. They have 24 bits a
// pixel, and rows of whole words.
class Vp6ShrunkPicture {
public:
    static constexpr int kLargestSide = 255 * 16;

    static size_t RowBytes(int width) { return (size_t(width) * kPixel + 3) & ~size_t(3); }

    // Leaves a picture that fits as it is. Others get as large as they can be, in whole macroblocks;
    // each pixel is the mean of what it covers.
    void Fit(std::vector<uint8_t>& picture, int& width, int& height);

private:
    static constexpr int kPixel = 3;

    // The part of a row or column that one pixel covers: its first pixel and the weights of the
    // first, the inner and the last one. All weights together are 1.
    struct Cover {
        int first;
        int last;
        float firstWeight;
        float innerWeight;
        float lastWeight;

        Cover(int index, int from, int to);
        float WeightOf(int at) const { return at == first ? firstWeight : at == last ? lastWeight : innerWeight; }
    };

    std::vector<uint8_t> m_shrunk;
    std::vector<float> m_row; // the mean of the rows that one covers
    std::vector<Cover> m_columns;
};
