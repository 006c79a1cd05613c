#include "rirur/DialogGeometry.h"

#include "windows.h"

#include <cstdlib>

RECT PlaceOfItem(HWND dialog, int id)
{
    RECT place {};
    GetWindowRect(GetDlgItem(dialog, id), &place);
    POINT corner = { place.left, place.top };
    ScreenToClient(dialog, &corner);
    return { corner.x, corner.y, corner.x + place.right - place.left, corner.y + place.bottom - place.top };
}

HFONT FontOf(HWND dialog)
{
    return reinterpret_cast<HFONT>(SendMessageW(dialog, WM_GETFONT, 0, 0));
}

int WithLettersOf(HWND dialog, int pixels)
{
    constexpr int kUsual = 11;
    LOGFONTW font {};
    GetObjectW(FontOf(dialog), sizeof font, &font);
    return font.lfHeight ? pixels * std::abs(int(font.lfHeight)) / kUsual : pixels;
}

void MoveDialogItemBy(HWND dialog, int dx, int dy, int id, bool moveOnly)
{
    RECT place = PlaceOfItem(dialog, id);
    if (moveOnly)
        OffsetRect(&place, dx, dy);
    else
        place = { place.left, place.top, place.right + dx, place.bottom + dy };
    MoveWindow(GetDlgItem(dialog, id), int(place.left), int(place.top), int(place.right - place.left),
        int(place.bottom - place.top), TRUE);
}

void FitStaticTextHeight(HWND dialog, int label, const char16_t* text, std::initializer_list<int> below)
{
    const HWND control = GetDlgItem(dialog, label);
    const RECT place = PlaceOfItem(dialog, label);
    SetWindowTextW(control, text);
    RECT needed = { 0, 0, place.right - place.left, 0 };
    const HDC dc = GetDC(control);
    const HGDIOBJ old = SelectObject(dc, FontOf(control));
    DrawTextW(dc, text, -1, &needed, DT_WORDBREAK | DT_CALCRECT);
    SelectObject(dc, old);
    ReleaseDC(control, dc);
    const int more = int(needed.bottom - (place.bottom - place.top));
    if (more <= 0)
        return;
    MoveDialogItemBy(dialog, 0, more, label, false);
    for (const int id : below)
        MoveDialogItemBy(dialog, 0, more, id, true);
    RECT size;
    GetWindowRect(dialog, &size);
    SetWindowPos(dialog, nullptr, 0, 0, int(size.right - size.left), int(size.bottom - size.top) + more,
        SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}
