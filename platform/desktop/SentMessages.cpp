/*
 * Carries a message to a window of another thread and brings the answer back. One shared
 * SentMessage stands in the sender's sending list and in the receiver's sent list, from which it
 * moves to serving while its procedure runs. The sender waits in SendAcross until the message is
 * done or time runs out, then TakeBack collects the result. The lists change under DesktopAccess,
 * but window procedures are called without it. Frame addresses recorded with the entries reveal
 * calls that were left by longjmp.
 */
#include "platform/desktop/Guests.h"
#include "platform/desktop/Hooks.h"
#include "platform/desktop/MessageQueue.h"
#include "platform/desktop/WindowTree.h"

#include <algorithm>

// Messages between threads. The receiver runs them inside its message calls, and
// while it waits for an answer itself.

namespace {

// Windows counts a program as hung when it has asked for no messages so long.
constexpr uint64_t kHungMs = 5000;

// A longjmp skips the erasing at the end of a call, so each new send or serve clears such entries
// first. The caller must hold the desktop.
void DropLeftFrames(MessageQueue& queue, const void* frame)
{
    std::erase_if(queue.serving, [=](const FrameRecord& record) {
        if (!IsFrameLeft(record.frame, frame))
            return false;
        // wasAnswered is not set here, so the waiting sender wakes and gets a failure instead of a
        // made-up result.
        FinishSent(*record.message); // its procedure left by longjmp
        return true;
    });
    std::erase_if(queue.sending, [=](const FrameRecord& record) {
        if (IsFrameLeft(record.frame, frame))
            record.message->isCancelled = true;
        return IsFrameLeft(record.frame, frame);
    });
}

// Null when none waits.
SentMessage* NextSent(MessageQueue& queue, const void* frame)
{
    DesktopAccess desktop;
    DropLeftFrames(queue, frame);
    while (!queue.sent.empty()) {
        const std::shared_ptr<SentMessage> message = queue.sent.front();
        queue.sent.pop_front();
        // Its sender has given up or was left by longjmp, so the procedure is not run at all.
        if (message->isCancelled)
            continue;
        // This entry keeps the message alive behind the raw pointer returned, until
        // RunSentMessages erases it.
        queue.serving.push_back({ frame, message });
        return message.get();
    }
    return nullptr;
}

struct Answer {
    const SentMessage* message;
    const MessageQueue* queue;
    unsigned seen;
};

// Ends the wait for an answer, and also for anything new in the own queue, so that SendAcross can
// serve it and wait again.
bool IsAnswered(void* context)
{
    const Answer& answer = *static_cast<Answer*>(context);
    return answer.message->isDone || answer.queue->arrivals.load() != answer.seen;
}

// Null when the window is gone or belongs to a hung thread that nobody waits for.
SentMessage* HandOver(
    MessageQueue& own, const void* frame, HWND window, UINT message, WPARAM wParam, LPARAM lParam, UINT flags)
{
    DesktopAccess desktop;
    DropLeftFrames(own, frame);
    const DesktopWindow* found = desktop->Find(window);
    MessageQueue* const queue = found ? QueueOf(*desktop, *found) : nullptr;
    if (!queue)
        return nullptr;
    MessageQueue& other = *queue;
    // A thread that waits is never hung, however long ago its last call was. Otherwise 6000 ms of
    // silence refuses the message, while exactly 5000 still lets it through.
    if (flags & SMTO_ABORTIFHUNG && !other.isWaiting && NowMs() - other.lastCall > kHungMs) {
        SetLastError(ERROR_TIMEOUT);
        return nullptr;
    }
    auto sent = std::make_shared<SentMessage>();
    sent->window = window;
    sent->message = message;
    sent->wParam = wParam;
    sent->lParam = lParam;
    sent->sender = own.thread;
    // The sender's own entry keeps the returned pointer valid until TakeBack, even after the
    // receiver has dropped its share.
    own.sending.push_back({ frame, sent });
    other.sent.push_back(sent);
    Notify(other, QS_SENDMESSAGE);
    return sent.get();
}

// True when there is an answer, which is then in result.
bool TakeBack(MessageQueue& own, SentMessage* sent, LRESULT& result)
{
    DesktopAccess desktop;
    const bool isAnswered = sent->isDone && sent->wasAnswered;
    if (isAnswered)
        result = sent->result;
    else
        SetLastError(sent->isDone ? ERROR_INVALID_WINDOW_HANDLE : ERROR_TIMEOUT);
    // After a timeout the receiver skips the message if it has not begun it, or finishes it
    // without waking the sender.
    sent->isCancelled = !sent->isDone;
    // This may free the message, so sent must not be used afterwards.
    std::erase_if(own.sending, [=](const FrameRecord& record) { return record.message.get() == sent; });
    return isAnswered;
}

// Must not be inlined: the frame address would then be that of the caller, and a left call could
// not be told apart.
[[gnu::noinline]] bool SendAcross(
    HWND window, UINT message, WPARAM wParam, LPARAM lParam, UINT flags, DWORD timeoutMs, LRESULT& result)
{
    MessageQueue& own = OwnQueue();
    SentMessage* sent = HandOver(own, __builtin_frame_address(0), window, message, wParam, lParam, flags);
    if (!sent)
        return false;
    const uint64_t end = NowMs() + timeoutMs;
    while (!sent->isDone) {
        // Read before serving, so that whatever arrives in the meantime makes the count differ and
        // ends the next wait at once.
        const unsigned seen = own.arrivals;
        // Two threads that send to each other would otherwise wait forever.
        if (!(flags & SMTO_BLOCK))
            RunSentMessages();
        const uint64_t now = NowMs();
        // Checked after serving, which may take long; it also keeps end - now from wrapping below
        // zero.
        if (timeoutMs != INFINITE && now >= end)
            break;
        Answer answer { sent, &own, seen };
        const DWORD left = timeoutMs == INFINITE ? INFINITE : DWORD(end - now);
        WaitFor(0, nullptr, false, left, false, IsAnswered, &answer);
    }
    return TakeBack(own, sent, result);
}

bool IsOwnWindow(HWND window, bool& exists)
{
    DesktopAccess desktop;
    const DesktopWindow* found = desktop->Find(window);
    // Set even when the window has no queue, in which case HandOver turns the message down.
    exists = found;
    const MessageQueue* const queue = found ? QueueOf(*desktop, *found) : nullptr;
    return queue && queue == OwnQueueIfAny();
}

} // namespace

