#include "platform/access/DialogContent.h"

#include "SurrogatePairs.h"
#include "commctrl.h"
#include "platform/desktop/EditControl.h"
#include "platform/desktop/ListBox.h"
#include "platform/desktop/Menus.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <utility>

namespace {

// Below a control's handle its ids count the rows of a list, from 1.
constexpr int kRowBits = 16;

std::u16string ClassOf(HWND window)
{
    DesktopAccess desktop;
    const DesktopWindow* const found = desktop->Known(window);
    return found && found->windowClass ? found->windowClass->name : std::u16string();
}

// Takes the mark of the underlined letter out of a text, and answers the letter.
char16_t TakeMnemonic(std::u16string& text)
{
    char16_t letter = 0;
    for (size_t mark = text.find(u'&'); mark < text.size(); mark = text.find(u'&', mark + 1)) {
        text.erase(mark, 1);
        if (!letter && mark < text.size() && text[mark] != u'&')
            letter = text[mark];
    }
    return letter;
}

int CountCharacters(std::u16string_view text)
{
    return int(std::ranges::count_if(text, [](char16_t unit) { return !IsSecondHalf(unit); }));
}

// Behind so many characters, in units.
size_t UnitsBefore(std::u16string_view text, int characters)
{
    size_t units = 0;
    while (units < text.size() && characters > 0) {
        characters--;
        units += IsFirstHalf(text[units]) ? 2 : 1;
    }
    return std::min(units, text.size());
}

class ControlWalk {
public:
    explicit ControlWalk(std::vector<AccessibleFacts>& objects)
        : m_objects(objects)
    {
    }

    void Walk(HWND parent);

private:
    void Add(HWND control);
    void AddButton(HWND control, AccessibleFacts& facts);
    void AddField(HWND control, AccessibleFacts& facts);
    void AddRows(HWND list, const ListState& state, bool hasBoxes);
    static void TakeName(HWND control, AccessibleFacts& facts);

