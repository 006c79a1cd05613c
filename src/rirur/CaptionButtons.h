#pragma once

#include "rirur/SharedWindows.h"

#include <map>
#include <memory>

class ScreenShare;

// A button in the caption of each shared window: it says that the window is shared, ends the
// share, and has a menu with all else. Main thread.
//
// A window of another program can't be drawn into, so the button is a small window of ours
// that follows it, directly above it. Windows that draw their own captions get none: it
// would cover their controls.
class CaptionButtons {
public:
    explicit CaptionButtons(ScreenShare& share);
    ~CaptionButtons();
    CaptionButtons(const CaptionButtons&) = delete;
    CaptionButtons& operator=(const CaptionButtons&) = delete;

    void Follow(const std::vector<SharedWindows::Entry>& seen);
    void Clear();

private:
    class Button;

    ScreenShare& m_share;
    std::map<HWND, std::unique_ptr<Button>> m_buttons; // by the shared window
};
