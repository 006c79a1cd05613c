#pragma once

#include "platform/desktop/Desktop.h"

// What the system's own controls have in common. Each is a window class of its own:
// its procedure stands in the file of its name, its memory is a ControlState.

struct ControlState : WindowState {
    HFONT font = nullptr; // null: that of the system
};

LRESULT CALLBACK StaticProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK ButtonProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK EditProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK ListBoxProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK ListViewProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK TrayIconProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK TrayBalloonProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK ComboBoxProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
LRESULT CALLBACK ComboPopupProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// What a control's procedure passes on: fonts, and painting anew when something
// that shows has changed.
LRESULT ControlDefault(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// Begins to paint: with the control's font, in the colours that its parent chose
// for it, and on a background already filled. EndPaint() ends it.
HDC BeginControl(HWND window, PAINTSTRUCT& paint, UINT colourMessage);
// For measuring; ReleaseDC() frees it.
HDC MeasuringContext(HWND window);

// A box to tick, beside letters of this height.
int BoxSize(int lineHeight);
void PaintCheckBox(HDC dc, RECT box, bool isChecked, int colour);
void DrawBorder(HDC dc, RECT rect, int colour); // one pixel wide, of a system colour
// Tells the parent. The control may be gone afterwards.
void NotifyParent(HWND control, WORD code);

std::u16string WindowText(HWND window);
inline DWORD StyleOf(HWND window)
{
    return DWORD(GetWindowLongPtrW(window, GWL_STYLE));
}
inline POINT PointOf(LPARAM lParam)
{
    return { SHORT(LOWORD(DWORD_PTR(lParam))), SHORT(HIWORD(DWORD_PTR(lParam))) };
}
