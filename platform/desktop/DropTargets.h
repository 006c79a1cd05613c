#pragma once

#include "windef.h"

#include <memory>
#include <string>
#include <vector>

// Files of other programs that the user drags over the program's windows.
//
// The display enters what happens and goes on at once. The thread that registered its
// windows hears of it while it runs messages, through IDropTarget (ole2.h).

using DraggedFiles = std::shared_ptr<const std::vector<std::u16string>>; // full paths

bool TakesFiles(HWND topLevel);
// Not while it waits for a dialog, nor when it is transparent: they may be for what is seen through it.
bool TakesFilesNow(HWND topLevel);

void EnterDrag(HWND topLevel, POINT point, DraggedFiles files); // there, or on its way over it
void EnterDragLeft(HWND topLevel);
void EnterDrop(HWND topLevel, POINT point);
