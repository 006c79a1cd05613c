#include "rirur/MeetingAddIn.h"

#include "rirur/PreferencesSheet.h"
#include "rirur/ToastStack.h"

#include <string_view>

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
