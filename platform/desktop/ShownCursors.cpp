#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Icons.h"
#include "platform/desktop/ImageLists.h"
#include "platform/desktop/InputEvent.h"

#include <algorithm>
#include <map>
#include <string_view>

// The cursor as the user sees it, also over other programs.

namespace {

constexpr LONG_PTR kPainted = 1; // stands for any that a program painted itself

// The themes' names of the system's cursors.
constexpr struct {
    std::string_view name;
    LONG_PTR shape;
} kNames[] = {
    { "left_ptr", 32512 },
    { "default", 32512 },
    { "arrow", 32512 },
    { "top_left_arrow", 32512 },
    { "xterm", 32513 },
    { "text", 32513 },
    { "ibeam", 32513 },
    { "watch", 32514 },
    { "wait", 32514 },
    { "cross", 32515 },
    { "crosshair", 32515 },
    { "tcross", 32515 },
    { "center_ptr", 32516 },
    { "up-arrow", 32516 },
    { "top_left_corner", 32642 },
    { "bottom_right_corner", 32642 },
    { "nwse-resize", 32642 },
    { "nw-resize", 32642 },
    { "se-resize", 32642 },
    { "top_right_corner", 32643 },
    { "bottom_left_corner", 32643 },
    { "nesw-resize", 32643 },
    { "ne-resize", 32643 },
    { "sw-resize", 32643 },
    { "sb_h_double_arrow", 32644 },
    { "ew-resize", 32644 },
    { "col-resize", 32644 },
    { "left_side", 32644 },
    { "right_side", 32644 },
    { "sb_v_double_arrow", 32645 },
    { "ns-resize", 32645 },
    { "row-resize", 32645 },
    { "top_side", 32645 },
    { "bottom_side", 32645 },
    { "fleur", 32646 },
    { "move", 32646 },
    { "all-scroll", 32646 },
    { "X_cursor", 32648 },
    { "not-allowed", 32648 },
    { "crossed_circle", 32648 },
    { "hand1", 32649 },
    { "hand2", 32649 },
    { "pointer", 32649 },
    { "left_ptr_watch", 32650 },
    { "progress", 32650 },
    { "question_arrow", 32651 },
    { "help", 32651 },
};

// What the system's cursors looked like when they were last seen: the user's theme has them.
struct SeenCursors {
    std::mutex lock;
    std::map<LONG_PTR, std::shared_ptr<const IconPicture>> pictures;
};

SeenCursors& Seen()
{
    static SeenCursors* seen = new SeenCursors;
    return *seen;
}

std::shared_ptr<const IconPicture> PictureOf(HICON icon)
{
    const ObjectRef<IconObject> object = icon ? FindDesktopObject<IconObject>(icon) : ObjectRef<IconObject>();
    if (!object || object->picture)
        return object ? object->picture : nullptr;
    std::lock_guard hold(Seen().lock);
    const auto found = Seen().pictures.find(object->shape);
    return found == Seen().pictures.end() ? nullptr : found->second;
}

} // namespace

BOOL WINAPI GetCursorInfo(PCURSORINFO information)
{
    ShownCursor shown;
    if (!ReadShownCursor(shown)) {
        DesktopAccess desktop;
        information->flags = desktop->cursor ? CURSOR_SHOWING : 0;
        information->hCursor = desktop->cursor;
        information->ptScreenPos = desktop->cursorPoint;
        return TRUE;
    }
    const auto named = std::ranges::find(kNames, shown.name, [](const auto& each) { return each.name; });
    const LONG_PTR shape = named == std::end(kNames) ? kPainted : named->shape;
    {
        std::lock_guard hold(Seen().lock);
        Seen().pictures[shape] = shown.picture;
    }
    information->flags = CURSOR_SHOWING;
    information->hCursor = LoadCursorW(nullptr, reinterpret_cast<LPCWSTR>(shape));
    information->ptScreenPos = shown.point;
    return TRUE;
}

BOOL WINAPI GetIconInfo(HICON icon, PICONINFO information)
{
    if (!FindDesktopObject<IconObject>(icon))
        return FALSE;
    const std::shared_ptr<const IconPicture> picture = PictureOf(icon);
    *information = {};
    if (picture) {
        information->xHotspot = DWORD(picture->hotspot.x);
        information->yHotspot = DWORD(picture->hotspot.y);
        information->hbmColor = CreateBitmap(picture->width, picture->height, 1, 32, picture->pixels.data());
    }
    return TRUE;
}

BOOL WINAPI DrawIcon(HDC dc, int x, int y, HICON icon)
{
    const std::shared_ptr<const IconPicture> picture = PictureOf(icon);
    if (!picture)
        return FALSE;
    PaintPicture(dc, { x, y, x + picture->width, y + picture->height }, *picture);
    return TRUE;
}

SHORT WINAPI GetAsyncKeyState(int key)
{
    constexpr SHORT kDown = SHORT(0x8000);
    if (key != VK_LBUTTON)
        return GetKeyState(key);
    ShownCursor shown;
    if (ReadShownCursor(shown))
        return shown.isLeftDown ? kDown : 0;
    DesktopAccess desktop;
    return desktop->modifiers & kHeldLeft ? kDown : 0;
}
