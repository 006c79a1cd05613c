#pragma once

#include "winuser.h"

#include <optional>
#include <string>

// Questions whose answer allows, shares, overwrites or prints something.
//
// People type and click while a dialog appears under their hands, and another window may
// lie over what it asks. So such a dialog takes no key and no click in its first second,
// nothing that presses a button until keys have paused for half a second, no click of a row
// that began before it could be read, and no answer while something covers it: then it comes
// to the front instead, and the next time goes to where it can be seen. If that is nowhere,
// its title says so. Escape and "Cancel" are always heard.

class QuestionGuard {
public:
    // waitsForHand: until somebody has clicked in it or pressed Tab, only Escape does something.
    explicit QuestionGuard(bool waitsForHand)
        : m_waitsForHand(waitsForHand)
    {
    }

    // It has the keyboard from now on.
    void NoteActive();
    // Whether a message to the dialog, or to one of its controls, is meant for it.
    bool IsMeant(HWND dialog, const MSG& message);

private:
    bool IsAnswer(HWND dialog, const MSG& message);
    bool HaveKeysPaused();
    bool HaveClicksPaused(DWORD time);
    void ComeForward(HWND dialog);

    bool m_waitsForHand;
    DWORD m_activeAt = 0; // as GetTickCount()
    DWORD m_raisedAt = 0; // 0: never
    DWORD m_missedAt = 0; // when the last click came too early; 0: none did
    int m_raises = 0;
    std::optional<std::u16string> m_title; // while another one says why nobody can answer
    bool m_havePaused = false;
};

// Whether the person had hardly seen the window at a time as GetTickCount() gives it.
bool HasJustAppeared(HWND window, DWORD time);
