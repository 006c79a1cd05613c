#include "rirur/SharedCaptions.h"

#include "capture/camera/ScreenShareHooks.h"
#include "rirur/ProcessApi.h"

#include "windows.h"

#include <utility>

// The frames of the program's own windows aren't the program's.
bool SharedCaptions::MayHook(const SharedWindows::Entry& entry) const
{
    constexpr char kNever[] = "sas.exe";
    constexpr LONG_PTR kCaption = WS_SYSMENU | WS_BORDER;
    return entry.isShared && entry.processId != GetCurrentProcessId()
        && (GetWindowLongPtrW(entry.window, GWL_STYLE) & kCaption) == kCaption
        && GetProcessImageInfo(entry.processId).name != kNever;
}

void SharedCaptions::Follow(
    const std::vector<SharedWindows::Entry>& seen, const ScreenShareOptions& options, HWND mainWindow)
{
    std::erase_if(m_refused, [](HWND window) { return !IsWindow(window); });
    std::set<HWND> gone;
    for (const HWND window : m_hooked) {
        if (!IsWindow(window))
            gone.insert(window);
    }
    const int mode = m_windows.Selection().mode;
    for (const SharedWindows::Entry& entry : seen) {
        if (m_hooked.contains(entry.window)) {
            if (!entry.isShared && !m_windows.IsExcluded(entry.window))
                gone.insert(entry.window);
        } else if (!m_refused.contains(entry.window) && MayHook(entry)) {
            m_library.SetMainWindow(mainWindow);
            const bool isHooked
                = m_library.Hook(entry.window, mode == kShareSecureDesktop, options.pauseMenuItemEnabled);
            (isHooked ? m_hooked : m_refused).insert(entry.window);
        }
    }
    for (const HWND window : gone) {
        m_hooked.erase(window);
        m_library.UnHook(window);
    }
}

void SharedCaptions::Clear()
{
    m_refused.clear();
    for (const HWND window : std::exchange(m_hooked, {}))
        m_library.UnHook(window);
}
