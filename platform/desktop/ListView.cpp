#include "platform/desktop/Controls.h"
#include "platform/desktop/ImageLists.h"
#include "platform/desktop/ListBox.h"

#include <algorithm>

// Rows with a check box, an icon and a text under one title.

namespace {

constexpr int kGap = 4;

struct ListViewState : ListState {
    struct Row {
        int image = -1;
        bool isChecked = false;
    };

    std::vector<Row> rows; // beside the items
    std::u16string title;
    bool hasTitle = false;
    bool hasBoxes = false;
    HIMAGELIST images = nullptr;
};

int RowHeight(HWND window)
{
    constexpr int kIconRow = 18;
    return std::max(ListItemHeight(window), kIconRow);
}

int BoxSizeOf(HWND window)
{
    return BoxSize(ListItemHeight(window) - 2);
}

int TitleHeight(HWND window)
{
    const ListViewState* state = StateOf<ListViewState>(window);
    return state && state->hasTitle ? RowHeight(window) + 2 : 0;
}

int VisibleRows(HWND window)
{
    RECT area;
    GetClientRect(window, &area);
    return std::max((int(area.bottom) - TitleHeight(window) - 2) / RowHeight(window), 1);
}

UINT StateBits(const ListViewState& state, int index)
{
    return (state.items[size_t(index)].isSelected ? LVIS_SELECTED : 0) | (state.current == index ? LVIS_FOCUSED : 0)
        | (state.hasBoxes ? INDEXTOSTATEIMAGEMASK(state.rows[size_t(index)].isChecked ? 2 : 1) : 0);
}

// The parent hears of each row that changed; it may do anything to the list.
void ChangeRow(HWND window, int index, UINT bits, UINT mask)
{
    ListViewState* state = StateOf<ListViewState>(window);
    if (!state || !state->Has(WPARAM(index)))
        return;
    const UINT old = StateBits(*state, index);
    if (mask & LVIS_SELECTED) {
        if (bits & LVIS_SELECTED && StyleOf(window) & LVS_SINGLESEL) {
            for (ListState::Item& item : state->items)
                item.isSelected = false;
        }
        state->items[size_t(index)].isSelected = bits & LVIS_SELECTED;
    }
    if (mask & LVIS_FOCUSED && bits & LVIS_FOCUSED)
        state->current = index;
    if (mask & LVIS_STATEIMAGEMASK)
        state->rows[size_t(index)].isChecked = (bits & LVIS_STATEIMAGEMASK) == INDEXTOSTATEIMAGEMASK(2);
    const UINT now = StateBits(*state, index);
    if (now == old)
        return;
    NMLISTVIEW news {};
    news.hdr = { window, UINT_PTR(GetWindowLongPtrW(window, GWLP_ID)), LVN_ITEMCHANGED };
    news.iItem = index;
    news.uNewState = now;
    news.uOldState = old;
    news.uChanged = LVIF_STATE;
    news.lParam = state->items[size_t(index)].data;
    InvalidateRect(window, nullptr, TRUE);
    SendMessageW(GetParent(window), WM_NOTIFY, news.hdr.idFrom, reinterpret_cast<LPARAM>(&news));
}

void Toggle(HWND window, int index)
{
    const ListViewState* state = StateOf<ListViewState>(window);
    if (state && state->Has(WPARAM(index)) && state->hasBoxes)
        ChangeRow(
            window, index, INDEXTOSTATEIMAGEMASK(state->rows[size_t(index)].isChecked ? 1 : 2), LVIS_STATEIMAGEMASK);
}

void Choose(HWND window, int index)
{
    const int visible = VisibleRows(window);
    if (ListViewState* state = StateOf<ListViewState>(window))
        state->first = std::clamp(state->first, std::max(index - visible + 1, 0), std::max(index, 0));
    ChangeRow(window, index, LVIS_SELECTED | LVIS_FOCUSED, LVIS_SELECTED | LVIS_FOCUSED);
}

void Press(HWND window, POINT point)
{
    const int title = TitleHeight(window);
    const int height = RowHeight(window);
    SetFocus(window);
    const ListViewState* state = StateOf<ListViewState>(window);
    if (!state || point.y < title)
        return;
    const int index = state->first + (int(point.y) - title) / height;
    if (!state->Has(WPARAM(index)))
        return;
    const bool isOnBox = state->hasBoxes && point.x < kGap + BoxSizeOf(window) + kGap;
    Choose(window, index);
    if (isOnBox)
        Toggle(window, index);
}

// Without the focus the chosen row is grey.
void PaintRow(HDC dc, const ListViewState& state, size_t index, RECT row, int boxSize, COLORREF usual, bool hasFocus)
{
    const ListState::Item& item = state.items[index];
    int x = row.left + kGap;
    if (state.hasBoxes) {
        const LONG top = (row.top + row.bottom - boxSize) / 2;
        PaintCheckBox(dc, { x, top, x + boxSize, top + boxSize }, state.rows[index].isChecked, COLOR_WINDOW);
        x += boxSize + kGap;
    }
    const ObjectRef<ImageListObject> images
        = state.images ? FindDesktopObject<ImageListObject>(state.images) : ObjectRef<ImageListObject>();
    if (images && state.rows[index].image >= 0) {
        std::shared_ptr<const IconPicture> picture;
        {
            std::lock_guard hold(images->lock);
            if (size_t(state.rows[index].image) < images->images.size())
                picture = images->images[size_t(state.rows[index].image)];
        }
        const int top = (row.top + row.bottom - images->size.cy) / 2;
        if (picture)
            PaintPicture(dc, { x, top, x + images->size.cx, top + images->size.cy }, *picture);
        x += images->size.cx + kGap;
    }
    row.left = x - 1;
    if (item.isSelected)
        FillRect(dc, &row, reinterpret_cast<HBRUSH>(uintptr_t((hasFocus ? COLOR_HIGHLIGHT : COLOR_BTNFACE) + 1)));
    SetTextColor(dc, item.isSelected && hasFocus ? RGB(255, 255, 255) : usual);
    row.left += 3;
    DrawTextW(dc, item.text.c_str(), -1, &row, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
}

void Paint(HWND window)
{
    const RECT top = TopRowOfView(window);
    const int height = int(top.bottom - top.top);
    const int title = TitleHeight(window);
    const int visible = VisibleRows(window);
    PAINTSTRUCT paint;
    const HDC dc = BeginControl(window, paint, WM_CTLCOLORLISTBOX);
    if (const ListViewState* state = StateOf<ListViewState>(window)) {
        RECT area;
        GetClientRect(window, &area);
        const COLORREF usual = SetTextColor(dc, RGB(0, 0, 0));
        SetTextColor(dc, usual);
        for (size_t i = size_t(state->first); i < state->items.size(); i++) {
            RECT row = top;
            OffsetRect(&row, 0, int(i - size_t(state->first)) * height);
            if (row.top >= area.bottom)
                break;
            PaintRow(dc, *state, i, row, BoxSizeOf(window), usual, GetFocus() == window);
        }
        SetTextColor(dc, usual);
        if (state->hasTitle) {
            RECT head = { 0, 0, area.right, title };
            FillRect(dc, &head, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_BTNFACE + 1)));
            head.left += kGap;
            DrawTextW(dc, state->title.c_str(), -1, &head, DT_SINGLELINE | DT_VCENTER | DT_END_ELLIPSIS);
        }
        const int count = int(state->items.size());
        if (count > visible) { // which part of a long list is seen
            const int room = int(area.bottom) - title;
            const RECT bar = { area.right - 6, title + room * state->first / count, area.right - 2,
                title + room * std::min(state->first + visible, count) / count };
            FillRect(dc, &bar, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_BTNSHADOW + 1)));
        }
        DrawBorder(dc, area, COLOR_BTNSHADOW);
    }
    EndPaint(window, &paint);
}

