#include "text/TextPicture.h"

#include <algorithm>
#include <windows.h>

bool TextPicture::Draw(std::u16string_view text, int pixels, uint32_t argb)
{
    constexpr std::u16string_view kFont = u"Segoe UI Emoji";
    constexpr LONG kWidest = 4096;

    LOGFONTW description = {};
    description.lfHeight = -pixels;
    description.lfCharSet = DEFAULT_CHARSET;
    description.lfQuality = ANTIALIASED_QUALITY;
    std::ranges::copy(kFont, description.lfFaceName);
    const HDC dc = CreateCompatibleDC(nullptr);
    const HFONT font = CreateFontIndirectW(&description);
    const HGDIOBJ oldFont = SelectObject(dc, font);
    SIZE size = {};
    TEXTMETRICW metrics = {};
    GetTextExtentPoint32W(dc, text.data(), int(text.size()), &size);
    GetTextMetricsW(dc, &metrics);

    // Pictures may reach out of their cells.
    const int margin = pixels / 4 + 1;
    pen = { margin, margin + int(metrics.tmAscent) };
    BITMAPINFO ground = {};
    ground.bmiHeader.biSize = sizeof ground.bmiHeader;
    ground.bmiHeader.biWidth = std::min(size.cx, kWidest) + 2 * margin;
    ground.bmiHeader.biHeight = -(metrics.tmHeight + 2 * margin); // the top row first
    ground.bmiHeader.biPlanes = 1;
    ground.bmiHeader.biBitCount = 32;
    void* bits = nullptr;
    const HBITMAP bitmap = CreateDIBSection(dc, &ground, DIB_RGB_COLORS, &bits, nullptr, 0);
    const int width = int(ground.bmiHeader.biWidth), height = int(-ground.bmiHeader.biHeight);
    image.allocationMayFail = true;
    const bool isReady = bitmap && image.Init(kBitmap32, width, height);
    if (isReady) {
        const HGDIOBJ oldBitmap = SelectObject(dc, bitmap);
        auto* const drawn = static_cast<const uint32_t*>(bits);
        std::fill_n(static_cast<uint32_t*>(bits), size_t(width) * size_t(height), 0xffffffff);
        SetBkMode(dc, TRANSPARENT);
        SetTextColor(dc, RGB(0, 0, 0));
        ExtTextOutW(dc, margin, margin, 0, nullptr, text.data(), UINT(text.size()), nullptr);
        for (int y = 0; y < height; y++) {
            auto* const row = reinterpret_cast<uint32_t*>(image.pixels + ptrdiff_t(y) * image.rowBytes);
            for (int x = 0; x < width; x++) {
                const uint32_t alpha
                    = (255 - (drawn[size_t(y) * size_t(width) + size_t(x)] & 0xff)) * (argb >> 24) / 255;
                row[x] = alpha << 24;
                for (const int shift : { 0, 8, 16 })
                    row[x] |= (argb >> shift & 0xff) * alpha / 255 << shift;
            }
        }
        image.hasAlpha = image.noMipLevels = true;
        SelectObject(dc, oldBitmap);
    }
    if (bitmap)
        DeleteObject(bitmap);
    SelectObject(dc, oldFont);
    DeleteObject(font);
    DeleteDC(dc);
    return isReady;
}
