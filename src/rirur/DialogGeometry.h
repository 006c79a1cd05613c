#pragma once

#include "windef.h"

#include <initializer_list>

// Where the items of a dialog lie, in its client area.

RECT PlaceOfItem(HWND dialog, int id);
// That of its letters, for what is painted there.
HFONT FontOf(HWND dialog);
// Pixels that fit letters of 8 points on a usual screen, as many as its letters need.
int WithLettersOf(HWND dialog, int pixels);
// Moves the item, or lets it grow instead.
void MoveDialogItemBy(HWND dialog, int dx, int dy, int id, bool moveOnly);
// Gives the label a text, and all the lines that it needs: what lies below moves down, and the dialog grows.
void FitStaticTextHeight(HWND dialog, int label, const char16_t* text, std::initializer_list<int> below);
