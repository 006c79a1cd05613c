#include "host/TaskbarOverlay.h"

#include "shobjidl.h"

#include <algorithm>
#include <iterator>
#include <utility>

// White on black, which is read on any taskbar.
static HICON MakeTextIcon(const char16_t* text)
{
    constexpr int kSize = 32;
    BITMAPINFO information = {};
    information.bmiHeader = {
        .biSize = sizeof information.bmiHeader, .biWidth = kSize, .biHeight = -kSize, .biPlanes = 1, .biBitCount = 32
    };
    void* bits = nullptr;
    const HBITMAP picture = CreateDIBSection(nullptr, &information, DIB_RGB_COLORS, &bits, nullptr, 0);
    if (!picture)
        return nullptr;
    LOGFONTW description = {};
    description.lfHeight = -16; // 12 points
    description.lfWeight = FW_BOLD;
    std::ranges::copy(u"Calibri", description.lfFaceName);
    const HFONT font = CreateFontIndirectW(&description);
    const HDC dc = CreateCompatibleDC(nullptr);
    const HGDIOBJ pictureBefore = SelectObject(dc, picture), fontBefore = SelectObject(dc, font);
    SetTextColor(dc, RGB(255, 255, 255));
    SetBkMode(dc, TRANSPARENT);
    RECT place = { 1, 2, 31, 32 };
    DrawTextW(dc, text, -1, &place, DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_NOPREFIX);
    SelectObject(dc, fontBefore);
    SelectObject(dc, pictureBefore);
    DeleteDC(dc);
    DeleteObject(font);

    auto* const pixels = static_cast<uint32_t*>(bits);
    std::transform(pixels, pixels + kSize * kSize, pixels, [](uint32_t pixel) { return pixel | 0xff000000; });
    const HBITMAP mask = CreateBitmap(kSize, kSize, 1, 1, nullptr);
    ICONINFO parts = { .fIcon = TRUE, .hbmMask = mask, .hbmColor = picture };
    const HICON icon = CreateIconIndirect(&parts);
    DeleteObject(mask);
    DeleteObject(picture);
    return icon;
}

TaskbarOverlay::TaskbarOverlay(HWND window)
    : m_window(window)
{
    void* list = nullptr;
    if (CoCreateInstance(CLSID_TaskbarList, nullptr, CLSCTX_INPROC_SERVER, IID_ITaskbarList3, &list) == S_OK)
        m_taskbarList = static_cast<ITaskbarList3*>(list);
}

TaskbarOverlay::~TaskbarOverlay()
{
    if (!m_taskbarList)
        return;
    SetOverlayIcon(nullptr, u"");
    SetProgressState(0);
    m_taskbarList->Release();
}

void TaskbarOverlay::SetProgressTotal(uint32_t total)
{
    m_total = total;
    if (m_taskbarList)
        m_taskbarList->SetProgressValue(m_window, m_completed, m_total);
}

void TaskbarOverlay::SetProgressCompleted(uint32_t completed)
{
    m_completed = completed;
    if (m_taskbarList)
        m_taskbarList->SetProgressValue(m_window, m_completed, m_total);
}

void TaskbarOverlay::SetProgressState(int state)
{
    constexpr TBPFLAG kFlags[] = { TBPF_NOPROGRESS, TBPF_INDETERMINATE, TBPF_NORMAL, TBPF_ERROR, TBPF_PAUSED };
    static_assert(std::size(kFlags) == kStates);
    if (!m_taskbarList)
        return;
    m_state = state >= 0 && state < kStates ? state : 0;
    m_taskbarList->SetProgressState(m_window, kFlags[m_state]);
}

void TaskbarOverlay::SetOverlayText(const char16_t* text)
{
    const bool isThere = text && *text;
    if (m_taskbarList)
        SetOverlayIcon(isThere ? MakeTextIcon(text) : nullptr, isThere ? text : u"");
}

void TaskbarOverlay::SetOverlayIcon(HICON icon, const char16_t* description)
{
    const HICON before = std::exchange(m_overlayIcon, icon);
    m_taskbarList->SetOverlayIcon(m_window, icon, description);
    if (before)
        DestroyIcon(before);
}
