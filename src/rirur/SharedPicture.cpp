#include "rirur/SharedPicture.h"

#include "ScreenChanges.h"
#include "host/runtime/Clock.h"
#include "raster/BitmapSurface.h"

#include "windows.h"

#include <algorithm>
#include <cstring>
#include <utility>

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
    if (m_isStill)
        return false;
    return m_taken < 2
        || memcmp(m_bitmaps[0].pixels, m_bitmaps[1].pixels, size_t(m_width) * size_t(m_height) * sizeof(uint32_t)) != 0;
}

bool SharedPicture::View::IsSame(const View& other) const
{
    return screenChanges == other.screenChanges && mode == other.mode && EqualRect(&area, &other.area)
        && windows == other.windows && player == other.player && cursor.x == other.cursor.x
        && cursor.y == other.cursor.y && cursorShape == other.cursorShape;
}

// The changes are counted first: what happens from here on is news for the next picture.
SharedPicture::View SharedPicture::LookAt(SharedWindows& windows, bool withCursor) const
{
    const ShareSelection selection = windows.Selection();
    View view;
    view.screenChanges = CountScreenChanges();
    view.mode = selection.mode;
    view.area = CaptureRectOf(selection);
    view.windows = windows.Look();
    view.player = windows.PlayerWindow();
    CURSORINFO cursor {};
    cursor.cbSize = sizeof cursor;
    if (withCursor && GetCursorInfo(&cursor) && cursor.flags & CURSOR_SHOWING) {
        view.cursor = cursor.ptScreenPos;
        view.cursorShape = cursor.hCursor;
    }
    return view;
}

bool SharedPicture::Take(SharedWindows& windows, bool withCursor)
{
    View view = LookAt(windows, withCursor);
    m_isStill = m_taken > 0 && view.screenChanges != 0 && view.IsSame(m_view);
    if (m_isStill)
        return true;
    m_view = {};
    if (!Begin(view.area))
        return false;
    const bool isDesktop = view.mode == kShareDesktop || view.mode == kShareArea;
    const bool isTaken = isDesktop ? TakeDesktop(view) : TakeWindows(view);
    if (isTaken && view.cursorShape)
        DrawCursor(view);
    if (isTaken && m_waitsSince == 0)
        m_view = std::move(view);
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

bool SharedPicture::TakeStage(BitmapSurface& stage, const RECT& edges)
{
    m_isStill = false;
    const RECT inside = { 0, 0, stage.GetWidth(), stage.GetHeight() };
    RECT area = Intersect(inside, { edges.left, edges.top, inside.right - edges.right, inside.bottom - edges.bottom });
    if (IsRectEmpty(&area))
        area = inside;
    const int over = (area.right - area.left) % 4;
    area.right += over == 3 ? 1 : -over;
    const bool hasPixels = BitsPerPixel(stage.GetFormat()) == 32;
    if (!hasPixels || !Begin(area))
        return false;
    if (!stage.Lock())
        return End(false);
    Fill(0);
    const int count = std::min(m_width, int(inside.right - area.left));
    for (int y = 0; y < m_height; y++) {
        const uint8_t* const row = stage.GetLockedBits() + ptrdiff_t(area.top + y) * stage.GetRowBytes();
        memcpy(m_bitmaps[m_current].pixels + size_t(y) * size_t(m_width), row + ptrdiff_t(area.left) * 4,
            size_t(count) * sizeof(uint32_t));
    }
    stage.Unlock();
    return End(true);
}

// ---- A desktop

// The meeting itself would show the meeting itself, and so on.
bool SharedPicture::TakeDesktop(const View& view)
{
    const HDC screen = GetDC(nullptr);
    const bool isTaken = BitBlt(m_dc, 0, 0, m_width, m_height, screen, m_area.left, m_area.top, SRCCOPY);
    ReleaseDC(nullptr, screen);
    std::vector<RECT> covered;
    for (const SharedWindows::Entry& entry : view.windows) {
        if (entry.window == view.player)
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

bool SharedPicture::TakeWindows(const View& view)
{
    Fill(kNotShared);
    m_shared.clear();
    bool isComplete = true;
    for (const SharedWindows::Entry& entry : view.windows) {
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

void SharedPicture::DrawCursor(const View& view)
{
    ICONINFO icon {};
    const auto isInside = [&](const RECT& rect) { return PtInRect(&rect, view.cursor); };
    if (std::none_of(m_shared.begin(), m_shared.end(), isInside) || !GetIconInfo(view.cursorShape, &icon))
        return;
    DrawIcon(m_dc, view.cursor.x - m_area.left - int(icon.xHotspot), view.cursor.y - m_area.top - int(icon.yHotspot),
        view.cursorShape);
}
