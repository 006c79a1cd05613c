#include "rirur/ScreenShareChooser.h"

#include "platform/kernel/Resources.h"
#include "rirur/AddInSettings.h"
#include "rirur/AreaSelection.h"
#include "rirur/ProcessApi.h"
#include "rirur/ShareRules.h"

#include "windows.h"

#include <algorithm>
#include <iterator>

namespace {

enum Control : WORD { kTabs = 200, kFirstItem = 500, kTabPlace = 537, kFullScreen = 545, kGrid = 548 };

constexpr int kCellWidth = 150;
constexpr int kCellHeight = 125;
constexpr int kColumnWidth = 170;
constexpr int kRowHeight = 175;
constexpr int kButtonHeight = 24;
constexpr int kFrame = 4; // around a picture
constexpr int kIconSize = 16;
constexpr UINT_PTR kTimer = 1;
constexpr UINT kTimerMs = 60; // one picture at a time

constexpr DWORD kLabel = WS_VISIBLE | SS_LEFT;
constexpr DWORD kButton = WS_VISIBLE | WS_TABSTOP;
constexpr DialogControlResource kControls[] = {
    { u"STATIC", u"", kTabPlace, SS_LEFT, 0, 7, 7, 474, 18 },
    { u"STATIC", u"", kGrid, SS_LEFT, 0, 7, 28, 474, 232 },
    { u"BUTTON", u"Make Share &Pod Full Screen for Attendees", kFullScreen, kButton | BS_AUTOCHECKBOX, 0, 7, 266, 300,
        12 },
    { u"BUTTON", u"S&hare", IDOK, kButton | BS_DEFPUSHBUTTON, 0, 378, 264, 50, 14 },
    { u"BUTTON", u"&Cancel", IDCANCEL, kButton | BS_PUSHBUTTON, 0, 431, 264, 50, 14 },
};
constexpr DialogResource kDialog
    = { u"Start Screen Sharing", WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT | DS_CENTER, 0, 0, 0,
          488, 285, 8, u"MS Shell Dlg", kControls, WORD(std::size(kControls)) };

RECT PlaceOf(HWND dialog, int id)
{
    RECT place;
    GetWindowRect(GetDlgItem(dialog, id), &place);
    POINT corner = { place.left, place.top };
    ScreenToClient(dialog, &corner);
    return { corner.x, corner.y, corner.x + place.right - place.left, corner.y + place.bottom - place.top };
}

void DrawFrame(HDC dc, const RECT& rect, int colour)
{
    const HBRUSH brush = reinterpret_cast<HBRUSH>(intptr_t(colour + 1));
    const RECT sides[] = { { rect.left, rect.top, rect.right, rect.top + 1 },
        { rect.left, rect.bottom - 1, rect.right, rect.bottom }, { rect.left, rect.top, rect.left + 1, rect.bottom },
        { rect.right - 1, rect.top, rect.right, rect.bottom } };
    for (const RECT& side : sides)
        FillRect(dc, &side, brush);
}

} // namespace

ScreenShareChooser::ScreenShareChooser(const ShareRules& rules, const ScreenShareOptions& options, int mode)
    : m_rules(rules)
    , m_options(options)
    , m_lists(rules)
    , m_mode(mode)
{
    for (const int each : { kShareDesktop, kShareApplications, kShareWindows }) {
        if (IsModeOffered(options, each))
            m_modes.push_back(each);
    }
}

ShareChoice ScreenShareChooser::Run(HWND owner, std::atomic<HWND>& dialog)
{
    if (m_modes.empty())
        return {};
    m_openDialog = &dialog;
    const INT_PTR answer = DialogBoxIndirectParamW(
        GetModuleHandleW(nullptr), &kDialog, owner, Procedure, reinterpret_cast<LPARAM>(this));
    dialog = nullptr;
    m_choice.isShared = answer == IDOK && !m_choice.selection.IsEmpty();
    return m_choice;
}

INT_PTR CALLBACK ScreenShareChooser::Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLongPtrW(dialog, DWLP_USER, lParam);
        reinterpret_cast<ScreenShareChooser*>(lParam)->Begin(dialog);
        return FALSE;
    }
    ScreenShareChooser* const self = reinterpret_cast<ScreenShareChooser*>(GetWindowLongPtrW(dialog, DWLP_USER));
    return self && self->Handle(message, wParam, lParam);
}

