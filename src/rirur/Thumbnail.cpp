#include "rirur/Thumbnail.h"

#include "windows.h"

#include <algorithm>

// A bitmap of 32 bits a pixel that can be drawn from and to.
class ThumbnailBitmap {
public:
    ThumbnailBitmap(int width, int height)
        : dc(CreateCompatibleDC(nullptr))
    {
        BITMAPINFO format {};
        format.bmiHeader = { sizeof format.bmiHeader, width, -height, 1, 32, BI_RGB };
        void* memory = nullptr;
        m_bitmap = CreateDIBSection(dc, &format, DIB_RGB_COLORS, &memory, nullptr, 0);
        pixels = static_cast<uint32_t*>(memory);
        SelectObject(dc, m_bitmap);
    }
    ~ThumbnailBitmap()
    {
        DeleteDC(dc);
        DeleteObject(m_bitmap);
    }
    ThumbnailBitmap(const ThumbnailBitmap&) = delete;
    ThumbnailBitmap& operator=(const ThumbnailBitmap&) = delete;

    const HDC dc;
    uint32_t* pixels;

private:
    HBITMAP m_bitmap;
};

// The mean of what falls into each pixel; every second pixel is enough for that.
static uint32_t MeanOf(const uint32_t* pixels, int pitch, const RECT& part)
{
    uint32_t red = 0, green = 0, blue = 0, count = 0;
    for (int y = part.top; y < part.bottom; y += 2) {
        for (int x = part.left; x < part.right; x += 2, count++) {
            const uint32_t pixel = pixels[ptrdiff_t(y) * pitch + x];
            red += pixel >> 16 & 255;
            green += pixel >> 8 & 255;
            blue += pixel & 255;
        }
    }
    return count ? red / count << 16 | green / count << 8 | blue / count : 0;
}

bool Thumbnail::Refresh(SIZE room)
{
    RECT part = m_part;
    if (m_window && (IsIconic(m_window) || !GetWindowRect(m_window, &part)))
        return false;
    const int width = part.right - part.left;
    const int height = part.bottom - part.top;
    if (width <= 0 || height <= 0 || width > 8192 || height > 8192)
        return false;
    const ThumbnailBitmap whole(width, height);
    const HDC from = m_window ? GetWindowDC(m_window) : GetDC(nullptr);
    const bool isTaken = whole.pixels
        && BitBlt(whole.dc, 0, 0, width, height, from, m_window ? 0 : part.left, m_window ? 0 : part.top, SRCCOPY);
    ReleaseDC(m_window, from);
    if (!isTaken)
        return false;
    const double scale = std::min({ double(room.cx) / width, double(room.cy) / height, 1.0 });
    m_width = std::max(int(width * scale), 1);
    m_height = std::max(int(height * scale), 1);
    m_pixels.resize(size_t(m_width) * size_t(m_height));
    for (int y = 0; y < m_height; y++) {
        for (int x = 0; x < m_width; x++)
            m_pixels[size_t(y) * size_t(m_width) + size_t(x)] = MeanOf(whole.pixels, width,
                { x * width / m_width, y * height / m_height, (x + 1) * width / m_width, (y + 1) * height / m_height });
    }
    return true;
}

void Thumbnail::Paint(HDC dc, const RECT& place, bool isPale) const
{
    if (m_pixels.empty())
        return;
    const ThumbnailBitmap small(m_width, m_height);
    if (!small.pixels)
        return;
    std::transform(m_pixels.begin(), m_pixels.end(), small.pixels,
        [=](uint32_t pixel) { return isPale ? (pixel >> 1 & 0x7f7f7f) + 0x606060 : pixel; });
    BitBlt(dc, (place.left + place.right - m_width) / 2, (place.top + place.bottom - m_height) / 2, m_width, m_height,
        small.dc, 0, 0, SRCCOPY);
}
