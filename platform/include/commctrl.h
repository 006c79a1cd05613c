#pragma once

#include "winuser.h"

// Lists with check boxes and icons, for dialogs: the window class "SysListView32".

// ---- image lists

DECLARE_HANDLE(HIMAGELIST);

constexpr UINT ILC_MASK = 0x0001;
constexpr UINT ILC_COLOR32 = 0x0020;

HIMAGELIST WINAPI ImageList_Create(int width, int height, UINT flags, int initialCount, int growBy);
BOOL WINAPI ImageList_Destroy(HIMAGELIST list);
// index -1: behind the last one. Answers its index; the icon may be destroyed afterwards.
int WINAPI ImageList_ReplaceIcon(HIMAGELIST list, int index, HICON icon);
BOOL WINAPI ImageList_Remove(HIMAGELIST list, int index); // -1: all
int WINAPI ImageList_GetImageCount(HIMAGELIST list);
constexpr UINT ILD_NORMAL = 0;
BOOL WINAPI ImageList_Draw(HIMAGELIST list, int index, HDC dc, int x, int y, UINT style); // in the size of the list

// ---- list views: one column with a title, and rows

constexpr DWORD LVS_REPORT = 0x0001;
constexpr DWORD LVS_SINGLESEL = 0x0004;
constexpr DWORD LVS_SHOWSELALWAYS = 0x0008;
constexpr DWORD LVS_SHAREIMAGELISTS = 0x0040;
constexpr WPARAM LVS_EX_CHECKBOXES = 0x0004;
constexpr WPARAM LVS_EX_FULLROWSELECT = 0x0020;

constexpr UINT LVM_SETIMAGELIST = 0x1003;
constexpr UINT LVM_GETITEMCOUNT = 0x1004;
constexpr UINT LVM_DELETEALLITEMS = 0x1009;
constexpr UINT LVM_DELETECOLUMN = 0x101C;
constexpr UINT LVM_SETITEMSTATE = 0x102B;
constexpr UINT LVM_GETITEMSTATE = 0x102C;
constexpr UINT LVM_SETEXTENDEDLISTVIEWSTYLE = 0x1036;
constexpr UINT LVM_INSERTITEMW = 0x104D;
constexpr UINT LVM_INSERTCOLUMNW = 0x1061;
constexpr WPARAM LVSIL_SMALL = 1;

constexpr UINT LVIF_TEXT = 0x0001;
constexpr UINT LVIF_IMAGE = 0x0002;
constexpr UINT LVIF_PARAM = 0x0004;
constexpr UINT LVIF_STATE = 0x0008;
constexpr UINT LVIS_FOCUSED = 0x0001;
constexpr UINT LVIS_SELECTED = 0x0002;
constexpr UINT LVIS_STATEIMAGEMASK = 0xF000;
constexpr UINT INDEXTOSTATEIMAGEMASK(UINT image) // 1: unchecked, 2: checked
{
    return image << 12;
}

struct LVITEMW {
    UINT mask;
    int iItem;
    int iSubItem;
    UINT state;
    UINT stateMask;
    LPWSTR pszText;
    int cchTextMax;
    int iImage; // -1: none
    LPARAM lParam;
};

constexpr UINT LVCF_WIDTH = 0x0002;
constexpr UINT LVCF_TEXT = 0x0004;

struct LVCOLUMNW {
    UINT mask;
    int fmt;
    int cx;
    LPWSTR pszText;
    int cchTextMax;
    int iSubItem;
};

constexpr UINT LVN_ITEMCHANGED = UINT(-101);

struct NMLISTVIEW { // WM_NOTIFY
    NMHDR hdr;
    int iItem;
    int iSubItem;
    UINT uNewState;
    UINT uOldState;
    UINT uChanged;
    POINT ptAction;
    LPARAM lParam;
};
