#pragma once

#include "capture/camera/ScreenShareHooks.h"

#include "memory/Locks.h"
#include "windef.h"

#include <bitset>
#include <cstdint>

class SharedWindows;

// The mouse and keys of a participant who may work on the user's screen: they reach what is shared,
// and nothing else. Main thread, but for Halt.
class RemoteControl {
public:
    explicit RemoteControl(SharedWindows& windows)
        : m_windows(windows)
    {
    }

    // Only while pictures are sent. Whatever is held down then is let go.
    void SetAllowed(bool isAllowed);

    // Takes the mouse and the keyboard back for the user, at once. Continue lets the participant go on.
    void Halt();
    void Continue();

    void InjectMouseEvent(double x, double y, ScreenShareHooks::MouseEvent event);
    void InjectKeyEvent(int key, bool isUp);
    void Watch(); // the user's own mouse: often
    bool HasUserJustMoved();
    void InjectImeText(const char* text);

private:
    bool FindPoint(double x, double y, POINT& point) const;
    bool MoveMouse(POINT to);
    void NoteUser();
    bool IsForDesktop(int key) const;
    void ReleaseAll();
    void ReleaseKeys();
    void ReleaseButtons();

    SharedWindows& m_windows;
    CriticalSectionLock m_lock;
    // Under the lock
    bool m_isAllowed = false;
    bool m_isHalted = false;
    std::bitset<256> m_keysDown;  // modifiers
    std::bitset<3> m_buttonsDown; // left, right, middle
    POINT m_lastPoint {};         // where the mouse was last
    uint64_t m_userMovedMs = 0;
    uint64_t m_isUsersUntilMs = 0; // the mouse is
    uint64_t m_typesUntilMs = 0;   // what a participant has composed
    uint64_t m_steersUntilMs = 0;  // a participant does: renewed whenever one tries to
};
