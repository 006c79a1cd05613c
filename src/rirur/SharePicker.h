#pragma once

#include "capture/camera/ScreenShareHooks.h"
#include "rirur/DialogThread.h"
#include "rirur/ShareTargets.h"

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

    // mode: kShareDesktop, kShareWindows or kShareApplications, when that is offered. One that is
    // open stays as it is. site: that asks.
    void Open(HWND owner, const ScreenShareOptions& options, int mode, std::u16string site, bool isGuest);
    void Close() { m_thread.Close(); }    // as if it was cancelled
    bool TakeChoice(ShareChoice& choice); // false while it is open, and when there is none

private:
    const ShareRules& m_rules;
    ShareChoice m_choice; // the dialog's while it is open
    bool m_isAsked = false;
    DialogThread m_thread;
};
