#pragma once

#include "memory/CharString.h"

#include "winuser.h"

class CorePlayer;
class ScriptThread;

// What a script tells the user in a small window near the taskbar. It may change it while
// the window is open.
struct Toast {
    CharString title { "Orvex Parlavo" };
    CharString message;
    CharString firstButton; // empty: there is none
    CharString secondButton;
    uint32_t titleBarColour = 0x63a87c; // 0xRRGGBB
    bool isTimed = false;               // closes by itself, and has no buttons
    int32_t periodMs = 2000;            // that a timed one stays open once the mouse has left it
    bool isMessageClickable = false;

    // In a frame: "button1", "button2", "message" or "close_button". It closes nothing.
    virtual void OnClick(const char* target) = 0;

protected:
    ~Toast() = default;
};

// Shows them, those of all players together.
class ToastHooks {
public:
    virtual ~ToastHooks() = default;

    // The toast is part of the collected object, which stays until the window has closed. That
    // happens at the latest when the movie ends.
    virtual void Show(Toast& toast, const void* object, CorePlayer& player, ScriptThread* movie) = 0;
    virtual void Hide(Toast& toast) = 0;
    virtual void Refresh(Toast& toast) = 0; // it looks different now

    // Input of the program's window, before anybody else sees it: Control+F6 turns to the toasts.
    virtual bool TakeInput(const MSG& message) = 0; // true: it was for them
};
