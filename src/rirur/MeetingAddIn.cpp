#include "rirur/MeetingAddIn.h"

#include "rirur/PreferencesSheet.h"
#include "rirur/ScreenShare.h"
#include "rirur/ToastStack.h"

#include <string_view>

void MeetingAddIn::HandleShareMenuCommand(HWND window, int command, bool wasNotShared)
{
    enum { kWindowItem = 1, kApplicationItem = 2, kStopItem = 4 };
    switch (command) {
    case kWindowItem:
        m_share.Windows().SetWindowShared(window, wasNotShared);
        break;
    case kApplicationItem:
        m_share.Windows().SetApplicationOfShared(window, wasNotShared);
        break;
    case kStopItem:
        m_share.EndByUser();
        break;
    }
}

void MeetingAddIn::HandleCaptionButtonCommand(WPARAM window, ULONG_PTR command)
{
    enum { kHelp = 1, kStopWindow, kShareWindow, kPause, kResume, kStop, kChoose, kStopControl };
    const HWND shared = reinterpret_cast<HWND>(window);
    switch (command) {
    case kStopWindow:
        m_share.Windows().Exclude(shared);
        break;
    case kShareWindow:
        m_share.Windows().Include(shared);
        break;
    case kPause:
        m_share.PauseSoon();
        break;
    case kResume:
        m_share.Resume();
        break;
    case kStop:
        m_share.EndByUser();
        break;
    case kChoose:
        m_share.ChooseAnew();
        break;
    case kStopControl:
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
