#pragma once

#include "windef.h"

#include <cstdint>
#include <string>
#include <vector>

enum ShareMode : int {
    kShareNothing = -1,
    kShareDesktop = 0,
    kShareWindows = 1,
    kShareApplications = 2,
    kShareSecureDesktop = 3, // only programs that may be shared
    kShareArea = 4,
};

// What the user chose.
struct ShareSelection {
    int mode = kShareNothing;
    HMONITOR monitor = nullptr;            // that is shown, or that the windows or the area lie on
    std::vector<HWND> windows;             // with kShareWindows
    std::vector<std::string> applications; // with kShareApplications: names of files in lower case
    std::vector<HWND> excluded;            // that the user has taken out of it since
    RECT area {};                          // with kShareArea, from that monitor's corner
    SIZE monitorSize {};                   // with kShareArea: of that monitor, when the area was drawn
    bool isGuarded = false;                // with kShareArea, too: only programs that may be shared

    void SetArea(const RECT& onScreen);
    // Whether anything was chosen at all.
    bool IsEmpty() const;
    // Whether all is shown that the screen shows; else windows are, one by one.
    bool IsWholePicture() const;
};

// A monitor keeps its handle while it is there, whatever its place and whatever comes and goes beside it.
struct ShareMonitor {
    HMONITOR handle;
    RECT rect;
    std::string name; // for the user
};

std::vector<ShareMonitor> ListMonitors(); // the primary one first
// The one that shows most of these parts of the screen; null when none shows any.
HMONITOR MonitorOf(const std::vector<RECT>& parts);
// What of the screen the selection shows; as wide as encoders like it. Empty when its monitor has gone.
RECT CaptureRectOf(const ShareSelection& selection);

RECT Intersect(const RECT& a, const RECT& b); // empty when they don't touch
int64_t SizeOf(const RECT& rect);             // in pixels
// What is left of the parts outside of the hole.
std::vector<RECT> Without(const std::vector<RECT>& parts, const RECT& hole);
