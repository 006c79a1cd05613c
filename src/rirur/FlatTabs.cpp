#include "rirur/FlatTabs.h"

#include "rirur/DialogGeometry.h"
#include "rirur/OwnWindow.h"

#include "windows.h"

#include <algorithm>
#include <utility>

static constexpr COLORREF kLine = RGB(160, 160, 160);

CustomFlatTabCtrl::CustomFlatTabCtrl(HWND parent, const RECT& place, int id)
{
    m_window = MakeOwnWindow({
        .className = u"CustomFlatTabCtrl",
        .procedure = Procedure,
        .owner = this,
        .style = WS_CHILD | WS_VISIBLE | WS_TABSTOP,
        .place = place,
        .parent = parent,
        .id = id,
        .classStyle = CS_HREDRAW | CS_VREDRAW,
    });
}

// The dialog destroys the window with itself.
CustomFlatTabCtrl::~CustomFlatTabCtrl()
{
    SetWindowLongPtrW(m_window, GWLP_USERDATA, 0);
}

void CustomFlatTabCtrl::Add(const std::u16string& text)
{
    std::u16string shown = text;
    std::erase(shown, u'&'); // arrows choose a tab, no letter does
    m_tabs.push_back(std::move(shown));
    ShowSelected();
}

void CustomFlatTabCtrl::Select(int index)
{
    if (index < 0 || index >= int(m_tabs.size()) || index == m_selected)
        return;
    m_selected = index;
    ShowSelected();
    SendMessageW(GetParent(m_window), kChanged, WPARAM(index), 0);
}

// Screen readers read the window's text in place of the tabs.
void CustomFlatTabCtrl::ShowSelected()
{
    SetWindowTextW(m_window, m_tabs[size_t(m_selected)].c_str());
    InvalidateRect(m_window, nullptr, TRUE);
}

void CustomFlatTabCtrl::SetHot(int index)
{
    if (m_hot == index)
        return;
    m_hot = index;
    InvalidateRect(m_window, nullptr, TRUE);
}

int CustomFlatTabCtrl::TabWidth(HDC dc) const
{
    const int around = WithLettersOf(GetParent(m_window), 60);
    int widest = 0;
    for (const std::u16string& tab : m_tabs) {
        RECT text = {};
        DrawTextW(dc, tab.c_str(), -1, &text, DT_SINGLELINE | DT_CALCRECT);
        widest = std::max(widest, int(text.right));
    }
    return widest + around;
}

int CustomFlatTabCtrl::TabAt(int x) const
{
    const HDC dc = GetDC(m_window);
    SelectObject(dc, FontOf(GetParent(m_window)));
    const int index = x < 0 ? -1 : x / TabWidth(dc);
    ReleaseDC(m_window, dc);
    return index < int(m_tabs.size()) ? index : -1;
}

// Lighter towards the bottom, where the page begins.
static void FillTab(HDC dc, const RECT& tab, int darkness)
{
    const int height = std::max(int(tab.bottom - tab.top), 1);
    for (int y = tab.top; y < tab.bottom; y++) {
        const int grey = 255 - darkness * (tab.bottom - y) / height;
        const HBRUSH brush = CreateSolidBrush(RGB(BYTE(grey), BYTE(grey), BYTE(grey)));
        const RECT row = { tab.left, y, tab.right, y + 1 };
        FillRect(dc, &row, brush);
        DeleteObject(brush);
    }
}

void CustomFlatTabCtrl::Paint()
{
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(m_window, &paint);
    SelectObject(dc, FontOf(GetParent(m_window)));
    SetBkMode(dc, TRANSPARENT);
    RECT all;
    GetClientRect(m_window, &all);
    FillRect(dc, &all, reinterpret_cast<HBRUSH>(intptr_t(COLOR_BTNFACE + 1)));
    const HBRUSH line = CreateSolidBrush(kLine);
    const int width = TabWidth(dc);
    int left = 0;
    for (int i = 0; i < int(m_tabs.size()); i++, left += width) {
        RECT tab = { left, 0, left + width, all.bottom };
        const bool isSelected = i == m_selected;
        if (isSelected || i == m_hot)
            FillTab(dc, tab, isSelected ? 55 : 33);
        const RECT sides[] = { { tab.left, 0, tab.left + 1, tab.bottom }, { tab.right - 1, 0, tab.right, tab.bottom },
            { tab.left, 0, tab.right, 1 } };
        for (const RECT& side : sides) {
            if (isSelected)
                FillRect(dc, &side, line);
        }
        const RECT under = { tab.left, tab.bottom - 1, tab.right, tab.bottom };
        if (!isSelected)
            FillRect(dc, &under, line);
        DrawTextW(dc, m_tabs[size_t(i)].c_str(), -1, &tab, DT_SINGLELINE | DT_CENTER | DT_VCENTER);
        const RECT focus = { tab.left + 8, tab.bottom - 5, tab.right - 8, tab.bottom - 3 };
        if (isSelected && GetFocus() == m_window)
            FillRect(dc, &focus, reinterpret_cast<HBRUSH>(intptr_t(COLOR_HIGHLIGHT + 1)));
    }
    const RECT rest = { left, all.bottom - 1, all.right, all.bottom };
    FillRect(dc, &rest, line);
    DeleteObject(line);
    EndPaint(m_window, &paint);
}

LRESULT CALLBACK CustomFlatTabCtrl::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    CustomFlatTabCtrl* const tabs = reinterpret_cast<CustomFlatTabCtrl*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    return tabs ? tabs->Handle(message, wParam, lParam) : DefWindowProcW(window, message, wParam, lParam);
}

LRESULT CustomFlatTabCtrl::Handle(UINT message, WPARAM wParam, LPARAM lParam)
{
    const int x = SHORT(LOWORD(DWORD_PTR(lParam)));
    const int count = int(m_tabs.size());
    switch (message) {
    case WM_PAINT:
        Paint();
        return 0;
    case WM_ERASEBKGND:
        return TRUE;
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
        InvalidateRect(m_window, nullptr, TRUE);
        return 0;
    case WM_GETDLGCODE:
        return DLGC_WANTARROWS;
    case WM_LBUTTONDOWN:
        SetFocus(m_window);
        Select(TabAt(x));
        return 0;
    case WM_MOUSEMOVE: {
        TRACKMOUSEEVENT track { sizeof track, TME_LEAVE, m_window, 0 };
        TrackMouseEvent(&track);
        SetHot(TabAt(x));
        return 0;
    }
    case WM_MOUSELEAVE:
        SetHot(-1);
        return 0;
    case WM_MOUSEWHEEL:
        if (count > 0)
            Select((m_selected + (SHORT(HIWORD(wParam)) > 0 ? 1 : count - 1)) % count);
        return 0;
    case WM_KEYDOWN:
        switch (wParam) {
        case VK_LEFT:
        case VK_PRIOR:
            Select(m_selected - 1);
            break;
        case VK_RIGHT:
        case VK_NEXT:
            Select(m_selected + 1);
            break;
        case VK_HOME:
            Select(0);
            break;
        case VK_END:
            Select(count - 1);
            break;
        }
        return 0;
    default:
        return DefWindowProcW(m_window, message, wParam, lParam);
    }
}
