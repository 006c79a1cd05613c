#include "platform/desktop/SystemClasses.h"

#include "platform/desktop/Controls.h"
#include "platform/desktop/Dialogs.h"
#include "platform/desktop/Guests.h"
#include "platform/desktop/Menus.h"
#include "platform/kernel/Text.h"

#include <algorithm>

namespace {

constexpr int kDialogExtra = DWLP_USER + int(sizeof(LONG_PTR));

WNDCLASSEXW Describe(LPCWSTR name, WNDPROC procedure, LPCWSTR cursor = IDC_ARROW, int extraSize = 0)
{
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.style = CS_DBLCLKS;
    windowClass.lpfnWndProc = procedure;
    windowClass.cbWndExtra = extraSize;
    windowClass.hCursor = LoadCursorW(nullptr, cursor);
    windowClass.hbrBackground = reinterpret_cast<HBRUSH>(uintptr_t(COLOR_BTNFACE + 1));
    windowClass.lpszClassName = name;
    return windowClass;
}

} // namespace

const WNDCLASSEXW* FindSystemClass(std::u16string_view folded)
{
    static const WNDCLASSEXW kClasses[] = {
        Describe(kMenuClass, MenuProcedure),
        Describe(u"#32770", DialogProcedure, IDC_ARROW, kDialogExtra),
        Describe(u"Button", ButtonProcedure),
        Describe(u"CaptionStrip", StripProcedure),
        Describe(u"ComboBox", ComboBoxProcedure),
        Describe(u"ComboLBox", ComboPopupProcedure),
        Describe(u"Edit", EditProcedure, IDC_IBEAM),
        Describe(u"ListBox", ListBoxProcedure),
        Describe(u"Static", StaticProcedure),
        Describe(u"SysListView32", ListViewProcedure),
        Describe(u"TrayBalloon", TrayBalloonProcedure),
        Describe(u"TrayIcon", TrayIconProcedure),
    };
    const auto found
        = std::ranges::find_if(kClasses, [=](const auto& each) { return FoldCase(each.lpszClassName) == folded; });
    return found == std::end(kClasses) ? nullptr : found;
}
