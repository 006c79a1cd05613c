#include "rirur/SharedPicture.h"

#include "ScreenChanges.h"
#include "raster/BitmapSurface.h"
#include "runtime/Clock.h"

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
    DeleteObject(m_bitmap);
}

bool SharedPicture::MakeRoom(const RECT& area)
{
    const int width = area.right - area.left;
    const int height = area.bottom - area.top;
    if (width <= 0 || height <= 0)
        return false;
    m_area = area;
    if (m_pixels && width == m_width && height == m_height)
        return true;
    m_width = width;
    m_height = height;
    BITMAPINFO format {};
    format.bmiHeader = { sizeof format.bmiHeader, width, -height, 1, 32, BI_RGB };
    void* pixels = nullptr;
    const HBITMAP bitmap = CreateDIBSection(m_dc, &format, DIB_RGB_COLORS, &pixels, nullptr, 0);
    SelectObject(m_dc, bitmap);
    DeleteObject(std::exchange(m_bitmap, bitmap));
    m_pixels = static_cast<uint32_t*>(pixels);
    return m_pixels;
}

// ---- What there is to be seen

bool SharedPicture::View::IsSame(const View& other) const
{
    return isWhole == other.isWhole && EqualRect(&area, &other.area) && windows == other.windows
        && player == other.player;
}

// Whether what lies there is to be seen.
bool SharedPicture::View::IsShared(POINT point) const
{
    const auto top = std::find_if(windows.rbegin(), windows.rend(), [&](const SharedWindows::Entry& entry) {
        return PtInRect(&entry.frame, point) && (entry.isShared || !entry.IsOurPopup());
    });
    if (isWhole)
        return PtInRect(&area, point) && (top == windows.rend() || top->window != player);
    return top != windows.rend() && top->isShared;
}

SharedPicture::View SharedPicture::LookAt(SharedWindows& windows)
{
    ShareSelection selection;
    std::vector<SharedWindows::Entry> seen = windows.Look(&selection);
    if (selection.IsEmpty())
        return {};
    return { selection.IsWholePicture(), CaptureRectOf(selection), std::move(seen),
        KnowsAllWindows() ? windows.PlayerWindow() : nullptr };
}

bool SharedPicture::Cursor::IsSame(const Cursor& other) const
{
    return shape == other.shape && EqualRect(&place, &other.place);
}

// One that stands still isn't read, but still has to tell when it changes.
void SharedPicture::KeepPictures(const View& view)
{
    std::vector<HWND> shared;
    for (const SharedWindows::Entry& entry : view.windows) {
        if (entry.isShared)
            shared.push_back(entry.window);
    }
    KeepWindowPictures(shared);
}

SharedPicture::Cursor SharedPicture::FindCursor(const View& view) const
{
    CURSORINFO facts {};
    facts.cbSize = sizeof facts;
    ICONINFO icon {};
    if (!GetCursorInfo(&facts) || !(facts.flags & CURSOR_SHOWING) || !view.IsShared(facts.ptScreenPos))
        return {};
    if (!GetIconInfo(facts.hCursor, &icon))
        return {};
    BITMAP size {};
    GetObjectW(icon.hbmColor, sizeof size, &size);
    DeleteObject(icon.hbmColor);
    Cursor cursor { facts.hCursor, { 0, 0, size.bmWidth, size.bmHeight } };
    OffsetRect(&cursor.place, facts.ptScreenPos.x - int(icon.xHotspot), facts.ptScreenPos.y - int(icon.yHotspot));
    return cursor;
}

// ---- The picture

// Places within the area; those that lie close together become one.
static std::vector<RECT> Join(const std::vector<RECT>& places, const RECT& area)
{
    constexpr int64_t kCheapPixels = 64 * 64; // less than another request is worth
    constexpr size_t kMostPlaces = 16;
    const auto size
        = [](const RECT& rect) { return int64_t(rect.right - rect.left) * int64_t(rect.bottom - rect.top); };
    std::vector<RECT> joined;
    for (const RECT& each : places) {
        const RECT place = Intersect(each, area);
        if (IsRectEmpty(&place))
            continue;
        const auto near = std::find_if(joined.begin(), joined.end(), [&](const RECT& other) {
            RECT both;
            UnionRect(&both, &place, &other);
            return joined.size() == kMostPlaces || size(both) <= size(place) + size(other) + kCheapPixels;
        });
        if (near == joined.end())
            joined.push_back(place);
        else
            UnionRect(&*near, &*near, &place);
    }
    return joined;
}

