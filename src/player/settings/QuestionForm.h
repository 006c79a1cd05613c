#pragma once

#include "platform/kernel/Resources.h"

#include "winuser.h"

#include <span>

// How the program asks the user for a permission. All such questions look the same, and so do the panels of
// settings, so that people know them again. Refusing is what Enter does.

namespace QuestionControl {
enum Id : WORD {
    kText = 100,
    kRefuse, // what it asks
    kRemember,
    kFirstOther, // of a panel
};
}

inline constexpr DialogControlResource kQuestionControls[] = {
    { u"BUTTON", u"Deny", QuestionControl::kRefuse, WS_VISIBLE | WS_TABSTOP | BS_DEFPUSHBUTTON, 0, 152, 84, 60, 14 },
    // Arrows don't lead to it: people turn pages and play by them while a question appears.
    { u"BUTTON", u"Allow", IDOK, WS_VISIBLE | WS_TABSTOP | WS_GROUP | BS_PUSHBUTTON, 0, 86, 84, 60, 14 },
    { u"STATIC", u"", QuestionControl::kText, WS_VISIBLE | SS_LEFT | SS_NOPREFIX, 0, 8, 8, 204, 52 },
    { u"BUTTON", u"Remember", QuestionControl::kRemember, WS_VISIBLE | WS_TABSTOP | BS_AUTOCHECKBOX, 0, 8, 64, 204,
        10 },
};

constexpr DialogResource QuestionForm(std::span<const DialogControlResource> controls, SHORT height = 106)
{
    constexpr DWORD kStyle = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT | DS_CENTER;
    return { u"Zyrel Player", kStyle, 0, 0, 0, 220, height, 8, u"MS Shell Dlg", controls.data(), WORD(controls.size()),
        IsQuestion(true) };
}
