#pragma once

#include "platform/desktop/InputMethods.h"

#include "platform/desktop/X11Connection.h"

class X11Window;

// What one window composes with the user's input method.
struct X11Composer {
    ~X11Composer();

    XIC context = nullptr; // null once the method has gone
    bool isShownByProgram = false;
    std::u32string text;
    std::vector<BYTE> attributes;
    int cursor = 0;
};

// The input method of the user's session, a program of its own. It sees every key first.
// What it doesn't want comes back as an event, and so does what it made of the others.
class X11InputMethod {
public:
    explicit X11InputMethod(X11Connection& connection);
    ~X11InputMethod();

    // True when it has taken the event. window: whose event it is, or null.
    bool Filter(XEvent& event, X11Window* window);
    // A result without a key: the text goes to the program. False for any other event.
    bool TakeResult(XKeyEvent& event, X11Window& window, DWORD time);
    void Use(X11Window& window, bool isOn); // as the program wants it
    void SetFocus(X11Window* window);
    void MoveSpot(X11Window& window, const RECT& caret); // where candidates appear
    void End(X11Window& window);                         // the program has taken what there was

private:
    void Open();
    void Connect(X11Window& window);

    X11Connection& m_connection;
    XIM m_method = nullptr;
    bool m_hasTried = false;
    bool m_canProgramsShow = false;
    std::weak_ptr<X11Composer> m_focused;
};

// What a key types in a context, without control characters.
std::u16string LookUpText(XIC context, XKeyEvent& event);
