#include "rirur/DialogThread.h"

#include "rirur/OwnWindow.h"

#include "windows.h"

#include <utility>

DialogThread::DialogThread(int nameId)
    : m_thread(nameId)
{
}

DialogThread::~DialogThread()
{
    Close();
    EndThreadOfWindows(m_thread);
}

bool DialogThread::Start(std::function<void()> show)
{
    constexpr uint32_t kEndingMs = 2000;
    if (m_thread.IsRunning() && !(m_isDone && m_thread.StopAndWait(kEndingMs)))
        return false;
    m_show = std::move(show);
    m_isClosing = m_isDone = false;
    return m_thread.Start(
        [](void* data) {
            DialogThread& self = *static_cast<DialogThread*>(data);
            self.m_show();
            self.m_dialog = nullptr;
            self.m_isDone = true;
        },
        this);
}

// The dialog's own thread takes it apart, and what the dialog has opened first.
static void Cancel(HWND dialog)
{
    PostThreadMessageW(GetWindowThreadProcessId(dialog, nullptr), WM_QUIT, 0, 0);
}

void DialogThread::Opened(HWND dialog)
{
    m_dialog = dialog;
    if (m_isClosing)
        Cancel(dialog);
}

void DialogThread::Close()
{
    m_isClosing = true;
    if (const HWND dialog = m_dialog)
        Cancel(dialog);
}
