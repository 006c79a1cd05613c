#pragma once

#include "objbase.h"
#include "winuser.h"

// What the taskbar shows of a window besides its title: here it is painted into the icon. This is
// the one class of the system that CoCreateInstance() makes.

enum TBPFLAG { TBPF_NOPROGRESS = 0, TBPF_INDETERMINATE = 1, TBPF_NORMAL = 2, TBPF_ERROR = 4, TBPF_PAUSED = 8 };

struct ITaskbarList3 : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE SetProgressValue(HWND window, ULONGLONG completed, ULONGLONG total) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetProgressState(HWND window, TBPFLAG state) = 0;
    // Null: none. The caller keeps the icon.
    virtual HRESULT STDMETHODCALLTYPE SetOverlayIcon(HWND window, HICON icon, LPCWSTR description) = 0;

protected:
    ~ITaskbarList3() = default;
};

inline constexpr CLSID CLSID_TaskbarList { 0x56FDF344, 0xFD6D, 0x11D0,
    { 0x95, 0x8A, 0x00, 0x60, 0x97, 0xC9, 0xA0, 0x90 } };
inline constexpr IID IID_ITaskbarList3 { 0xEA1AFB91, 0x9E28, 0x4B86,
    { 0x90, 0xE9, 0x9E, 0x9F, 0x8A, 0x5E, 0xEF, 0xAF } };
