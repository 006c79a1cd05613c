#pragma once

#include "swf/Geometry.h"

#include "player/TouchRecords.h"
#include "windows.h"

// The system's gestures: what fingers do together. Not every system makes them, so their
// functions are found by name.
struct GestureFunctions {
    BOOL(WINAPI* getInfo)(HGESTUREINFO gesture, PGESTUREINFO info);
    BOOL(WINAPI* closeInfo)(HGESTUREINFO gesture);
    BOOL(WINAPI* setConfig)(HWND window, DWORD reserved, UINT count, PGESTURECONFIG configs, UINT size);

    static const GestureFunctions* Get(); // null: there are no gestures

    bool Enable(HWND window, bool enable) const;
};

// Makes events of what the system reports, which is how far things are since the
// gesture began. Events say what has changed since the last one.
class GestureReader {
public:
    // False when it makes no event. The place is that of the gesture, in pixels of the
    // client area.
    bool Read(const GESTUREINFO& info, IntPoint place, GestureRecord& out);

private:
    uint64_t m_arguments = 0; // of the last report
    IntPoint m_place;         // of the last report
};
