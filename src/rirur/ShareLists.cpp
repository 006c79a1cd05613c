#include "rirur/ShareLists.h"

#include "rirur/ProcessApi.h"
#include "rirur/ShareRules.h"

#include "windows.h"

#include <algorithm>
#include <iterator>

void ShareLists::Clear()
{
    for (const ShareAppEntry& app : apps) {
        if (app.icon)
            DestroyIcon(app.icon);
    }
    windows.clear();
    apps.clear();
}

void ShareLists::RefreshShareLists(HWND skipWindow, bool withBlocked)
{
    Clear();
    m_skipWindow = skipWindow;
    m_withBlocked = withBlocked;
    EnumWindows(OnWindow, reinterpret_cast<LPARAM>(this));
    std::reverse(windows.begin(), windows.end());
    std::reverse(apps.begin(), apps.end());
}

BOOL CALLBACK ShareLists::OnWindow(HWND window, LPARAM lists)
{
    reinterpret_cast<ShareLists*>(lists)->AddShareWindow(window);
    return TRUE;
}

static std::u16string TitleOf(HWND window)
{
    char16_t title[512];
    return std::u16string(title, size_t(GetWindowTextW(window, title, int(std::size(title)))));
}

// Parts of the desktop itself, and windows that nobody would miss.
bool ShareLists::IsWindowListable(
    HWND window, const std::u16string& title, const std::string& moduleName, bool& isDecided)
{
    RECT rect;
    const bool isPart = GetWindowLongPtrW(window, GWL_EXSTYLE) & WS_EX_TOOLWINDOW;
    if (isPart || window == m_skipWindow || title.empty() || !GetWindowRect(window, &rect) || IsRectEmpty(&rect))
        return false;
    return m_rules.IsAppShareable(moduleName, isDecided);
}

// A program may run as several processes, and its main window belongs to none of the others.
ShareAppEntry* ShareLists::FindApp(
    HWND window, const std::string& title, uint32_t processId, const std::string& moduleName)
{
    constexpr int kMostOwners = 16;
    for (auto app = apps.rbegin(); app != apps.rend(); ++app) {
        if (app->processId == processId) {
            HWND owner = GetParent(app->mainWindow);
            for (int i = 0; owner && i < kMostOwners; i++, owner = GetParent(owner)) {
                if (owner != window)
                    continue;
                app->name = title;
                app->mainWindow = window;
                app->windowCount++;
                break;
            }
            return &*app;
        }
        if (app->moduleName == moduleName) {
            app->windowCount++;
            return &*app;
        }
    }
    return nullptr;
}

void ShareLists::AddShareWindow(HWND window)
{
    if (!IsWindowVisible(window))
        return;
    const std::u16string wideTitle = TitleOf(window);
    DWORD processId = 0;
    GetWindowThreadProcessId(window, &processId);
    ProcessImage image = GetProcessImageInfo(processId);
    bool isDecided = false;
    const bool isListable = IsWindowListable(window, wideTitle, image.name, isDecided);
    if (!isListable && !(isDecided && m_withBlocked))
        return;
    const std::string title = ToUtf8Text(wideTitle);
    ShareAppEntry* app = FindApp(window, title, processId, image.name);
    if (!app) {
        WORD index = 0;
        apps.push_back({ title, window, processId, image.name });
        app = &apps.back();
        app->isBlocked = !isListable;
        app->icon = ExtractAssociatedIconW(GetModuleHandleW(nullptr), image.path.data(), &index);
    }
    windows.push_back({ title, window, !isListable, app->icon });
}
