#include "rirur/ScreenTiles.h"

#include "host/runtime/CpuInfo.h"
#include "rirur/SharedPicture.h"

#include <algorithm>
#include <cstring>
#include <smmintrin.h>

ScreenTiles::~ScreenTiles()
{
    BlockGrid::Release(m_grid);
}

void PackPixelsPlain(const uint32_t* pixels, int count, uint8_t* packed)
{
    for (int i = 0; i < count; i += 4, pixels += 4, packed += 12) {
        const uint32_t words[] = { (pixels[0] & 0xffffff) | pixels[1] << 24,
            (pixels[1] >> 8 & 0xffff) | pixels[2] << 16, (pixels[2] >> 16 & 0xff) | pixels[3] << 8 };
        memcpy(packed, words, sizeof words);
    }
}

// Each step writes 4 bytes too many, which the next one replaces.
[[gnu::target("sse4.1")]] static void PackPixelsSse41(const uint32_t* pixels, int count, uint8_t* packed)
{
    const __m128i order = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
    for (; count > 4; count -= 4, pixels += 4, packed += 12) {
        const __m128i four = _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(packed), _mm_shuffle_epi8(four, order));
    }
    PackPixelsPlain(pixels, count, packed);
}

void PackPixels(const uint32_t* pixels, int count, uint8_t* packed)
{
    static const auto s_pack = CpuFeatureFlags().sse41 ? PackPixelsSse41 : PackPixelsPlain;
    s_pack(pixels, count, packed);
}

// Encoders may still read the old grid, which goes with the last of them.
bool ScreenTiles::FitGrid(const FrameBuffer& frame, bool tallTiles)
{
    constexpr int kSmall = 64, kLarge = 128, kLargeFrom = 512;
    if (m_grid && frame.width == m_width && frame.height == m_height)
        return true;
    BlockGrid::Release(m_grid);
    m_width = frame.width;
    m_height = frame.height;
    const int width = m_width < kLargeFrom ? kSmall : kLarge;
    const int height = tallTiles && m_height >= kLargeFrom ? kLarge : kSmall;
    const int columns = (m_width + width - 1) / width;
    const int rows = (m_height + height - 1) / height;
    m_grid = new BlockGrid;
    if (!m_grid->Resize(columns, rows, width, height)) {
        BlockGrid::Release(m_grid);
        m_grid = nullptr;
        return false;
    }
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < columns; column++) {
            BlockGridTile* const tile = new BlockGridTile;
            tile->Init(row * height * frame.rowBytes + column * width * 3, std::min(width, m_width - column * width),
                std::min(height, m_height - row * height), frame.rowBytes);
            m_grid->SetTile(row, column, tile);
        }
    }
    return true;
}

bool ScreenTiles::HasChanged(const BlockGridTile& tile, const uint8_t* frame, int rowStep) const
{
    if (!tile.pixels)
        return false;
    if (tile.changeCount == 0)
        return true;
    const size_t rowBytes = size_t(tile.width) * 3;
    const auto differs = [&](int row) {
        return memcmp(tile.pixels + size_t(row) * rowBytes,
                   frame + tile.sourceOffset + ptrdiff_t(row) * tile.sourceStride, rowBytes)
            != 0;
    };
    for (int row = m_phase % rowStep; row < tile.rows; row += rowStep) {
        if (differs(row))
            return true;
    }
    return differs(0) || differs(tile.rows - 1);
}

bool ScreenTiles::Write(const SharedPicture& picture, FrameBuffer& frame, int rowStep, bool tallTiles)
{
    if (!frame.SetSize(picture.Width(), picture.Height(), 3))
        return false;
    for (int y = 0; y < frame.height; y++)
        PackPixels(picture.Row(y), frame.width, frame.data + ptrdiff_t(frame.height - 1 - y) * frame.rowBytes);
    if (!FitGrid(frame, tallTiles))
        return false;
    m_phase++;
    for (int row = 0; row < m_grid->rows; row++) {
        for (int column = 0; column < m_grid->columns; column++) {
            BlockGridTile& tile = *m_grid->GetTile(row, column);
            tile.changed = HasChanged(tile, frame.data, rowStep);
            if (tile.changed) {
                tile.CopyFrom(frame.data);
                tile.changeCount++;
            }
        }
    }
    frame.AttachGrid(m_grid);
    return true;
}
