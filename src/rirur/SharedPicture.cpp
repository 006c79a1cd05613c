#include "rirur/SharedPicture.h"

#include "host/runtime/Clock.h"

#include "windows.h"

#include <algorithm>
#include <cstring>

static constexpr uint32_t kNotShared = 0x405463;
static constexpr uint32_t kCoverLine = 0x0000ff;
static constexpr uint32_t kCoverGround = 0xffffff;

SharedPicture::SharedPicture()
    : m_dc(CreateCompatibleDC(nullptr))
{
}

SharedPicture::~SharedPicture()
{
    DeleteDC(m_dc);
    Free();
}

void SharedPicture::Free()
{
    for (Bitmap& bitmap : m_bitmaps) {
        DeleteObject(bitmap.handle);
        bitmap = {};
    }
}

bool SharedPicture::Begin(const RECT& area)
{
    const int width = area.right - area.left;
    const int height = area.bottom - area.top;
    if (width <= 0 || height <= 0)
        return false;
    m_area = area;
    m_current = 1 - m_current;
    if (width != m_width || height != m_height || !m_bitmaps[0].pixels) {
        Free();
        m_width = width;
        m_height = height;
        m_taken = 0;
        BITMAPINFO format {};
        format.bmiHeader = { sizeof format.bmiHeader, width, -height, 1, 32, BI_RGB };
        for (Bitmap& bitmap : m_bitmaps) {
            void* pixels = nullptr;
            bitmap.handle = CreateDIBSection(m_dc, &format, DIB_RGB_COLORS, &pixels, nullptr, 0);
            bitmap.pixels = static_cast<uint32_t*>(pixels);
        }
    }
    if (!m_bitmaps[0].pixels || !m_bitmaps[1].pixels)
        return false;
    SelectObject(m_dc, m_bitmaps[m_current].handle);
    return true;
}

bool SharedPicture::HasChanged() const
{
    return m_taken < 2
        || memcmp(m_bitmaps[0].pixels, m_bitmaps[1].pixels, size_t(m_width) * size_t(m_height) * sizeof(uint32_t)) != 0;
}

bool SharedPicture::Take(SharedWindows& windows, bool withCursor)
{
    const ShareSelection selection = windows.Selection();
    if (!Begin(CaptureRectOf(selection)))
        return false;
    const bool isDesktop = selection.mode == kShareDesktop || selection.mode == kShareArea;
    const bool isTaken = isDesktop ? TakeDesktop(windows) : TakeWindows(windows);
    if (isTaken && withCursor)
        DrawCursor();
    return End(isTaken);
}

// A picture that isn't used leaves the one before in its place.
bool SharedPicture::End(bool isTaken)
{
    if (isTaken)
        m_taken++;
    else
        m_current = 1 - m_current;
    return isTaken;
}

bool SharedPicture::TakeStage(HWND window, const RECT& edges)
{
    RECT inside;
    if (!GetClientRect(window, &inside))
        return false;
    RECT area = Intersect(inside, { edges.left, edges.top, inside.right - edges.right, inside.bottom - edges.bottom });
    if (IsRectEmpty(&area))
        area = inside;
    const int over = (area.right - area.left) % 4;
    area.right += over == 3 ? 1 : -over;
    if (!Begin(area))
        return false;
    Fill(0);
    const HDC stage = GetDC(window);
    const bool isTaken = BitBlt(m_dc, 0, 0, m_width, m_height, stage, area.left, area.top, SRCCOPY);
    ReleaseDC(window, stage);
    return End(isTaken);
}

// ---- A desktop

// The meeting itself would show the meeting itself, and so on.
bool SharedPicture::TakeDesktop(SharedWindows& windows)
{
    const HDC screen = GetDC(nullptr);
    const bool isTaken = BitBlt(m_dc, 0, 0, m_width, m_height, screen, m_area.left, m_area.top, SRCCOPY);
    ReleaseDC(nullptr, screen);
    std::vector<RECT> covered;
    const HWND player = windows.PlayerWindow();
    for (const SharedWindows::Entry& entry : windows.Look()) {
        if (entry.window == player)
            covered = { entry.rect };
        else
            covered = Without(covered, entry.rect);
    }
    for (const RECT& rect : covered)
        Hatch(rect);
    m_shared = { m_area };
    return isTaken;
}

// ---- Windows

// One that never shows a picture of its own is left out after a while.
bool SharedPicture::MayWait()
{
    constexpr uint64_t kPatienceMs = 1000;
    const uint64_t now = GetClockMs();
    if (m_waitsSince == 0)
        m_waitsSince = now;
    return now - m_waitsSince < kPatienceMs;
}

bool SharedPicture::TakeWindows(SharedWindows& windows)
{
    Fill(kNotShared);
    m_shared.clear();
    bool isComplete = true;
    for (const SharedWindows::Entry& entry : windows.Look()) {
        const RECT part = Intersect(entry.rect, m_area);
        if (IsRectEmpty(&part) || (entry.IsOurPopup() && !entry.isShared))
            continue;
        if (!entry.isShared) {
            for (const RECT& shared : m_shared)
                Hatch(Intersect(shared, part));
            continue;
        }
        const HDC window = GetWindowDC(entry.window);
        const bool isTaken = BitBlt(m_dc, part.left - m_area.left, part.top - m_area.top, part.right - part.left,
            part.bottom - part.top, window, part.left - entry.rect.left, part.top - entry.rect.top, SRCCOPY);
        ReleaseDC(entry.window, window);
        if (isTaken) {
            m_shared.push_back(part);
            continue;
        }
        if (MayWait())
            return false;
        isComplete = false;
        // The call may have written what it then took back.
        for (int y = part.top; y < part.bottom; y++)
            std::fill_n(
                m_bitmaps[m_current].pixels + size_t(y - m_area.top) * size_t(m_width) + (part.left - m_area.left),
                part.right - part.left, kNotShared);
    }
    if (isComplete)
        m_waitsSince = 0;
    return true;
}

// ---- Painting

void SharedPicture::Fill(uint32_t pixel)
{
    std::fill_n(m_bitmaps[m_current].pixels, size_t(m_width) * size_t(m_height), pixel);
}

void SharedPicture::Hatch(const RECT& rect)
{
    constexpr int kStep = 8;
    const RECT part = Intersect(rect, m_area);
    for (int y = part.top; y < part.bottom; y++) {
        uint32_t* const row = m_bitmaps[m_current].pixels + size_t(y - m_area.top) * size_t(m_width) - m_area.left;
        for (int x = part.left; x < part.right; x++)
            row[x] = (x + y) % kStep == 0 || (x - y) % kStep == 0 ? kCoverLine : kCoverGround;
    }
}

void SharedPicture::DrawCursor()
{
    CURSORINFO cursor {};
    cursor.cbSize = sizeof cursor;
    ICONINFO icon {};
    if (!GetCursorInfo(&cursor) || !(cursor.flags & CURSOR_SHOWING) || !cursor.hCursor
        || std::none_of(
            m_shared.begin(), m_shared.end(), [&](const RECT& rect) { return PtInRect(&rect, cursor.ptScreenPos); })
        || !GetIconInfo(cursor.hCursor, &icon))
        return;
    DrawIcon(m_dc, cursor.ptScreenPos.x - m_area.left - int(icon.xHotspot),
        cursor.ptScreenPos.y - m_area.top - int(icon.yHotspot), cursor.hCursor);
}
