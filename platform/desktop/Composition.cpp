#include "platform/desktop/Composition.h"

#include "platform/desktop/DeviceContext.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Painting.h"

#include <algorithm>

namespace {

uint32_t Over(uint32_t under, uint32_t over)
{
    const uint32_t rest = 255 - (over >> 24);
    uint32_t result = 0xff000000;
    for (int shift = 0; shift < 24; shift += 8) {
        const uint32_t sum = (over >> shift & 255) + ((under >> shift & 255) * rest + 127) / 255;
        result |= std::min(sum, 255u) << shift;
    }
    return result;
}

} // namespace

// Colours are premultiplied, as UpdateLayeredWindow() gets them.
uint32_t ShownPixel(uint32_t pixel, bool hasOwnAlpha, COLORREF layerKey, BYTE layerAlpha)
{
    if (hasOwnAlpha)
        return pixel;
    const uint32_t colour = pixel & 0xffffff;
    if (layerKey != CLR_INVALID && colour == PixelOf(layerKey))
        return 0;
    const uint32_t alpha = layerAlpha;
    uint32_t result = alpha << 24;
    for (int shift = 0; shift < 24; shift += 8)
        result |= ((colour >> shift & 255) * alpha + 127) / 255 << shift;
    return result;
}

void Compose(const DesktopWindow& window, const RECT& rect, uint32_t* pixels, size_t pitch)
{
    if (!(window.style & WS_VISIBLE) || window.style & WS_MINIMIZE || !window.store)
        return;
    const RECT shown = Intersection(window.rect,
        { window.rect.left, window.rect.top, window.rect.left + window.store->Width(),
            window.rect.top + window.store->Height() });
    const RECT part = Intersection(shown, rect);
    const bool isLayered = window.extendedStyle & WS_EX_LAYERED;
    for (int y = part.top; y < part.bottom; y++) {
        const uint32_t* from = window.store->Row(y - window.rect.top) + (part.left - window.rect.left);
        uint32_t* to = pixels + size_t(y - rect.top) * pitch + (part.left - rect.left);
        for (int x = part.left; x < part.right; x++, from++, to++)
            *to = isLayered
                ? Over(*to, ShownPixel(*from, !window.hasLayerAttributes, window.layerKey, window.layerAlpha))
                : *from | 0xff000000;
    }
}

bool ReadScreen(const RECT& rect, uint32_t* pixels, size_t pitch)
{
    if (HasDisplay())
        return ReadDisplay(rect, pixels, pitch);
    for (int y = 0; y < rect.bottom - rect.top; y++)
        std::fill_n(
            pixels + size_t(y) * pitch, rect.right - rect.left, 0xff000000 | PixelOf(SystemColour(COLOR_BACKGROUND)));
    DesktopAccess desktop;
    for (const DesktopWindow* each = desktop->lastTop; each; each = each->above)
        Compose(*each, rect, pixels, pitch);
    return true;
}
