#pragma once

#include "platform/desktop/Others.h"
#include "platform/desktop/X11Connection.h"

#include <functional>
#include <map>

// Keeps the desktop's list of the windows of other programs. The window manager
// tells which there are; without one nobody knows.
class X11Others {
public:
    // own: the window of ours with this id, or null.
    X11Others(X11Connection& connection, std::function<HWND(Window)> own);

    void TakeEvent(const XEvent& event);
    void TellChanges(); // once the events that wait are taken

private:
    struct Watched {
        OtherWindow window;
        bool hasChanged = true;
    };

    void Read(Window id, OtherWindow& window);
    std::string ReadText(Window id, Atom property);

    X11Connection& m_connection;
    const std::function<HWND(Window)> m_own;
    std::map<Window, Watched> m_watched;
    bool m_hasChanged = true;
};
