#pragma once

#include "platform/desktop/Others.h"
#include "platform/desktop/X11Connection.h"

#include <functional>
#include <map>

// Keeps the desktop's list of the windows of other programs: those of the window
// manager, and menus and the like, which it leaves alone.
class X11Others {
public:
    // own: the window of ours with this id, or null.
    X11Others(X11Connection& connection, std::function<HWND(Window)> own);

    void TakeEvent(const XEvent& event);
    void TellChanges(); // once the events that wait are taken
    Window FrameOf(Window id);
    bool IsPartOf(Window id, Window whole); // also a menu of its program
    enum class Input { keys, clicks };
    // The menu or launcher of another program that hears all of them, whatever window they are for; 0: none.
    Window Taker(Input input);

private:
    void NoteTaker(const XEvent& event);
    struct Watched {
        OtherWindow window;
        bool hasChanged = true;
    };

    std::vector<Window> Children(Window parent);
    Watched& Watch(Window id, bool isPopup);
    void Read(Window id, OtherWindow& window);
    std::vector<long> EdgesOf(Window id, Atom property) const; // left, right, top, bottom
    void ReadPlace(Window id, OtherWindow& window);
    DWORD ProcessOf(Window id);
    std::string ReadText(Window id, Atom property);

    X11Connection& m_connection;
    const std::function<HWND(Window)> m_own;
    const Window m_unseen;
    std::map<Window, Watched> m_watched;
    bool m_hasChanged = true;
    Window m_robbed = 0; // has the focus, but another window the keyboard; 0: none
};
