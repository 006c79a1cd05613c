#include "commdlg.h"
#include "platform/desktop/Controls.h"
#include "platform/desktop/Dialogs.h"
#include "platform/kernel/Resources.h"

#include <algorithm>
#include <iterator>

// The dialog that chooses a colour: from squares, or by its parts.

namespace {

enum : WORD { kBasic = 100, kCustom, kShown, kRed, kGreen, kBlue, kKeep };

constexpr int kColumns = 8;
constexpr int kCustomCount = 16;

constexpr DWORD kPlace = WS_VISIBLE | SS_LEFT; // where squares are painted
constexpr DWORD kLabel = WS_VISIBLE | SS_LEFT;
constexpr DWORD kPart = WS_VISIBLE | WS_BORDER | WS_TABSTOP | ES_NUMBER;
constexpr DWORD kButton = WS_VISIBLE | WS_TABSTOP;
constexpr DialogControlResource kControls[] = {
    { u"STATIC", u"Basic colors:", 0, kLabel, 0, 8, 6, 120, 10 },
    { u"STATIC", u"", kBasic, kPlace, 0, 8, 18, 128, 72 },
    { u"STATIC", u"Custom colors:", 0, kLabel, 0, 8, 96, 120, 10 },
    { u"STATIC", u"", kCustom, kPlace, 0, 8, 108, 128, 24 },
    { u"STATIC", u"", kShown, kPlace, 0, 148, 18, 88, 30 },
    { u"STATIC", u"&Red:", 0, kLabel, 0, 148, 56, 34, 10 },
    { u"EDIT", u"", kRed, kPart, 0, 202, 54, 34, 12 },
    { u"STATIC", u"&Green:", 0, kLabel, 0, 148, 72, 34, 10 },
    { u"EDIT", u"", kGreen, kPart, 0, 202, 70, 34, 12 },
    { u"STATIC", u"Bl&ue:", 0, kLabel, 0, 148, 88, 34, 10 },
    { u"EDIT", u"", kBlue, kPart, 0, 202, 86, 34, 12 },
    { u"BUTTON", u"&Add to Custom Colors", kKeep, kButton, 0, 148, 108, 88, 14 },
    { u"BUTTON", u"OK", IDOK, kButton | BS_DEFPUSHBUTTON, 0, 130, 140, 50, 14 },
    { u"BUTTON", u"Cancel", IDCANCEL, kButton, 0, 186, 140, 50, 14 },
};
constexpr DialogResource kDialog = { u"Color", WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT, 0, 0,
    0, 244, 162, 8, u"MS Shell Dlg", kControls, WORD(std::size(kControls)), IsQuestion(false) };

constexpr BYTE kLevels[] = { 0, 128, 192, 255 };
constexpr int kBasicCount = 48;

// Those of the first rows are pure, the others are mixed; greys come last.
COLORREF BasicColour(int index)
{
    if (index >= kBasicCount - kColumns) {
        const BYTE grey = BYTE((index - (kBasicCount - kColumns)) * 255 / (kColumns - 1));
        return RGB(grey, grey, grey);
    }
    const int number = index + 1;
    return RGB(kLevels[number & 3], kLevels[number >> 2 & 3], kLevels[number >> 4 & 3]);
}

struct ColourState : WindowState {
    CHOOSECOLORW* parameters = nullptr;
    COLORREF colour = 0;
    int nextCustom = 0;
    bool isFilling = false; // the fields, by itself
};

ColourState* StateOfDialog(HWND dialog)
{
    return static_cast<ColourState*>(DialogData(dialog));
}

RECT PlaceOf(HWND dialog, WORD id)
{
    RECT place;
    GetWindowRect(GetDlgItem(dialog, id), &place);
    POINT corner = { place.left, place.top };
    ScreenToClient(dialog, &corner);
    OffsetRect(&place, int(corner.x - place.left), int(corner.y - place.top));
    return place;
}

RECT SquareOf(const RECT& place, int index, int count)
{
    const int width = int(place.right - place.left) / kColumns;
    const int height = int(place.bottom - place.top) / (count / kColumns);
    const int left = int(place.left) + index % kColumns * width, top = int(place.top) + index / kColumns * height;
    return { left, top, left + width - 4, top + height - 4 };
}

void Show(HWND dialog, COLORREF colour)
{
    ColourState* const state = StateOfDialog(dialog);
    state->colour = colour;
    state->isFilling = true;
    const BYTE parts[] = { GetRValue(colour), GetGValue(colour), GetBValue(colour) };
    for (int i = 0; i < 3; i++) {
        const std::string text = std::to_string(parts[i]);
        SetDlgItemTextW(dialog, kRed + i, std::u16string(text.begin(), text.end()).c_str());
    }
    if (ColourState* const now = StateOfDialog(dialog))
        now->isFilling = false;
    InvalidateRect(dialog, nullptr, TRUE);
}

BYTE Part(HWND dialog, WORD id)
{
    WCHAR text[5] = {};
    GetDlgItemTextW(dialog, id, text, int(std::size(text)));
    int value = 0;
    for (const WCHAR* digit = text; *digit >= u'0' && *digit <= u'9'; digit++)
        value = value * 10 + (*digit - u'0');
    return BYTE(std::min(value, 255));
}

void FillSquare(HDC dc, const RECT& square, COLORREF colour)
{
    const HBRUSH brush = CreateSolidBrush(colour);
    FillRect(dc, &square, brush);
    DeleteObject(brush);
    DrawBorder(dc, square, COLOR_BTNSHADOW);
}

void Paint(HWND dialog)
{
    const ColourState* const state = StateOfDialog(dialog);
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(dialog, &paint);
    for (int i = 0; i < kBasicCount; i++)
        FillSquare(dc, SquareOf(PlaceOf(dialog, kBasic), i, kBasicCount), BasicColour(i));
    for (int i = 0; i < kCustomCount; i++)
        FillSquare(dc, SquareOf(PlaceOf(dialog, kCustom), i, kCustomCount), state->parameters->lpCustColors[i]);
    FillSquare(dc, PlaceOf(dialog, kShown), state->colour);
    EndPaint(dialog, &paint);
}

void Press(HWND dialog, POINT point)
{
    const ColourState* const state = StateOfDialog(dialog);
    for (int i = 0; i < kBasicCount; i++) {
        const RECT square = SquareOf(PlaceOf(dialog, kBasic), i, kBasicCount);
        if (PtInRect(&square, point))
            return Show(dialog, BasicColour(i));
    }
    for (int i = 0; i < kCustomCount; i++) {
        const RECT square = SquareOf(PlaceOf(dialog, kCustom), i, kCustomCount);
        if (PtInRect(&square, point))
            return Show(dialog, state->parameters->lpCustColors[i]);
    }
}

INT_PTR Command(HWND dialog, WORD id, WORD code)
{
    ColourState* const state = StateOfDialog(dialog);
    if (id >= kRed && id <= kBlue) {
        if (code == EN_CHANGE && !state->isFilling) {
            state->colour = RGB(Part(dialog, kRed), Part(dialog, kGreen), Part(dialog, kBlue));
            InvalidateRect(dialog, nullptr, TRUE);
        }
    } else if (id == kKeep) {
        state->parameters->lpCustColors[state->nextCustom++ % kCustomCount] = state->colour;
        InvalidateRect(dialog, nullptr, TRUE);
    } else if (id == IDOK || id == IDCANCEL) {
        if (id == IDOK)
            state->parameters->rgbResult = state->colour;
        EndDialog(dialog, id == IDOK);
    }
    return TRUE;
}

INT_PTR CALLBACK Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        auto state = std::make_unique<ColourState>();
        state->parameters = reinterpret_cast<CHOOSECOLORW*>(lParam);
        const COLORREF colour = state->parameters->Flags & CC_RGBINIT ? state->parameters->rgbResult : 0;
        SetDialogData(dialog, std::move(state));
        for (const WORD id : { kBasic, kCustom, kShown })
            ShowWindow(GetDlgItem(dialog, id), SW_HIDE); // only their places count
        Show(dialog, colour);
        CenterDialog(dialog);
        return TRUE;
    }
    if (!StateOfDialog(dialog))
        return FALSE;
    switch (message) {
    case WM_PAINT:
        Paint(dialog);
        return TRUE;
    case WM_LBUTTONDOWN:
        Press(dialog, PointOf(lParam));
        return TRUE;
    case WM_COMMAND:
        return Command(dialog, LOWORD(wParam), HIWORD(wParam));
    default:
        return FALSE;
    }
}

} // namespace

BOOL WINAPI ChooseColorW(CHOOSECOLORW* parameters)
{
    if (!CanAnyoneAnswer())
        return FALSE;
    return DialogBoxIndirectParamW(
               nullptr, &kDialog, parameters->hwndOwner, Procedure, reinterpret_cast<LPARAM>(parameters))
        == TRUE;
}