BOOL ScreenShareChooser::Handle(UINT message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_PAINT:
        Paint();
        return TRUE;
    case WM_TIMER:
        RefreshNext();
        return TRUE;
    case CustomFlatTabCtrl::kChanged:
        m_mode = m_modes[wParam];
        Rebuild();
        return TRUE;
    case WM_MOUSEWHEEL:
        Scroll(SHORT(HIWORD(wParam)) > 0 ? -1 : 1);
        return TRUE;
    case WM_LBUTTONDOWN:
        Click({ SHORT(LOWORD(DWORD_PTR(lParam))), SHORT(HIWORD(DWORD_PTR(lParam))) });
        return TRUE;
    case WM_COMMAND:
        if (LOWORD(wParam) == IDCANCEL)
            EndDialog(m_dialog, IDCANCEL);
        else if (LOWORD(wParam) == IDOK && Commit())
            EndDialog(m_dialog, IDOK);
        else if (LOWORD(wParam) >= kFirstItem && LOWORD(wParam) < kFirstItem + m_items.size())
            TellTicked();
        return TRUE;
    }
    return FALSE;
}

void ScreenShareChooser::Begin(HWND dialog)
{
    m_dialog = dialog;
    *m_openDialog = dialog;
    m_area = PlaceOf(dialog, kGrid);
    m_tabs = std::make_unique<CustomFlatTabCtrl>(dialog, PlaceOf(dialog, kTabPlace), kTabs);
    for (const int mode : m_modes)
        m_tabs->Add(mode == kShareApplications   ? u"&Applications"
                : mode == kShareWindows          ? u"&Windows"
                : m_options.secureDesktopSharing ? u"Secure Desktop Sharing"
                                                 : u"&Desktop");
    ShowWindow(GetDlgItem(dialog, kFullScreen), m_options.allowParticipantViewSelection ? SW_SHOW : SW_HIDE);
    SendMessageW(
        GetDlgItem(dialog, kFullScreen), BM_SETCHECK, m_options.changeParticipantView ? BST_CHECKED : BST_UNCHECKED, 0);
    const auto tab = std::find(m_modes.begin(), m_modes.end(), m_mode);
    m_mode = tab == m_modes.end() ? m_modes[0] : m_mode;
    m_tabs->Select(tab == m_modes.end() ? 0 : int(tab - m_modes.begin()));
    Rebuild();
    SetTimer(dialog, kTimer, kTimerMs, nullptr);
}

// ---- The pictures

void ScreenShareChooser::Add(Item item, const std::string& title, HWND window, const RECT& part)
{
    const DWORD kind = m_mode == kShareDesktop ? BS_AUTORADIOBUTTON : BS_AUTOCHECKBOX;
    item.picture = std::make_unique<Thumbnail>(window, part);
    item.button = CreateWindowExW(0, u"BUTTON", ToUtf16Text(title).c_str(),
        WS_CHILD | WS_TABSTOP | kind | (item.isBlocked ? WS_DISABLED : 0), 0, 0, 0, 0, m_dialog,
        reinterpret_cast<HMENU>(intptr_t(kFirstItem + m_items.size())), GetModuleHandleW(nullptr), nullptr);
    m_items.push_back(std::move(item));
}

void ScreenShareChooser::Rebuild()
{
    for (const Item& item : m_items)
        DestroyWindow(item.button);
    m_items.clear();
    m_lists.RefreshShareLists(m_dialog, !m_options.simplifiedSharing, true);
    if (m_mode == kShareApplications) {
        for (const ShareAppEntry& app : m_lists.apps)
            Add({ nullptr, TargetOf(app.mainWindow), app.moduleName, app.icon, app.windowCount, app.isBlocked },
                app.name + " (" + app.moduleName + ")", app.mainWindow, {});
    } else if (m_mode == kShareWindows) {
        for (const ShareWindowEntry& window : m_lists.windows)
            Add({ nullptr, window.target, {}, window.icon, 1, window.isBlocked }, window.title, WindowOf(window.target),
                {});
    } else {
        const std::vector<RECT> monitors = ListMonitors();
        for (size_t i = 0; i < m_lists.screens.size() && i < monitors.size(); i++) {
            std::string title = m_lists.screens[i].title;
            std::erase(title, '&');
            Add({ nullptr, m_lists.screens[i].target }, title, nullptr, monitors[i]);
        }
        if (IsDesktopAreaEnabled())
            Add({ nullptr, kNoTarget }, "Desktop Area Share", nullptr, monitors[0]);
        SendMessageW(m_items[0].button, BM_SETCHECK, BST_CHECKED, 0);
    }
    m_columns = std::max(int(m_area.right - m_area.left) / kColumnWidth, 1);
    m_visibleRows = std::max(int(m_area.bottom - m_area.top) / kRowHeight, 1);
    m_firstRow = 0;
    m_nextPicture = 0;
    Place();
    TellTicked();
}

void ScreenShareChooser::Scroll(int rows)
{
    const int all = (int(m_items.size()) + m_columns - 1) / m_columns;
    m_firstRow = std::clamp(m_firstRow + rows, 0, std::max(all - m_visibleRows, 0));
    Place();
}

