#pragma once

#include "windef.h"

#include <string>
#include <vector>

// What can be shared: a window, by its handle, or one of these.
enum ShareTarget : int32_t {
    kNoTarget = -1,
    kPrimaryScreen = -2,
    kFirstMonitor = -3,
    kSecondMonitor = -4,
};

inline int32_t TargetOf(HWND window)
{
    return int32_t(reinterpret_cast<intptr_t>(window));
}
inline HWND WindowOf(int32_t target)
{
    return target > 0 ? reinterpret_cast<HWND>(intptr_t(target)) : nullptr;
}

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
    int32_t screen = kNoTarget;            // that is shown, or that the windows lie on
    std::vector<HWND> windows;             // with kShareWindows
    std::vector<std::string> applications; // with kShareApplications: names of files in lower case
    RECT area {};                          // with kShareArea
    bool isGuarded = false;                // with kShareArea, too: only programs that may be shared

    // Whether anything was chosen at all.
    bool IsEmpty() const;
    // Whether all is shown that the screen shows; else windows are, one by one.
    bool IsWholePicture() const;
};

std::vector<RECT> ListMonitors(); // the primary one first
// What of the screen the selection shows; as wide as encoders like it.
RECT CaptureRectOf(const ShareSelection& selection);

RECT Intersect(const RECT& a, const RECT& b); // empty when they don't touch
// What is left of the parts outside of the hole.
std::vector<RECT> Without(const std::vector<RECT>& parts, const RECT& hole);
