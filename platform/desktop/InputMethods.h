#pragma once

#include "platform/desktop/InputEvent.h"

#include <string>
#include <vector>

struct Desktop;

// Texts that are being composed, on their way from the input method to a window.

struct ComposedText {
    enum Step { Started, Changed, Ended, Result } step = Started;
    std::u16string text;
    std::vector<BYTE> attributes; // ATTR_..., of each unit
    int cursor = 0;
};

// From the display, or a test. It goes where keys go.
void EnterComposition(ComposedText composition, DWORD time);

// ---- for messages, under the lock
UINT MessageOf(const InputEvent& composition, LPARAM& flags);
void BeginComposition(const InputEvent& composition); // its message is taken
void ForgetComposition(const InputEvent& composition);

// The last result becomes characters for a window, in front of all other input.
void TypeResult(HWND window);