void ScreenShareChooser::Place()
{
    for (int i = 0; i < int(m_items.size()); i++) {
        Item& item = m_items[size_t(i)];
        const int row = i / m_columns - m_firstRow;
        if (row < 0 || row >= m_visibleRows) {
            item.cell = {};
            ShowWindow(item.button, SW_HIDE);
            continue;
        }
        const int left = m_area.left + 10 + i % m_columns * kColumnWidth;
        const int top = m_area.top + 10 + row * kRowHeight;
        item.cell = { left, top, left + kCellWidth, top + kCellHeight };
        const int indent = item.icon ? kIconSize + kFrame : 0;
        MoveWindow(item.button, left + indent, item.cell.bottom + 2, kCellWidth - indent, kButtonHeight, TRUE);
        ShowWindow(item.button, SW_SHOW);
    }
    InvalidateRect(m_dialog, &m_area, TRUE);
}

// They stay live: each in its turn.
void ScreenShareChooser::RefreshNext()
{
    for (size_t tried = 0; tried < m_items.size(); tried++) {
        Item& item = m_items[m_nextPicture++ % m_items.size()];
        if (IsRectEmpty(&item.cell))
            continue;
        if (item.picture->Refresh({ kCellWidth - 2 * kFrame, kCellHeight - 2 * kFrame }))
            InvalidateRect(m_dialog, &item.cell, FALSE);
        return;
    }
}

void ScreenShareChooser::Paint()
{
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(m_dialog, &paint);
    SelectObject(dc, GetStockObject(DEFAULT_GUI_FONT));
    for (const Item& item : m_items) {
        if (IsRectEmpty(&item.cell))
            continue;
        FillRect(dc, &item.cell, reinterpret_cast<HBRUSH>(intptr_t(COLOR_BTNFACE + 1)));
        item.picture->Paint(dc, item.cell, item.isBlocked);
        DrawFrame(dc, item.cell, IsTicked(item) ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW);
        if (item.icon && !item.picture->HasPicture())
            DrawIcon(dc, (item.cell.left + item.cell.right) / 2 - kIconSize,
                (item.cell.top + item.cell.bottom) / 2 - kIconSize, item.icon);
        if (item.count > 1) { // in the lower right corner
            const std::u16string count = ToUtf16Text(std::to_string(item.count));
            RECT badge = { item.cell.right - 22, item.cell.bottom - 20, item.cell.right - 2, item.cell.bottom - 2 };
            FillRect(dc, &badge, reinterpret_cast<HBRUSH>(intptr_t(COLOR_WINDOWFRAME + 1)));
            SetBkMode(dc, TRANSPARENT);
            SetTextColor(dc, RGB(255, 255, 255));
            DrawTextW(dc, count.c_str(), -1, &badge, DT_SINGLELINE | DT_CENTER | DT_VCENTER);
        }
    }
    EndPaint(m_dialog, &paint);
}

// ---- The choice

bool ScreenShareChooser::IsTicked(const Item& item) const
{
    return SendMessageW(item.button, BM_GETCHECK, 0, 0) == LRESULT(BST_CHECKED);
}

void ScreenShareChooser::TellTicked()
{
    const bool hasAny
        = std::any_of(m_items.begin(), m_items.end(), [this](const Item& item) { return IsTicked(item); });
    EnableWindow(GetDlgItem(m_dialog, IDOK), hasAny);
    InvalidateRect(m_dialog, &m_area, FALSE);
}

// A picture stands for its button.
void ScreenShareChooser::Click(POINT point)
{
    const auto item
        = std::find_if(m_items.begin(), m_items.end(), [&](const Item& each) { return PtInRect(&each.cell, point); });
    if (item != m_items.end() && !item->isBlocked)
        SendMessageW(item->button, BM_CLICK, 0, 0);
}

bool ScreenShareChooser::Commit()
{
    ShareSelection selection;
    selection.mode = m_mode;
    selection.screen = kPrimaryScreen;
    for (const Item& item : m_items) {
        if (!IsTicked(item))
            continue;
        if (m_mode == kShareWindows) {
            selection.windows.push_back(WindowOf(item.target));
        } else if (m_mode == kShareApplications) {
            selection.applications.push_back(item.program);
        } else if (item.target != kNoTarget) {
            selection.screen = item.target;
        } else {
            const std::optional<RECT> area = SelectAreaBehind(m_dialog);
            if (!area)
                return false;
            selection.mode = kShareArea;
            selection.area = *area;
        }
    }
    if (selection.mode == kShareDesktop && (m_options.secureDesktopSharing || m_rules.HasUserBlacklist()))
        selection.mode = kShareSecureDesktop;
    m_choice.selection = std::move(selection);
    m_choice.changeParticipantView
        = SendMessageW(GetDlgItem(m_dialog, kFullScreen), BM_GETCHECK, 0, 0) == LRESULT(BST_CHECKED);
    return true;
}
