#include "runtime/DirectoryScope.h"

#include "windows.h"

// Calls that answer a length, or the size that they want when the room is too small.
template <class Ask> static WideText AskForPath(Ask ask)
{
    DWORD room = MAX_PATH + 1;
    for (;;) {
        WideText path = WideText::WithRoom(int(room));
        const DWORD length = ask(path.Buffer(), room);
        if (length < room)
            return length ? path : WideText();
        room = length + 1;
    }
}

DirectoryScope::DirectoryScope(const char16_t* path)
{
    Enter(path);
}

void DirectoryScope::Enter(const char16_t* path)
{
    WideText previous = AskForPath([](char16_t* out, DWORD room) { return GetCurrentDirectoryW(room, out); });
    if (SetCurrentDirectoryW(path))
        m_previous = static_cast<WideText&&>(previous);
    else
        m_error = GetLastError();
}

DirectoryScope::~DirectoryScope()
{
    if (!m_previous.IsNull())
        SetCurrentDirectoryW(m_previous.Text());
}

SystemDirectoryScope::SystemDirectoryScope()
{
    const WideText folder = AskForPath([](char16_t* out, DWORD room) { return GetSystemDirectoryW(out, room); });
    if (folder.IsNull())
        m_error = GetLastError();
    else
        Enter(folder.Text());
}
