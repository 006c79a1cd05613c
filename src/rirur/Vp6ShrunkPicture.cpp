#include "rirur/Vp6ShrunkPicture.h"

#include <algorithm>

Vp6ShrunkPicture::Cover::Cover(int index, int from, int to)
{
    // In parts of which each pixel has as many as the other side has pixels.
    const int64_t start = int64_t(index) * from;
    const int64_t end = start + from;
    first = int(start / to);
    last = int((end - 1) / to);
    innerWeight = float(to) / float(from);
    firstWeight = float(std::min(end, int64_t(first + 1) * to) - start) / float(from);
    lastWeight = float(end - int64_t(last) * to) / float(from);
}

void Vp6ShrunkPicture::Fit(std::vector<uint8_t>& picture, int& width, int& height)
{
    const int largest = std::max(width, height);
    if (largest <= kLargestSide)
        return;
    const auto shrunk
        = [&](int side) { return std::max(int((int64_t(side) * kLargestSide / 16 + largest / 2) / largest), 1) * 16; };
    const int newWidth = shrunk(width);
    const int newHeight = shrunk(height);
    m_shrunk.assign(RowBytes(newWidth) * size_t(newHeight), 0);
    m_columns.clear();
    for (int x = 0; x < newWidth; x++)
        m_columns.emplace_back(x, width, newWidth);
    const size_t samples = size_t(width) * kPixel;
    for (int y = 0; y < newHeight; y++) {
        const Cover rows(y, height, newHeight);
        m_row.assign(samples, 0);
        for (int row = rows.first; row <= rows.last; row++) {
            const uint8_t* const from = &picture[size_t(row) * RowBytes(width)];
            const float weight = rows.WeightOf(row);
            for (size_t i = 0; i < samples; i++)
                m_row[i] += weight * from[i];
        }
        uint8_t* to = &m_shrunk[size_t(y) * RowBytes(newWidth)];
        for (const Cover& columns : m_columns) {
            float sums[kPixel] = { 0.5f, 0.5f, 0.5f };
            for (int column = columns.first; column <= columns.last; column++) {
                for (int i = 0; i < kPixel; i++)
                    sums[i] += columns.WeightOf(column) * m_row[size_t(column * kPixel + i)];
            }
            for (const float sum : sums)
                *to++ = uint8_t(std::min(sum, 255.0f));
        }
    }
    picture.swap(m_shrunk);
    width = newWidth;
    height = newHeight;
}
