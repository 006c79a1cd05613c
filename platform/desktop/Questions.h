#pragma once

#include "winuser.h"

#include <optional>
#include <string>

// Questions whose answer allows, shares, overwrites or prints something.
//
// People type and click while a dialog appears under their hands, and another window may
// lie over what it asks. So such a dialog takes no key and no click in its first second,
// no key but letters for its fields until keys have paused for half a second, no click of a row
// that began before it could be read, and no answer until all of it has been in sight for a
// second: a covered one comes to the front instead, and the next time goes to where it can be
// seen. If that is nowhere, its title says so. Escape and "Cancel" are always heard.
//
// People who write may think for seconds before they end a line. So a question that appears
// meanwhile, or hears letters that mean nothing there, takes no key until the user turns to it.

class QuestionGuard {
public:
    // waitsForHand: until the user has clicked in it or pressed Tab, only Escape does something.
    // arrowsWake: the arrow keys, Page Up and Page Down do, too.
    explicit QuestionGuard(bool waitsForHand, bool arrowsWake = false)
        : m_waitsForHand(waitsForHand)
        , m_arrowsWake(arrowsWake)
    {
    }

    // It has the keyboard from now on.
    void NoteActive();
    // Whether a message to the dialog, or to one of its controls, is meant for it.
    bool IsMeant(HWND dialog, const MSG& message);
    // Every now and then: a click brings most windows to the front before anybody hears of it.
    void Look(HWND dialog);

private:
    bool Wakes(const MSG& message) const;
    bool IsAnswer(HWND dialog, const MSG& message);
    bool IsInText(HWND dialog, const MSG& message);
    bool HaveKeysPaused();
    bool WasTurnedTo() const;
    bool HaveClicksPaused(DWORD time);
    void ComeForward(HWND dialog);

    bool m_waitsForHand;
    const bool m_arrowsWake;
    DWORD m_activeAt = 0;  // as GetTickCount()
    DWORD m_pressedAt = 0; // when the mouse was last pressed in it; 0: never
    DWORD m_coveredAt = 0; // when something was last seen over it; 0: nothing was
    DWORD m_raisedAt = 0;  // 0: never
    DWORD m_missedAt = 0;  // when the last click came too early; 0: none did
    DWORD m_wroteAt = 0;   // when a letter came that means nothing there; 0: none did
    int m_raises = 0;
    std::optional<std::u16string> m_title; // while another one says why nobody can answer
    bool m_havePaused = false;
};

// Whether the user is writing just now: a dialog that appears meanwhile waits until the user turns to it. What was
// written into a dialog that has closed doesn't count. A single letter may have been the command that opens this
// dialog, so only questions about rights take it for writing.
enum class Writing { Anything, SeveralLetters };
bool IsUserTyping(Writing least = Writing::Anything);

// Whether the person had hardly seen the window at a time as GetTickCount() gives it.
bool HasJustAppeared(HWND window, DWORD time);