    std::vector<AccessibleFacts>& m_objects;
    std::string m_label; // belongs to the field after it
};

void ControlWalk::Walk(HWND parent)
{
    for (HWND each = GetWindow(parent, GW_CHILD); each; each = GetWindow(each, GW_HWNDNEXT)) {
        if (!(StyleOf(each) & WS_VISIBLE))
            continue;
        Add(each);
        Walk(each); // parts of dialogs are dialogs
    }
}

void ControlWalk::TakeName(HWND control, AccessibleFacts& facts)
{
    std::u16string text = WindowText(control);
    if (const char16_t letter = TakeMnemonic(text))
        facts.shortcut = "Alt+" + ToUtf8({ &letter, 1 });
    facts.name = ToUtf8(text);
}

void ControlWalk::AddButton(HWND control, AccessibleFacts& facts)
{
    constexpr DWORD kKinds = 0xf;
    const DWORD kind = StyleOf(control) & kKinds;
    const bool isRadio = kind == BS_RADIOBUTTON || kind == BS_AUTORADIOBUTTON;
    const bool hasBox = isRadio || kind == BS_CHECKBOX || kind == BS_AUTOCHECKBOX;
    TakeName(control, facts);
    if (kind == BS_GROUPBOX) {
        facts.role = ROLE_SYSTEM_GROUPING;
        return;
    }
    facts.role = isRadio ? ROLE_SYSTEM_RADIOBUTTON : hasBox ? ROLE_SYSTEM_CHECKBUTTON : ROLE_SYSTEM_PUSHBUTTON;
    facts.action = "Press";
    if (hasBox && SendMessageW(control, BM_GETCHECK, 0, 0) == LRESULT(BST_CHECKED))
        facts.state |= STATE_SYSTEM_CHECKED;
}

void ControlWalk::AddField(HWND control, AccessibleFacts& facts)
{
    const DWORD style = StyleOf(control);
    std::u16string text = WindowText(control);
    if (style & ES_PASSWORD) {
        text.assign(text.size(), u'*');
        facts.state |= STATE_SYSTEM_PROTECTED;
    }
    if (style & ES_READONLY)
        facts.state |= STATE_SYSTEM_READONLY;
    DWORD begin = 0, end = 0;
    SendMessageW(control, EM_GETSEL, reinterpret_cast<WPARAM>(&begin), reinterpret_cast<LPARAM>(&end));
    const std::u16string_view view = text;
    facts.role = ROLE_SYSTEM_TEXT;
    facts.hasText = true;
    facts.isMultiline = style & ES_MULTILINE;
    facts.value = ToUtf8(text);
    facts.selectionStart = CountCharacters(view.substr(0, begin));
    facts.selectionEnd = CountCharacters(view.substr(0, end));
    for (const size_t line : LineStartsIn(control))
        facts.lines.push_back(CountCharacters(view.substr(0, line)));
}

void ControlWalk::AddRows(HWND list, const ListState& state, bool hasBoxes)
{
    constexpr size_t kMostRows = 1000;
    const int64_t id = m_objects.back().id;
    const bool isDropDown = m_objects.back().role == ROLE_SYSTEM_COMBOBOX; // it shows the current one only
    const bool hasFocus = !isDropDown && GetFocus() == list;
    const RECT area = m_objects.back().place;
    RECT place = hasBoxes ? TopRowOfView(list) : TopRowOfBox(list);
    const int height = int(place.bottom - place.top);
    POINT corner = {};
    ClientToScreen(list, &corner);
    OffsetRect(&place, int(corner.x), int(corner.y) - state.first * height);
    for (size_t i = 0; i < std::min(state.items.size(), kMostRows); i++) {
        AccessibleFacts row { .id = id + int64_t(i) + 1, .parent = id, .role = ROLE_SYSTEM_LISTITEM };
        row.name = ToUtf8(state.items[i].text);
        const bool isCurrent = state.current == int(i);
        if (!isDropDown)
            IntersectRect(&row.place, &place, &area);
        OffsetRect(&place, 0, height);
        row.state = ((isDropDown ? isCurrent : state.items[i].isSelected) ? STATE_SYSTEM_SELECTED : 0)
            | (hasFocus && isCurrent ? STATE_SYSTEM_FOCUSED : 0);
        if (hasBoxes
            && SendMessageW(list, LVM_GETITEMSTATE, i, LVIS_STATEIMAGEMASK) == LRESULT(INDEXTOSTATEIMAGEMASK(2)))
            row.state |= STATE_SYSTEM_CHECKED;
        m_objects.push_back(std::move(row));
    }
}

void ControlWalk::Add(HWND control)
{
    const std::u16string kind = ClassOf(control);
    const DWORD style = StyleOf(control);
    AccessibleFacts facts { .id = int64_t(reinterpret_cast<INT_PTR>(control)) << kRowBits };
    GetWindowRect(control, &facts.place);
    facts.state = (GetFocus() == control ? STATE_SYSTEM_FOCUSED : 0) | (style & WS_TABSTOP ? STATE_SYSTEM_FOCUSABLE : 0)
        | (style & WS_DISABLED ? STATE_SYSTEM_UNAVAILABLE : 0);
    const ListState* const list = StateOf<ListState>(control);
    if (kind == u"Button") {
        AddButton(control, facts);
    } else if (kind == u"Edit") {
        AddField(control, facts);
        facts.name = std::exchange(m_label, {});
    } else if (list) {
        facts.role = kind == u"ComboBox" ? ROLE_SYSTEM_COMBOBOX : ROLE_SYSTEM_LIST;
        facts.name = std::exchange(m_label, {});
        facts.isComponent = true;
    } else {
        TakeName(control, facts);
        if (facts.name.empty())
            return; // an icon, or a part of the dialog
        // What takes the focus, but is none of the system's controls, shows one of several pages.
        const bool isTab = style & WS_TABSTOP;
        facts.role = isTab ? ROLE_SYSTEM_PAGETAB : ROLE_SYSTEM_STATICTEXT;
        facts.state |= isTab ? STATE_SYSTEM_SELECTED : STATE_SYSTEM_READONLY;
        m_label = isTab ? std::string() : facts.name;
    }
    m_objects.push_back(std::move(facts));
    if (list)
        AddRows(control, *list, kind == u"SysListView32");
}

void AddMenuItems(const MenuView& menu, std::vector<AccessibleFacts>& objects)
{
    for (size_t i = 0; i < menu.items.size(); i++) {
        const MenuItem& item = menu.items[i];
        AccessibleFacts facts { .id = int64_t(i) + 1, .role = ROLE_SYSTEM_SEPARATOR, .place = menu.places[i] };
        if (!item.IsSeparator()) {
            std::u16string text = item.text;
            const char16_t letter = TakeMnemonic(text);
            const size_t tab = text.find(u'\t');
            facts.role = ROLE_SYSTEM_MENUITEM;
            facts.name = ToUtf8(text.substr(0, tab));
            facts.shortcut = tab < text.size() ? ToUtf8(text.substr(tab + 1)) : ToUtf8({ &letter, letter ? 1u : 0u });
            facts.action = "Press";
            facts.state = STATE_SYSTEM_FOCUSABLE | (menu.hot == int(i) ? STATE_SYSTEM_FOCUSED : 0)
                | (item.IsGrey() ? STATE_SYSTEM_UNAVAILABLE : 0)
                | (item.state & MFS_CHECKED ? STATE_SYSTEM_CHECKED : 0);
        }
        objects.push_back(std::move(facts));
    }
}

} // namespace

