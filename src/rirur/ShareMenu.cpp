#include "rirur/ShareMenu.h"

#include "config/QuotedText.h"
#include "rirur/ProcessApi.h"
#include "rirur/ScreenShare.h"

#include "windows.h"

namespace {

enum Command : int {
    kHelp = 20089,
    kStopSharing = 20090,
    kChooseWindow = 20091,
    kStopControl = 20112,
    kPauseOrResume = 20115,
    kFirstMonitor = 20200, // and one for each of the others
};

void AddItem(HMENU menu, const std::u16string& text, int id, bool isEnabled, bool isChecked = false)
{
    MENUITEMINFOW item {};
    item.cbSize = sizeof item;
    item.fMask = MIIM_STRING | MIIM_ID | MIIM_STATE;
    item.fState = (isEnabled ? MFS_ENABLED : MFS_GRAYED) | (isChecked ? MFS_CHECKED : 0);
    item.wID = UINT(id);
    item.dwTypeData = const_cast<LPWSTR>(text.c_str());
    InsertMenuItemW(menu, UINT(GetMenuItemCount(menu)), TRUE, &item);
}

void AddSeparator(HMENU menu)
{
    MENUITEMINFOW item {};
    item.cbSize = sizeof item;
    item.fMask = MIIM_FTYPE;
    item.fType = MFT_SEPARATOR;
    InsertMenuItemW(menu, UINT(GetMenuItemCount(menu)), TRUE, &item);
}

void AddPopup(HMENU menu, const char16_t* text, HMENU popup)
{
    MENUITEMINFOW item {};
    item.cbSize = sizeof item;
    item.fMask = MIIM_STRING | MIIM_SUBMENU;
    item.hSubMenu = popup;
    item.dwTypeData = const_cast<LPWSTR>(text);
    InsertMenuItemW(menu, UINT(GetMenuItemCount(menu)), TRUE, &item);
}

void AddMonitors(HMENU menu, const std::vector<ShareMonitor>& monitors, int shared)
{
    const HMENU popup = CreatePopupMenu();
    for (int i = 0; i < int(monitors.size()); i++)
        AddItem(popup, ToUtf16Text(monitors[size_t(i)].name), kFirstMonitor + i, shared != i + 1, shared == i + 1);
    AddPopup(menu, u"Change Shared Display", popup);
}

void AddControl(HMENU menu, const ScreenShare& share)
{
    constexpr int kLongestName = 30;
    const bool isOpen = share.IsControlOpen();
    const CharString controller = QuoteText(isOpen ? share.ControllerName().c_str() : "", kLongestName);
    const std::u16string name = controller.IsEmpty() ? u"" : u" (" + ToLabelText(ToUtf16Text(controller.Text())) + u")";
    AddItem(menu, u"Stop Control" + name, kStopControl, isOpen);
    if (!controller.IsEmpty())
        MessageBeep(MB_OK);
}

int AskShareMenu(ScreenShare& share, const std::vector<ShareMonitor>& monitors, HWND owner, POINT point)
{
    const ScreenShareFacts facts = share.Facts();
    const bool isPaused = facts.state == ScreenShareFacts::kPaused;
    const bool isRunning = facts.state != ScreenShareFacts::kOff;
    // Scripts may take away the rest, but never what ends the share and gives the user his mouse back.
    const bool hasAll = share.options.sharingMenuEnabled;
    const HMENU menu = CreatePopupMenu();
    if (hasAll && share.options.pauseMenuItemEnabled) {
        AddItem(menu, isPaused ? u"Resume Sharing" : u"Pause and Annotate", kPauseOrResume, isRunning);
        AddSeparator(menu);
    }
    if (hasAll && facts.mode == kShareDesktop && monitors.size() > 1)
        AddMonitors(menu, monitors, facts.screen);
    if (hasAll)
        AddItem(menu, u"Choose Window to Share...", kChooseWindow, true);
    AddItem(menu, u"Stop Screen Sharing", kStopSharing, isRunning);
    AddControl(menu, share);
    if (hasAll) {
        AddSeparator(menu);
        AddItem(menu, u"Help ...", kHelp, share.HasHelp());
    }
    const int command = TrackPopupMenu(menu, TPM_RETURNCMD | TPM_NONOTIFY, point.x, point.y, 0, owner, nullptr);
    DestroyMenu(menu);
    return command;
}

} // namespace

void ShowShareMenu(ScreenShare& share, HWND owner, POINT point)
{
    const std::vector<ShareMonitor> monitors = ListMonitors();
    const int command = AskShareMenu(share, monitors, owner, point);
    if (command >= kFirstMonitor)
        share.SelectMonitor(monitors[size_t(command - kFirstMonitor)].handle);
    switch (command) {
    case kHelp:
        share.AskForHelp();
        break;
    case kStopSharing:
        share.EndByUser();
        break;
    case kChooseWindow:
        share.ChooseAnew();
        break;
    case kStopControl:
        share.TakeControlBack();
        break;
    case kPauseOrResume:
        if (share.Facts().state == ScreenShareFacts::kPaused)
            share.Resume();
        else
            share.PauseSoon();
        break;
    }
}
