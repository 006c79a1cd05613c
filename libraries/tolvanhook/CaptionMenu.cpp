#include "libraries/tolvanhook/CaptionMenu.h"

#include "libraries/tolvanhook/CaptionTexts.h"
#include "libraries/tolvanhook/TolvanHook.h"

#include "windows.h"

static void Add(HMENU menu, int command, const char16_t* text, bool isGrey = false)
{
    MENUITEMINFOW item {};
    item.cbSize = sizeof item;
    item.fMask = MIIM_ID | MIIM_STATE | (text ? MIIM_STRING : MIIM_FTYPE);
    item.fType = MFT_SEPARATOR;
    item.fState = isGrey ? MFS_GRAYED : MFS_ENABLED;
    item.wID = UINT(command);
    item.dwTypeData = const_cast<LPWSTR>(text);
    InsertMenuItemW(menu, UINT(GetMenuItemCount(menu)), TRUE, &item);
}

int AskCaptionMenu(HWND window, POINT point, const CaptionMenuFacts& facts)
{
    const CaptionTexts& texts = TextsOf(GetUserDefaultUILanguage());
    const HMENU menu = CreatePopupMenu();
    if (facts.hasPauseItem) {
        if (facts.shareState == kCaptionsPaused)
            Add(menu, kCaptionResume, texts.resume);
        else
            Add(menu, kCaptionPause, texts.pause, facts.shareState == kCaptionsOff || !facts.isShared);
        Add(menu, 0, nullptr);
    }
    Add(menu, kCaptionChooseWindow, texts.chooseWindow);
    if (facts.isShared || facts.isWindowItemGrey)
        Add(menu, kCaptionStopWindow, texts.stopWindow, facts.isWindowItemGrey);
    else
        Add(menu, kCaptionShareWindow, texts.shareWindow);
    Add(menu, kCaptionStop, texts.stopAll);
    Add(menu, 0, nullptr);
    Add(menu, kCaptionHelp, texts.help);
    const int command = TrackPopupMenu(
        menu, TPM_RETURNCMD | TPM_NONOTIFY | TPM_RIGHTBUTTON, int(point.x), int(point.y), 0, window, nullptr);
    DestroyMenu(menu);
    return command;
}
