#include "rirur/MeetingAddIn.h"

#include "libraries/spanhook/Spanhook.h"
#include "libraries/tolvanhook/TolvanHook.h"
#include "rirur/PreferencesSheet.h"
#include "rirur/ScreenShare.h"
#include "rirur/ToastStack.h"

#include <string_view>

void MeetingAddIn::HandleShareMenuCommand(HWND window, int command, bool wasNotShared)
{
    switch (command) {
    case spanhook::kWindowItem:
        m_share.Windows().SetWindowShared(window, wasNotShared);
        break;
    case spanhook::kApplicationItem:
        m_share.Windows().SetApplicationOfShared(window, wasNotShared);
        break;
    case spanhook::kStopItem:
        m_share.EndByUser();
        break;
    }
}

void MeetingAddIn::HandleCaptionButtonCommand(WPARAM window, ULONG_PTR command)
{
    const HWND shared = reinterpret_cast<HWND>(window);
    switch (command) {
    case kCaptionHelp:
        m_share.AskForHelp();
        break;
    case kCaptionStopWindow:
        m_share.Windows().Exclude(shared);
        break;
    case kCaptionShareWindow:
        m_share.Windows().Include(shared);
        break;
    case kCaptionPause:
        m_share.PauseSoon();
        break;
    case kCaptionResume:
        m_share.Resume();
        break;
    case kCaptionStop:
        m_share.EndByUser();
        break;
    case kCaptionChooseWindow:
        m_share.ChooseAnew();
        break;
    case kCaptionStopControl:
        m_share.TakeControlBack();
        break;
    }
}

bool MeetingAddIn::MatchPreferencesKeySequence(int key)
{
    constexpr std::string_view kSequence = "QUILLMANTOR";
    if (key != kSequence[m_matchedKeys]) {
        m_matchedKeys = key == kSequence[0];
        return false;
    }
    m_matchedKeys = (m_matchedKeys + 1) % kSequence.size();
    return m_matchedKeys == 0;
}

void MeetingAddIn::ShowPreferences(HWND owner)
{
    PreferencesSheet([this](const ToastTheme* theme) { m_toasts.SetThemeOverride(theme); }).Show(owner);
}
