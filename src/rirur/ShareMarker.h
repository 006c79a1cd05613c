#pragma once

#include "windef.h"

#include <functional>

// A green frame around what is shared: four thin windows, which cover none of it unless it is the
// whole screen. The user may drag that of an area. On one thread.
class ShareMarker {
public:
    // onMove hears where the area is now; null: the frame stays, and lets the mouse through.
    ShareMarker(const RECT& area, std::function<void(const RECT& area)> onMove);
    ~ShareMarker();
    ShareMarker(const ShareMarker&) = delete;
    ShareMarker& operator=(const ShareMarker&) = delete;

    const RECT& Area() const { return m_area; }
    bool IsMovable() const { return m_onMove != nullptr; }

private:
    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    void Place();
    void DragTo(POINT cursor);

    RECT m_area;
    const std::function<void(const RECT& area)> m_onMove;
    HWND m_edges[4] = {};
    HBRUSH m_brush;
    POINT m_grip {}; // of the cursor, from the area's corner
    bool m_isDragged = false;
};
