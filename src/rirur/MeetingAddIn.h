#pragma once

#include "host/AddInHooks.h"

#include <cstddef>

class ToastStack;

// What the add-in for meetings does with the messages of the player's window.
class MeetingAddIn final : public AddInHooks {
public:
    explicit MeetingAddIn(ToastStack& toasts)
        : m_toasts(toasts)
    {
    }

    bool MatchPreferencesKeySequence(int key) override;
    void ShowPreferences(HWND owner) override;

private:
    ToastStack& m_toasts;
    size_t m_matchedKeys = 0; // of the sequence, so far
};
