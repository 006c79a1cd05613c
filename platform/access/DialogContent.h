#pragma once

#include "AccessKit.h"

// What readers find in a window that has no content of its own to show them: its title, and the
// system's controls in it, or the items of a menu. Used on the window's thread.
class DialogContent final : public AccessibleWindow {
public:
    explicit DialogContent(HWND window)
        : m_window(window)
    {
    }

    void Describe(std::vector<AccessibleFacts>& objects) override;
    bool Press(int64_t id) override;
    bool Select(int64_t id, unsigned how) override; // the focus only: lists are chosen from by keys

    bool SelectText(int64_t id, int start, int end) override;
    bool FindText(int64_t id, int start, int end, RECT& place) override;
    int CharacterAt(int64_t id, POINT point) override;

private:
    HWND FieldOf(int64_t id) const;
    HWND ControlOf(int64_t id) const; // null: it has gone

    const HWND m_window;
};
