#pragma once

#include "capture/camera/ScreenShareHooks.h"
#include "host/runtime/PlatformThread.h"
#include "rirur/ShareTargets.h"

#include <atomic>

class ShareRules;

// What the user answered.
struct ShareChoice {
    bool isShared = false;
    ShareSelection selection;
    bool changeParticipantView = true;
};

// What scripts have left of the desktop, windows and applications. A display that has no pictures of
// windows leaves the desktop.
bool IsModeOffered(const ScreenShareOptions& options, int mode);

// Asks the user what to share, in a dialog on a thread of its own. Main thread.
class SharePicker {
public:
    explicit SharePicker(const ShareRules& rules);
    ~SharePicker();
    SharePicker(const SharePicker&) = delete;
    SharePicker& operator=(const SharePicker&) = delete;

    // mode: kShareDesktop, kShareWindows or kShareApplications, when that is offered. One that is
    // open stays as it is. guest: the site that asks, when it isn't the meeting.
    void Open(HWND owner, const ScreenShareOptions& options, int mode, std::u16string guest);
    void Close();                         // as if it was cancelled
    bool TakeChoice(ShareChoice& choice); // false while it is open, and when there is none

private:
    void Run();

    const ShareRules& m_rules;
    PlatformThread m_thread;
    HWND m_owner = nullptr;
    ScreenShareOptions m_options;
    int m_mode = kShareDesktop;
    std::u16string m_guest;
    std::atomic<HWND> m_dialog = nullptr;
    ShareChoice m_choice; // the thread's until m_isDone
    std::atomic<bool> m_isDone = false;
    bool m_isAsked = false;
};
