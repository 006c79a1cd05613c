#include "host/MouseTrailerWindow.h"

#include "display/DisplaySurface.h"
#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "player/PlayerView.h"
#include "player/input/PlayerInput.h"
#include "raster/BitmapSurface.h"
#include "runtime/PlayerTrace.h"

#include <cstring>
#include <utility>

static constexpr char16_t kClassName[] = u"ParlavoMouseTrailer";

static HINSTANCE Instance()
{
    return GetModuleHandleW(nullptr);
}

void MouseTrailerWindow::Show()
{
    if (m_window || !m_player.input.trailer.node)
        return;
    WNDCLASSEXW description = {};
    description.cbSize = sizeof description;
    description.style = CS_HREDRAW | CS_VREDRAW;
    description.lpfnWndProc = DefWindowProcW;
    description.hInstance = Instance();
    description.lpszClassName = kClassName;
    RegisterClassExW(&description);
    m_window = CreateWindowExW(WS_EX_LAYERED | WS_EX_TOOLWINDOW | WS_EX_TRANSPARENT | WS_EX_TOPMOST, kClassName, u"",
        WS_POPUP | WS_DISABLED, 0, 0, 0, 0, nullptr, nullptr, Instance(), nullptr);
    if (!m_window)
        TraceAssert();
    m_shown = {};
    m_transparency = -1;
    Update(true);
}

void MouseTrailerWindow::Hide()
{
    if (!m_window)
        return;
    DestroyWindow(std::exchange(m_window, nullptr));
    UnregisterClassW(kClassName, Instance());
}

BitmapSurface* MouseTrailerWindow::Picture() const
{
    const SObject* node = m_player.input.trailer.node;
    const DisplaySurface* drawn = node ? node->PeekDisplaySurface() : nullptr;
    BitmapSurface* const pixels = drawn ? drawn->GetPixels() : nullptr;
    return pixels && pixels->IsValid() ? pixels : nullptr;
}

IntPoint MouseTrailerWindow::Place() const
{
    const MouseTrailer& trailer = m_player.input.trailer;
    const double scale = m_player.view.screenScale;
    POINT cursor = {};
    if (!trailer.isFixed)
        GetCursorPos(&cursor);
    return { WrapAdd(int(cursor.x), RoundToInt(trailer.place.x * scale)),
        WrapAdd(int(cursor.y), RoundToInt(trailer.place.y * scale)) };
}

void MouseTrailerWindow::ApplyTransparency()
{
    constexpr COLORREF kBlack = 0;
    m_transparency = m_player.input.trailer.transparency;
    if (m_transparency >= 0 && m_transparency <= 255)
        SetLayeredWindowAttributes(m_window, kBlack, BYTE(255 - m_transparency), LWA_COLORKEY | LWA_ALPHA);
    else
        SetLayeredWindowAttributes(m_window, kBlack, 0, LWA_COLORKEY);
}

// It lies over all windows, and lets clicks through: so not over what others show, and not over what the user is asked.
RECT MouseTrailerWindow::Room() const
{
    const HWND stage = static_cast<HWND>(m_player.GetPlayerWindow());
    RECT room = {};
    POINT corner = {};
    if (GetForegroundWindow() == stage && !(GetWindowLongPtrW(stage, GWL_STYLE) & WS_DISABLED)
        && GetClientRect(stage, &room) && ClientToScreen(stage, &corner))
        OffsetRect(&room, int(corner.x), int(corner.y));
    return room;
}

void MouseTrailerWindow::Update(bool force)
{
    if (!m_window)
        return;
    BitmapSurface* picture = Picture();
    const IntPoint place = Place();
    const RECT room = Room();
    const RECT whole = { place.x, place.y, WrapAdd(place.x, picture ? picture->GetWidth() : 0),
        WrapAdd(place.y, picture ? picture->GetHeight() : 0) };
    RECT shown;
    if (!IntersectRect(&shown, &whole, &room)) {
        ShowWindow(m_window, SW_HIDE);
        return;
    }
    if (m_transparency != m_player.input.trailer.transparency)
        ApplyTransparency();
    if (force || !EqualRect(&shown, &m_shown) || !IsWindowVisible(m_window)) {
        m_shown = shown;
        SetWindowPos(m_window, nullptr, int(shown.left), int(shown.top), int(shown.right - shown.left),
            int(shown.bottom - shown.top), SWP_NOZORDER | SWP_NOACTIVATE | SWP_SHOWWINDOW);
    }
    Draw(*picture, { int(shown.left) - place.x, int(shown.top) - place.y });
}

void MouseTrailerWindow::Draw(BitmapSurface& picture, IntPoint from)
{
    const int width = picture.GetWidth(), height = picture.GetHeight();
    BITMAPINFO info = {};
    info.bmiHeader.biSize = sizeof info.bmiHeader;
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = -height;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = 32;
    void* pixels = nullptr;
    const HBITMAP copy = SurfaceBytesPerPixel(picture) == 4
        ? CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &pixels, nullptr, 0)
        : nullptr;
    if (!copy)
        return;
    // It stays locked: pixels that nothing draws anew for long go else.
    if (picture.GetLockCount() > 1 || picture.Lock()) {
        int rowStep = 0;
        const uint8_t* row = SurfacePixelAddress(picture, { 0, width, 0, height }, rowStep);
        const size_t rowSize = size_t(width) * 4;
        for (int y = 0; y < height; y++, row += rowStep)
            memcpy(static_cast<uint8_t*>(pixels) + size_t(y) * rowSize, row, rowSize);
    }
    const HDC target = GetDC(m_window);
    const HDC source = CreateCompatibleDC(target);
    const HGDIOBJ old = SelectObject(source, copy);
    BitBlt(target, 0, 0, width, height, source, from.x, from.y, SRCCOPY);
    SelectObject(source, old);
    DeleteDC(source);
    ReleaseDC(m_window, target);
    DeleteObject(copy);
}
