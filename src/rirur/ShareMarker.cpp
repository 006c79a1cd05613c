#include "rirur/ShareMarker.h"

#include "rirur/OwnWindow.h"
#include "rirur/ShareTargets.h"

#include "windows.h"

#include <algorithm>

static constexpr int kWidth = 5;

ShareMarker::ShareMarker(const RECT& area, std::function<void(const RECT& area)> onMove)
    : m_area(area)
    , m_onMove(std::move(onMove))
    , m_brush(CreateSolidBrush(RGB(0, 255, 0)))
{
    for (HWND& edge : m_edges) {
        edge = MakeOwnWindow({
            .className = u"ShareMarker",
            .procedure = Procedure,
            .owner = this,
            .extendedStyle = WS_EX_TOPMOST | WS_EX_TOOLWINDOW | WS_EX_NOACTIVATE | (m_onMove ? 0 : WS_EX_TRANSPARENT),
            .place = { 0, 0, 1, 1 },
            .cursor = IDC_SIZEALL, // of all markers: those that stay let the mouse through
        });
    }
    Place();
    for (const HWND edge : m_edges)
        ShowWindow(edge, SW_SHOWNA);
}

ShareMarker::~ShareMarker()
{
    for (const HWND edge : m_edges)
        DestroyWindow(edge);
    DeleteObject(m_brush);
}

void ShareMarker::Place()
{
    // Around a whole monitor it lies inside, where it can be seen.
    RECT room = {};
    for (const ShareMonitor& monitor : ListMonitors()) {
        const RECT shown = Intersect(monitor.rect, m_area);
        if (!IsRectEmpty(&shown))
            UnionRect(&room, &room, &monitor.rect);
    }
    InflateRect(&room, -kWidth, -kWidth);
    const RECT in = Intersect(m_area, room);
    const RECT places[] = { { in.left - kWidth, in.top - kWidth, in.right + kWidth, in.top },
        { in.left - kWidth, in.bottom, in.right + kWidth, in.bottom + kWidth },
        { in.left - kWidth, in.top, in.left, in.bottom }, { in.right, in.top, in.right + kWidth, in.bottom } };
    for (int i = 0; i < 4; i++) {
        const RECT& place = places[i];
        SetWindowPos(m_edges[i], HWND_TOPMOST, place.left, place.top, place.right - place.left,
            place.bottom - place.top, SWP_NOACTIVATE);
    }
}

// It stays on the screen as a whole, and some of it on a monitor.
void ShareMarker::DragTo(POINT cursor)
{
    const RECT before = m_area;
    const int width = m_area.right - m_area.left;
    const int height = m_area.bottom - m_area.top;
    const int left = GetSystemMetrics(SM_XVIRTUALSCREEN);
    const int top = GetSystemMetrics(SM_YVIRTUALSCREEN);
    const int right = std::max(left + GetSystemMetrics(SM_CXVIRTUALSCREEN) - width, left);
    const int bottom = std::max(top + GetSystemMetrics(SM_CYVIRTUALSCREEN) - height, top);
    m_area.left = std::clamp(int(cursor.x - m_grip.x), left, right);
    m_area.top = std::clamp(int(cursor.y - m_grip.y), top, bottom);
    m_area.right = m_area.left + width;
    m_area.bottom = m_area.top + height;
    if (!MonitorOf({ m_area }))
        m_area = before;
    Place();
    m_onMove(m_area);
}

LRESULT CALLBACK ShareMarker::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    ShareMarker* const marker = reinterpret_cast<ShareMarker*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    if (!marker)
        return DefWindowProcW(window, message, wParam, lParam);
    POINT cursor = {};
    GetCursorPos(&cursor);
    switch (message) {
    case WM_PAINT: {
        PAINTSTRUCT paint;
        const HDC dc = BeginPaint(window, &paint);
        RECT all;
        GetClientRect(window, &all);
        FillRect(dc, &all, marker->m_brush);
        EndPaint(window, &paint);
        return 0;
    }
    case WM_MOUSEACTIVATE:
        return MA_NOACTIVATE;
    case WM_LBUTTONDOWN:
        if (marker->m_onMove) {
            SetCapture(window);
            marker->m_isDragged = true;
            marker->m_grip = { cursor.x - marker->m_area.left, cursor.y - marker->m_area.top };
        }
        return 0;
    case WM_MOUSEMOVE:
        if (marker->m_isDragged)
            marker->DragTo(cursor);
        return 0;
    case WM_LBUTTONUP:
        ReleaseCapture();
        return 0;
    case WM_CAPTURECHANGED:
        marker->m_isDragged = false;
        return 0;
    case WM_CLOSE:
        return 0;
    default:
        return DefWindowProcW(window, message, wParam, lParam);
    }
}
