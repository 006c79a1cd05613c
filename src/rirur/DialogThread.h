#pragma once

#include "runtime/PlatformThread.h"

#include "windef.h"

#include <atomic>
#include <functional>

// A dialog on a thread of its own, so that the player goes on. Main thread, but for Opened.
class DialogThread {
public:
    explicit DialogThread(int nameId);
    ~DialogThread(); // what the dialog uses lives longer
    DialogThread(const DialogThread&) = delete;
    DialogThread& operator=(const DialogThread&) = delete;

    // show opens the dialog, tells Opened, and returns when it has closed. False: it isn't called, since the one
    // before is still open, or no thread is to be had.
    bool Start(std::function<void()> show);
    bool IsOpen() const { return m_thread.IsRunning() && !m_isDone; }
    void Close(); // as if it was cancelled

    void Opened(HWND dialog);

private:
    PlatformThread m_thread;
    std::function<void()> m_show;
    std::atomic<HWND> m_dialog = nullptr;
    std::atomic<bool> m_isClosing = false;
    std::atomic<bool> m_isDone = false;
};
