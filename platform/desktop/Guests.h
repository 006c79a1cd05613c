#pragma once

#include "platform/desktop/Desktop.h"

// Guests: windows of other programs that this one plays the part of, because it has hooked
// them (winhooks.h).
//
// One thread runs their procedures. It begins with the first hook on another program and ends
// with the last. What is drawn into a guest's caption shows in a strip: a window of ours, right
// above the guest and no larger than what was drawn.

inline bool IsGuest(const DesktopWindow& window)
{
    return window.IsForeign() && window.procedure;
}

bool StartGuests(); // without the lock; false when there is no thread for them

// ---- under the lock

void StopGuests(Desktop& desktop);
// Makes a guest of another program's window that has a caption, when a hook wants it.
void InviteHooked(Desktop& desktop, DesktopWindow& window);
void Dismiss(Desktop& desktop, DesktopWindow& guest);
// Something has changed about the windows of other programs.
void GuestsHaveNews(Desktop& desktop);
// Of the thread that runs the window's procedure; null when another program does.
MessageQueue* QueueOf(Desktop& desktop, const DesktopWindow& window);

// A strip; its place among all windows is the display's to tell.
bool IsCaptionStrip(const DesktopWindow& window);

// Where drawing into the window's own context goes, and what was drawn; null for others than guests.
std::shared_ptr<WindowStore> CaptionOf(const DesktopWindow& window);
void CaptionDrawn(Desktop& desktop, DesktopWindow& guest, const RECT& rect);

// ---- procedures

// What DefWindowProcW() does for guests.
LRESULT GuestDefault(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK StripProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
