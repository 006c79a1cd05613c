#include "platform/desktop/Icons.h"

#include "winuser.h"

#include <map>
#include <mutex>

namespace {

// The system's own cursors; each is made once and never destroyed.
HCURSOR SystemCursor(LONG_PTR shape)
{
    static std::mutex* lock = new std::mutex;
    static std::map<LONG_PTR, HCURSOR>* made = new std::map<LONG_PTR, HCURSOR>;
    std::lock_guard hold(*lock);
    HCURSOR& cursor = (*made)[shape];
    if (!cursor)
        cursor = static_cast<HCURSOR>(AddHandle(new IconObject(shape, nullptr)));
    return cursor;
}

} // namespace

HCURSOR WINAPI LoadCursorW(HINSTANCE instance, LPCWSTR name)
{
    if (instance || !IS_INTRESOURCE(name)) {
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
        return nullptr;
    }
    return SystemCursor(reinterpret_cast<LONG_PTR>(name));
}
