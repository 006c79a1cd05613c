#pragma once

#include "memory/FixedSizeHeap.h"

#include "windows.h"

struct ITaskbarList3;

// What the taskbar shows on a window's button: how far something is, and a short text such as a
// count. Main thread. Where the taskbar can't, only the numbers are kept.
class TaskbarOverlay : public FixedObject {
public:
    static constexpr int kStates = 5;

    explicit TaskbarOverlay(HWND window);
    ~TaskbarOverlay(); // takes it all back
    TaskbarOverlay(const TaskbarOverlay&) = delete;
    TaskbarOverlay& operator=(const TaskbarOverlay&) = delete;

    void SetProgressTotal(uint32_t total);
    uint32_t GetProgressTotal() const { return m_total; }
    void SetProgressCompleted(uint32_t completed);
    uint32_t GetProgressCompleted() const { return m_completed; }
    void SetProgressState(int state); // 0 none, 1 indeterminate, 2 normal, 3 error, 4 paused
    int GetProgressState() const { return m_state; }
    void SetOverlayText(const char16_t* text); // empty: none

private:
    void SetOverlayIcon(HICON icon, const char16_t* description); // takes it

    const HWND m_window;
    ITaskbarList3* m_taskbarList = nullptr; // null: there is no such taskbar
    HICON m_overlayIcon = nullptr;
    int m_state = 0;
    uint32_t m_completed = 0;
    uint32_t m_total = 100;
};
