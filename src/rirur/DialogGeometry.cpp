#include "rirur/DialogGeometry.h"

#include "windows.h"

RECT PlaceOfItem(HWND dialog, int id)
{
    RECT place {};
    GetWindowRect(GetDlgItem(dialog, id), &place);
    POINT corner = { place.left, place.top };
    ScreenToClient(dialog, &corner);
    return { corner.x, corner.y, corner.x + place.right - place.left, corner.y + place.bottom - place.top };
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