void FinishSent(SentMessage& message)
{
    message.isDone = true;
    if (!message.isCancelled)
        Wake(message.sender);
}

// The procedure may send messages and so enter this function again; entries of the outer, still
// active frames stay in place.
[[gnu::noinline]] void RunSentMessages()
{
    MessageQueue& queue = OwnQueue();
    while (SentMessage* message = NextSent(queue, __builtin_frame_address(0))) {
        const LRESULT result = CallSentProcedure(message->window, message->message, message->wParam, message->lParam);
        DesktopAccess desktop;
        // The result must be in place before FinishSent marks the message done, as the sender may
        // then take it. The serving entry goes last because it may hold the final reference.
        message->result = result;
        message->wasAnswered = true;
        FinishSent(*message);
        std::erase_if(queue.serving, [=](const FrameRecord& record) { return record.message.get() == message; });
    }
}

void RunForeignWork()
{
    RunSentMessages();
    RunReports();
}

// A window of the calling thread is called directly, without any queue. A missing window and a
// failed send both give 0.
LRESULT WINAPI SendMessageW(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    bool exists;
    if (IsOwnWindow(window, exists))
        return CallSentProcedure(window, message, wParam, lParam);
    LRESULT result = 0;
    if (exists)
        SendAcross(window, message, wParam, lParam, SMTO_NORMAL, INFINITE, result);
    return result;
}

// The return value tells success from failure, so an answer of 0 is still distinguishable. For the
// thread's own windows neither the flags nor the timeout apply.
LRESULT WINAPI SendMessageTimeoutW(
    HWND window, UINT message, WPARAM wParam, LPARAM lParam, UINT flags, UINT timeoutMs, PDWORD_PTR result)
{
    bool exists;
    LRESULT answer = 0;
    if (IsOwnWindow(window, exists))
        answer = CallSentProcedure(window, message, wParam, lParam);
    else if (!exists || !SendAcross(window, message, wParam, lParam, flags, timeoutMs, answer))
        return 0;
    if (result)
        *result = DWORD_PTR(answer);
    return 1;
}
