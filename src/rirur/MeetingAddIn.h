#pragma once

#include "host/AddInHooks.h"

#include <cstddef>

class ScreenShare;
class ToastStack;

// What the add-in for meetings does with the messages of the player's window.
class MeetingAddIn final : public AddInHooks {
public:
    MeetingAddIn(ScreenShare& share, ToastStack& toasts)
        : m_share(share)
        , m_toasts(toasts)
    {
    }

    void HandleShareMenuCommand(HWND window, int command, bool wasNotShared) override;
    void HandleCaptionButtonCommand(WPARAM window, ULONG_PTR command) override;
    bool MatchPreferencesKeySequence(int key) override;
    void ShowPreferences(HWND owner) override;

private:
    ScreenShare& m_share;
    ToastStack& m_toasts;
    size_t m_matchedKeys = 0; // of the sequence, so far
};
