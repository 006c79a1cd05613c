#pragma once

#include "rirur/HookLibraries.h"
#include "rirur/SharedWindows.h"

#include <set>

struct ScreenShareOptions;

// Which windows have a button in their caption: those of other programs that are shared, and those
// that the user took out of the share, so that they can be put back. Main thread.
class SharedCaptions {
public:
    explicit SharedCaptions(SharedWindows& windows)
        : m_windows(windows)
    {
    }

    // mainWindow hears what the user chooses.
    void Follow(const std::vector<SharedWindows::Entry>& seen, const ScreenShareOptions& options, HWND mainWindow);
    void SetState(CaptionShareState state) { m_library.SetShareState(state); } // any thread
    void Clear();

private:
    bool MayHook(const SharedWindows::Entry& entry) const;

    SharedWindows& m_windows;
    TolvanHookLoader m_library;
    std::set<HWND> m_hooked;
    std::set<HWND> m_refused; // those without a caption of the usual kind
};
