#pragma once

#include "platform/desktop/DisplayLink.h"

struct Desktop;
class DesktopWindow;

// The display that shows the desktop, when there is one.

// At the first desktop call: opens the connection while the program starts.
void StartDisplay();
void StopDisplay();
// Opens the one that DISPLAY names by now.
void ReopenDisplayForTest();
bool HasWindowManagerForTest();
bool HasDisplay();
void DisplayIsGone();

// Waits until the display has told its monitors; the first question for them does it.
void WaitForScreens();
void ScreensAreKnown();
bool AreScreensKnown();

// The same for the windows of other programs (Others.h).
void WaitUntilOthersAreKnown();
void OthersAreKnown();
bool AreOthersKnown();

// Under the lock. Marks a top-level window and wakes the display.
void ShowChange(DesktopWindow& window, unsigned changes);
// Marks what was drawn; the display learns of it with ShowPixels().
void AddDamage(DesktopWindow& topLevel, const RECT& rect);
void ShowPixels(DesktopWindow& topLevel);
void ShowDestroyed(HWND window);
void Order(const DisplayOrder& order);
void ShowCursor();
void ShowOtherChange();

// Without a display nothing happens, and the answer is false.
void OfferClipboard(OfferedClipboard offer);
bool AskClipboard(std::shared_ptr<ClipboardQuestion> question);
// At the program's end. Waits until the clipboard's manager has what is offered, but not long.
void LeaveDisplay();

// What the whole screen shows, in rows of pitch pixels; false without a display.
bool ReadDisplay(const RECT& rect, uint32_t* pixels, size_t pitch);
// The same of a window of another program, and of the cursor.
bool ReadOtherWindow(unsigned long frame, const RECT& rect, uint32_t* pixels, size_t pitch);
bool ReadShownCursor(ShownCursor& cursor);
std::shared_ptr<const IconPicture> ReadOtherIcon(unsigned long window);
std::shared_ptr<const IconPicture> IconOf(Desktop& desktop, const DesktopWindow& window); // one of this program
