#pragma once

#include "platform/kernel/Resources.h"
#include "winhooks.h"

// The library "parlavohook": a button in the captions of shared windows, whatever program they
// are of.
//
// It says that the window is shared, ends the share, and has a menu with all else. The library
// replaces the procedures of these windows, and runs where they run (winhooks.h). What the user
// chooses goes to the program's main window: WM_COPYDATA with a CaptionCommand and the shared
// window.
//
// The program finds these calls by their names.

enum CaptionCommand : ULONG_PTR {
    kCaptionHelp = 1,
    kCaptionStopWindow = 2, // the others stay shared
    kCaptionShareWindow = 3,
    kCaptionPause = 4,
    kCaptionResume = 5,
    kCaptionStop = 6,
    kCaptionChooseWindow = 7,
    kCaptionStopControl = 8,
};

enum CaptionShareState : int { kCaptionsOff, kCaptionsSharing, kCaptionsPaused };

// Off: a window loses its button with the next message that it gets, and gets one now. Any thread.
void TolvanSetGlobalScreenShareState(int state);
// Answers the one before.
HWND TolvanSetMainWindow(HWND window);
// False for windows that get no button: those without a caption, and without a name.
BOOL TolvanSetHookWindow(HWND window, BOOL thisWindowItemGreyed, BOOL pauseItemShown);
// The window may be gone.
void TolvanUnHookWindow(HWND window);

ProgramLibrary TolvanHookLibrary();
