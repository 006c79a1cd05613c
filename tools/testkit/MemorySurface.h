#pragma once

#include "raster/BitmapSurface.h"

#include <cstring>
#include <vector>

// A surface in plain memory, locked as long as it lives.
class MemorySurface : public BitmapSurface {
public:
    MemorySurface(int width, int height, int format = kSurfaceArgb32, bool bottomUp = false)
        : BitmapSurface(nullptr, nullptr, width, height, format, 0)
        , m_bottomUp(bottomUp)
        , m_bytes(size_t(height) * size_t(RowBytes()) + 16)
    {
        Lock();
    }
    ~MemorySurface() override { Unlock(); }

    bool IsValid() const override { return true; }
    bool IsBottomUp() const override { return m_bottomUp; }

    uint32_t At(int x, int y) const
    {
        uint32_t pixel = 0;
        memcpy(&pixel, Address(x, y), size_t(PixelBytes()));
        return PixelBytes() == 3 ? pixel | 0xff000000 : pixel;
    }
    void Set(int x, int y, uint32_t pixel)
    {
        memcpy(const_cast<uint8_t*>(Address(x, y)), &pixel, size_t(PixelBytes()));
    }
    void Fill(uint32_t pixel)
    {
        for (int y = 0; y < GetHeight(); y++) {
            for (int x = 0; x < GetWidth(); x++)
                Set(x, y, pixel);
        }
    }

protected:
    bool MapBits() override
    {
        m_bits = m_bytes.data();
        m_rowBytes = RowBytes();
        return true;
    }

private:
    int PixelBytes() const { return GetFormat() == kSurfaceBgr24 ? 3 : 4; }
    int RowBytes() const { return (GetWidth() * PixelBytes() + 3) & ~3; }
    const uint8_t* Address(int x, int y) const
    {
        const int row = m_bottomUp ? GetHeight() - 1 - y : y;
        return m_bytes.data() + ptrdiff_t(row) * RowBytes() + ptrdiff_t(x) * PixelBytes();
    }

    bool m_bottomUp;
    std::vector<uint8_t> m_bytes;
};