void DialogContent::Describe(std::vector<AccessibleFacts>& objects)
{
    AccessibleFacts& frame = objects.emplace_back();
    if (const MenuView menu = ViewOfMenu(m_window); !menu.items.empty()) {
        frame.role = ROLE_SYSTEM_MENUPOPUP;
        frame.state = menu.hot < 0 ? STATE_SYSTEM_FOCUSED : 0;
        GetWindowRect(m_window, &frame.place);
        AddMenuItems(menu, objects);
        return;
    }
    frame.role = ClassOf(m_window) == u"#32770" ? ROLE_SYSTEM_DIALOG : ROLE_SYSTEM_CLIENT;
    frame.name = ToUtf8(WindowText(m_window));
    GetWindowRect(m_window, &frame.place);
    ControlWalk(objects).Walk(m_window);
}

HWND DialogContent::ControlOf(int64_t id) const
{
    const HWND control = reinterpret_cast<HWND>(INT_PTR(id >> kRowBits));
    return control && GetAncestor(control, GA_ROOT) == m_window ? control : nullptr;
}

// Posted: what it leads to may take long, another dialog for one.
bool DialogContent::Press(int64_t id)
{
    if (ClassOf(m_window) == kMenuClass) {
        ChooseMenuItem(m_window, int(id) - 1);
        return true;
    }
    const HWND control = ControlOf(id);
    return control && ClassOf(control) == u"Button" && !(StyleOf(control) & WS_DISABLED)
        && PostMessageW(control, BM_CLICK, 0, 0);
}

bool DialogContent::Select(int64_t id, unsigned how)
{
    if (how == SELFLAG_TAKEFOCUS && ClassOf(m_window) == kMenuClass) {
        TurnToMenuItem(m_window, int(id) - 1);
        return true;
    }
    const HWND control = how == SELFLAG_TAKEFOCUS ? ControlOf(id) : nullptr;
    if (!control || StyleOf(control) & WS_DISABLED)
        return false;
    SetFocus(control);
    return GetFocus() == control;
}

HWND DialogContent::FieldOf(int64_t id) const
{
    const HWND control = ControlOf(id);
    return control && ClassOf(control) == u"Edit" ? control : nullptr;
}

bool DialogContent::SelectText(int64_t id, int start, int end)
{
    const HWND field = FieldOf(id);
    if (!field || StyleOf(field) & WS_DISABLED)
        return false;
    const std::u16string text = WindowText(field);
    SendMessageW(field, EM_SETSEL, UnitsBefore(text, start), LPARAM(UnitsBefore(text, end)));
    return true;
}

bool DialogContent::FindText(int64_t id, int start, int end, RECT& place)
{
    const HWND field = FieldOf(id);
    if (!field)
        return false;
    const std::u16string text = WindowText(field);
    place = PlaceInField(field, UnitsBefore(text, start), UnitsBefore(text, end));
    POINT corner = {};
    ClientToScreen(field, &corner);
    OffsetRect(&place, int(corner.x), int(corner.y));
    return true;
}

int DialogContent::CharacterAt(int64_t id, POINT point)
{
    const HWND field = FieldOf(id);
    RECT area;
    if (!field || !GetWindowRect(field, &area) || !PtInRect(&area, point))
        return -1;
    ScreenToClient(field, &point);
    return CountCharacters(std::u16string_view(WindowText(field)).substr(0, PositionInField(field, point)));
}