bool SharedPicture::Take(SharedWindows& windows, bool withCursor)
{
    const int edition = windows.Edition();
    // Before anything is looked at: what happens from here on is news for the next picture.
    std::vector<RECT> places;
    const bool areAllKnown = ListScreenChanges(m_moment, places);
    View view = LookAt(windows);
    KeepPictures(view);
    const Cursor cursor = withCursor ? FindCursor(view) : Cursor {};
    const bool isAnew = !std::exchange(m_isWhole, false) || !view.IsSame(m_view);
    m_isGuess = m_moment == 0 && !isAnew;
    if (!areAllKnown || isAnew)
        places = { view.area };
    if (!MakeRoom(view.area))
        return false;
    m_painted = Join(places, m_area);
    // Places beside the cursor may have become one that covers it.
    const auto touchesCursor = [&](const RECT& place) {
        const RECT part = Intersect(place, m_cursor.place);
        return !IsRectEmpty(&part);
    };
    const bool redrawsCursor = !cursor.IsSame(m_cursor) || std::ranges::any_of(m_painted, touchesCursor);
    if (redrawsCursor) {
        m_painted.insert(m_painted.end(), { m_cursor.place, cursor.place });
        m_painted = Join(m_painted, m_area);
    }
    if (!std::all_of(m_painted.begin(), m_painted.end(), [&](const RECT& part) { return Paint(view, part); }))
        return false;
    if (redrawsCursor && cursor.shape)
        DrawIcon(m_dc, cursor.place.left - m_area.left, cursor.place.top - m_area.top, cursor.shape);
    for (RECT& part : m_painted)
        OffsetRect(&part, -m_area.left, -m_area.top);
    m_view = std::move(view);
    m_cursor = cursor;
    const bool isStillShared = edition == windows.Edition();
    m_isWhole = m_waitsSince == 0 && isStillShared;
    return isStillShared;
}

bool SharedPicture::TakeStage(BitmapSurface& stage, const RECT& edges)
{
    const RECT inside = { 0, 0, stage.GetWidth(), stage.GetHeight() };
    RECT area = Intersect(inside, { edges.left, edges.top, inside.right - edges.right, inside.bottom - edges.bottom });
    if (IsRectEmpty(&area))
        area = inside;
    const int over = (area.right - area.left) % 4;
    area.right += over == 3 ? 1 : -over;
    const bool hasPixels = BitsPerPixel(stage.GetFormat()) == 32;
    if (!hasPixels || !MakeRoom(area) || !stage.Lock())
        return false;
    const int count = std::min(m_width, int(inside.right - area.left));
    if (count < m_width)
        Fill(area, 0);
    for (int y = area.top; y < area.bottom; y++) {
        const uint8_t* const row = stage.GetLockedBits() + ptrdiff_t(y) * stage.GetRowBytes();
        memcpy(RowOnScreen(y) + area.left, row + ptrdiff_t(area.left) * 4, size_t(count) * sizeof(uint32_t));
    }
    stage.Unlock();
    m_painted = { { 0, 0, m_width, m_height } };
    return true;
}

bool SharedPicture::Paint(const View& view, const RECT& part)
{
    return view.isWhole ? PaintDesktop(view, part) : PaintWindows(view, part);
}

// ---- A desktop

// The meeting itself would show the meeting itself, and so on.
bool SharedPicture::PaintDesktop(const View& view, const RECT& part)
{
    const HDC screen = GetDC(nullptr);
    const bool isTaken = BitBlt(m_dc, part.left - m_area.left, part.top - m_area.top, part.right - part.left,
        part.bottom - part.top, screen, part.left, part.top, SRCCOPY);
    ReleaseDC(nullptr, screen);
    std::vector<RECT> covered;
    for (const SharedWindows::Entry& entry : view.windows) {
        if (entry.window == view.player)
            covered = { Intersect(entry.frame, part) };
        else
            covered = Without(covered, entry.frame);
    }
    for (const RECT& rect : covered)
        Hatch(rect);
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

bool SharedPicture::PaintWindows(const View& view, const RECT& part)
{
    Fill(part, kNotShared);
    std::vector<RECT> shared;
    bool isComplete = true;
    for (const SharedWindows::Entry& entry : view.windows) {
        if (entry.IsOurPopup() && !entry.isShared)
            continue;
        if (!entry.isShared) {
            for (const RECT& below : shared)
                Hatch(Intersect(below, entry.frame));
            continue;
        }
        const RECT place = Intersect(entry.rect, part);
        if (IsRectEmpty(&place))
            continue;
        const HDC window = GetWindowDC(entry.window);
        const bool isTaken = BitBlt(m_dc, place.left - m_area.left, place.top - m_area.top, place.right - place.left,
            place.bottom - place.top, window, place.left - entry.rect.left, place.top - entry.rect.top, SRCCOPY);
        ReleaseDC(entry.window, window);
        if (isTaken) {
            shared.push_back(place);
            continue;
        }
        if (MayWait())
            return false;
        isComplete = false;
        Fill(place, kNotShared); // the call may have written what it then took back
    }
    if (isComplete)
        m_waitsSince = 0;
    return true;
}

// ---- Painting

void SharedPicture::Fill(const RECT& part, uint32_t pixel)
{
    for (int y = part.top; y < part.bottom; y++)
        std::fill(RowOnScreen(y) + part.left, RowOnScreen(y) + part.right, pixel);
}

void SharedPicture::Hatch(const RECT& part)
{
    constexpr int kStep = 8;
    for (int y = part.top; y < part.bottom; y++) {
        uint32_t* const row = RowOnScreen(y);
        for (int x = part.left; x < part.right; x++)
            row[x] = (x + y) % kStep == 0 || (x - y) % kStep == 0 ? kCoverLine : kCoverGround;
    }
}
