#pragma once

#include "platform/desktop/Desktop.h"
#include "platform/desktop/HeldKeys.h"
#include "platform/kernel/Wait.h"

#include <atomic>
#include <deque>
#include <functional>

// The messages of one thread. It exists from the thread's first message call or
// window on, and is guarded by the desktop's lock.

// A message from another thread. The sender's queue and the receiver's both hold
// it: a procedure may leave either thread's frame by longjmp.
struct SentMessage {
    HWND window;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
    ThreadRecord* sender;
    bool isCancelled = false; // the sender has given up
    std::atomic<bool> isDone = false;
    LRESULT result = 0;
    bool wasAnswered = false; // false: the window went before it could
};

// What runs on the thread's stack, by the frame that it belongs to. A later call
// that begins above such a frame knows that it was left by longjmp.
struct FrameRecord {
    const void* frame;
    std::shared_ptr<SentMessage> message;
};

// A caller's frame lies above ours. One at or below it was left by longjmp.
inline bool IsFrameLeft(const void* frame, const void* current)
{
    return std::less_equal<>()(frame, current);
}

struct WindowTimer {
    HWND window;
    UINT_PTR id;
    uint64_t period; // ms
    uint64_t due;    // as NowMs()
    TIMERPROC procedure;
};

// Changes by the user or the window manager: the latest of each window, carried
// out by the thread's next message call.
struct WindowReport {
    HWND window;
    bool hasPlacement = false;
    RECT rect = {};
    bool isMinimized = false;
    bool isMaximized = false;
    bool isPing = false; // the window manager asks whether the program is alive
};

// The hook that runs on a thread, which may ask for the one before it.
struct RunningHook {
    uintptr_t number = 0; // 0: none
    int kind = 0;
    DWORD threadId = 0; // that it looks at
};

struct MessageQueue {
    ThreadRecord* thread = nullptr;
    DWORD threadId = 0;

    // Grows with every arrival. A thread that waits remembers it from before it
    // looked for messages, and so misses none.
    std::atomic<unsigned> arrivals = 0;
    UINT newKinds = 0; // QS_... since the last GetQueueStatus()

    std::deque<std::shared_ptr<SentMessage>> sent;
    RunningHook hook;
    std::vector<FrameRecord> serving; // being handled here
    std::vector<FrameRecord> sending; // waiting for other threads
    std::vector<WindowReport> reports;
    std::deque<MSG> posted;
    bool hasQuit = false;
    int exitCode = 0;
    std::deque<InputEvent> input;
    std::vector<WindowTimer> timers;
    UINT_PTR lastTimerId = 0;

    HeldKeys keys = {};      // as of the last message taken
    MSG lastMessage = {};    // for GetMessageTime()
    InputEvent lastKey = {}; // for TranslateMessage()
    WPARAM menuKey = 0;      // that a menu took last: nobody else hears more of it until it is pressed again
    uint64_t lastCall = 0;   // when it last asked for messages
    bool isWaiting = false;  // and does so now

    struct {
        UINT message = 0;
        HWND window = nullptr;
        DWORD time = 0;
        POINT point = {};
    } lastPress; // for double clicks
};

// Of the calling thread, made when it has none yet.
MessageQueue& OwnQueue();
// The same when it may be called under the lock; null when there is none.
MessageQueue* OwnQueueIfAny();

// Notes an arrival and wakes the thread.
void Notify(MessageQueue& queue, UINT kind);
// The kinds that wait now.
UINT WaitingKinds(Desktop& desktop, MessageQueue& queue);
// ms until the next timer is due, at most.
DWORD UntilNextTimer(const MessageQueue& queue, DWORD ms);
uint64_t NowMs();

// Runs what other threads and the display want of the calling thread. Every message
// call begins with it.
void RunForeignWork();
void RunSentMessages(); // the first half
void RunReports();      // the other one (WindowReports.cpp)
// Under the lock: the sender need not wait any more.
void FinishSent(SentMessage& message);

bool OwnsTimer(HWND window, TIMERPROC procedure);

void Post(MessageQueue& queue, const MSG& message);
void PostToTopLevels(Desktop& desktop, UINT message, WPARAM wParam, LPARAM lParam);
// Takes everything back that was meant for a window.
void ForgetWindow(Desktop& desktop, DesktopWindow& window);

// ---- messages out of input (InputMessages.cpp)

struct MessageFilter {
    HWND window; // with its children; null: all, -1: those without a window
    UINT first;
    UINT last;  // both 0: all
    UINT kinds; // QS_..., 0: all
};
bool Accepts(Desktop& desktop, const MessageFilter& filter, HWND window, UINT message);

UINT KindOf(const InputEvent& event); // QS_...; 0 for what is no message

// The first input message that the filter lets through. With remove it is taken,
// and WM_SETCURSOR and the like are sent before it returns.
bool TakeInput(const MessageFilter& filter, bool remove, MSG& message);

// Under the lock. The mouse is over this window now, or (null) over none of ours: a window that
// waits for it to leave is told, unless a window has the capture.
void NoteMouseOver(Desktop& desktop, HWND window);
// The window that the mouse would speak to now.
HWND WindowUnderMouse(Desktop& desktop);
