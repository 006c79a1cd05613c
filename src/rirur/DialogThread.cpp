#include "rirur/DialogThread.h"

#include "windows.h"

#include <utility>

DialogThread::DialogThread(int nameId)
    : m_thread(nameId)
{
}

// While it ends, the dialog sends messages to its owner, which is of this thread.
DialogThread::~DialogThread()
{
    constexpr int kPatienceMs = 5000;
    Close();
    for (int i = 0; IsOpen() && i < kPatienceMs; i++) {
        MSG message;
        PeekMessageW(&message, nullptr, 0, 0, PM_NOREMOVE);
        Sleep(1);
    }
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

// The dialog's own thread takes it apart.
static void Cancel(HWND dialog)
{
    PostMessageW(dialog, WM_COMMAND, IDCANCEL, 0);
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
