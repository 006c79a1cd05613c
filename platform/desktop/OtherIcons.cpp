#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Icons.h"
#include "platform/desktop/Others.h"
#include "shellapi.h"
#include "winbase.h"

// What programs look like in a list.

static std::u16string PathOf(DWORD processId)
{
    const HANDLE process = processId ? OpenProcess(PROCESS_QUERY_INFORMATION, FALSE, processId) : nullptr;
    std::u16string path(4096, u'\0');
    DWORD length = DWORD(path.size());
    if (!process || !QueryFullProcessImageNameW(process, 0, path.data(), &length))
        length = 0;
    if (process)
        CloseHandle(process);
    path.resize(length);
    return path;
}

HICON WINAPI ExtractAssociatedIconW(HINSTANCE, LPWSTR path, LPWORD)
{
    WaitForOthers();
    const bool isOwn = *path && PathOf(GetCurrentProcessId()) == path;
    std::vector<std::pair<unsigned long, DWORD>> windows;
    {
        DesktopAccess desktop;
        for (const DesktopWindow* each = desktop->firstTop; each; each = each->below) {
            if (isOwn && !each->foreignId) {
                if (const std::shared_ptr<const IconPicture> picture = IconOf(*desktop, *each))
                    return static_cast<HICON>(AddHandle(new IconObject(0, picture)));
            }
            if (each->foreignId)
                windows.emplace_back(each->foreignId, each->processId);
        }
    }
    for (const auto& [window, process] : windows) {
        if (!*path || PathOf(process) != path)
            continue;
        if (const std::shared_ptr<const IconPicture> picture = ReadOtherIcon(window))
            return static_cast<HICON>(AddHandle(new IconObject(0, picture)));
    }
    return LoadIconW(nullptr, IDI_APPLICATION);
}
