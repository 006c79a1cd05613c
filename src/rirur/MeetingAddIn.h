#pragma once

#include "host/AddInHooks.h"

class ScreenShare;

// What the add-in for meetings does with the messages of the player's window.
class MeetingAddIn final : public AddInHooks {
public:
    explicit MeetingAddIn(ScreenShare& share)
        : m_share(share)
    {
    }

    void HandleShareMenuCommand(HWND window, int command, bool wasNotShared) override;
    void HandleCaptionButtonCommand(WPARAM window, ULONG_PTR command) override;

private:
    ScreenShare& m_share;
};