int Insert(ListViewState& state, const LVITEMW& item)
{
    const int index = std::clamp(item.iItem, 0, int(state.items.size()));
    ListState::Item made;
    made.text = item.mask & LVIF_TEXT && item.pszText ? item.pszText : u"";
    made.data = item.mask & LVIF_PARAM ? item.lParam : 0;
    state.items.insert(state.items.begin() + index, std::move(made));
    state.rows.insert(state.rows.begin() + index, { item.mask & LVIF_IMAGE ? item.iImage : -1, false });
    if (state.current >= index)
        state.current++;
    return index;
}

} // namespace

RECT TopRowOfView(HWND list)
{
    RECT area;
    GetClientRect(list, &area);
    const int top = TitleHeight(list) + 1;
    return { 1, top, area.right - 1, top + RowHeight(list) };
}

LRESULT CALLBACK ListViewProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    ListViewState* state = StateOf<ListViewState>(window);
    if (message == WM_NCCREATE)
        SetState(window, std::make_unique<ListViewState>());
    if (!state)
        return ControlDefault(window, message, wParam, lParam);
    const bool isForBar = message == WM_LBUTTONDOWN || message == WM_LBUTTONDBLCLK || message == WM_MOUSEMOVE
        || message == WM_LBUTTONUP;
    if (isForBar && DragListPosition(window, *state, VisibleRows(window), message, wParam, PointOf(lParam)))
        return 0;
    switch (message) {
    case WM_PAINT:
        Paint(window);
        return 0;
    case WM_GETDLGCODE:
        return DLGC_WANTARROWS | DLGC_WANTCHARS;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
        Press(window, PointOf(lParam));
        return 0;
    case WM_MOUSEWHEEL:
        state->first = std::clamp(state->first - 3 * SHORT(HIWORD(wParam)) / WHEEL_DELTA, 0,
            std::max(int(state->items.size()) - VisibleRows(window), 0));
        InvalidateRect(window, nullptr, TRUE);
        return 0;
    case WM_KEYDOWN: {
        const int target = ListKeyTarget(*state, wParam, VisibleRows(window));
        if (wParam == VK_SPACE)
            Toggle(window, state->current);
        else if (target >= 0)
            Choose(window, target);
        return 0;
    }

    case LVM_INSERTITEMW:
        InvalidateRect(window, nullptr, TRUE);
        return Insert(*state, *reinterpret_cast<const LVITEMW*>(lParam));
    case LVM_DELETEALLITEMS:
        state->items.clear();
        state->rows.clear();
        state->current = -1;
        state->first = 0;
        InvalidateRect(window, nullptr, TRUE);
        return TRUE;
    case LVM_GETITEMCOUNT:
        return LRESULT(state->items.size());
    case LVM_GETITEMSTATE:
        return state->Has(wParam) ? LRESULT(StateBits(*state, int(wParam)) & UINT(lParam)) : 0;
    case LVM_SETITEMSTATE: {
        const LVITEMW& item = *reinterpret_cast<const LVITEMW*>(lParam);
        ChangeRow(window, int(wParam), item.state, item.stateMask);
        return TRUE;
    }
    case LVM_INSERTCOLUMNW: {
        const LVCOLUMNW& column = *reinterpret_cast<const LVCOLUMNW*>(lParam);
        state->title = column.mask & LVCF_TEXT && column.pszText ? column.pszText : u"";
        state->hasTitle = true;
        InvalidateRect(window, nullptr, TRUE);
        return 0;
    }
    case LVM_DELETECOLUMN: {
        const bool had = std::exchange(state->hasTitle, false);
        InvalidateRect(window, nullptr, TRUE);
        return had;
    }
    case LVM_SETIMAGELIST:
        InvalidateRect(window, nullptr, TRUE);
        return reinterpret_cast<LRESULT>(std::exchange(state->images, reinterpret_cast<HIMAGELIST>(lParam)));
    case LVM_SETEXTENDEDLISTVIEWSTYLE:
        state->hasBoxes = lParam & LPARAM(LVS_EX_CHECKBOXES);
        InvalidateRect(window, nullptr, TRUE);
        return 0;
    default:
        return ControlDefault(window, message, wParam, lParam);
    }
}
