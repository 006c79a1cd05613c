#include "platform/desktop/Canvas.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Painting.h"

// Windows with an alpha.

namespace {

uint32_t Scaled(uint32_t pixel, uint32_t alpha)
{
    if (alpha == 255)
        return pixel;
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8)
        result |= ((pixel >> shift & 255) * alpha + 127) / 255 << shift;
    return result;
}

// The whole picture is new: nothing of the old one shows through.
void TakePicture(
    DesktopWindow& window, const Canvas& source, POINT corner, COLORREF key, const BLENDFUNCTION* blend, DWORD flags)
{
    const int width = std::min(window.Width(), window.store->Width());
    const int height = std::min(window.Height(), window.store->Height());
    const bool hasAlpha = flags & ULW_ALPHA && blend && blend->AlphaFormat & AC_SRC_ALPHA;
    const uint32_t alpha = flags & ULW_ALPHA && blend ? blend->SourceConstantAlpha : 255;
    for (int y = 0; y < height; y++) {
        uint32_t* row = window.store->Row(y);
        source.Read(corner.x, corner.y + y, width, row);
        for (int x = 0; x < width; x++) {
            if (flags & ULW_COLORKEY && (row[x] & 0xffffff) == PixelOf(key))
                row[x] = 0;
            else
                row[x] = Scaled(hasAlpha ? row[x] : row[x] | 0xff000000, alpha);
        }
    }
    AddDamage(window, { 0, 0, width, height });
    ShowPixels(window);
}

bool IsLayered(const DesktopWindow* window)
{
    if (window && window->extendedStyle & WS_EX_LAYERED && window->IsTopLevel())
        return true;
    if (window)
        SetLastError(ERROR_INVALID_PARAMETER);
    return false;
}

} // namespace

BOOL WINAPI SetLayeredWindowAttributes(HWND window, COLORREF key, BYTE alpha, DWORD flags)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!IsLayered(found))
        return FALSE;
    found->hasLayerAttributes = true;
    found->layerKey = flags & LWA_COLORKEY ? key & 0xffffff : CLR_INVALID;
    found->layerAlpha = flags & LWA_ALPHA ? alpha : 255;
    AddDamage(*found, { 0, 0, found->Width(), found->Height() });
    ShowChange(*found, kStyleChanged | kPixelsChanged);
    return TRUE;
}

BOOL WINAPI UpdateLayeredWindow(HWND window, HDC, const POINT* position, const SIZE* size, HDC source,
    const POINT* sourcePoint, COLORREF key, const BLENDFUNCTION* blend, DWORD flags)
{
    {
        DesktopAccess desktop;
        const DesktopWindow* found = desktop->Find(window);
        if (!IsLayered(found))
            return FALSE;
        if (found->hasLayerAttributes) { // until the style is set anew
            SetLastError(ERROR_INVALID_PARAMETER);
            return FALSE;
        }
    }
    if (position || size)
        SetWindowPos(window, nullptr, position ? position->x : 0, position ? position->y : 0, size ? size->cx : 0,
            size ? size->cy : 0, SWP_NOZORDER | SWP_NOACTIVATE | (position ? 0 : SWP_NOMOVE) | (size ? 0 : SWP_NOSIZE));
    if (!source)
        return TRUE;
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(source);
    if (!context)
        return FALSE;
    const Canvas picture(*context);
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!found)
        return FALSE;
    FitStore(*found); // the picture may come before the window is shown
    if (found->store)
        TakePicture(*found, picture, sourcePoint ? *sourcePoint : POINT {}, key, blend, flags);
    return TRUE;
}
