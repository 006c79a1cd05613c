#include "platform/desktop/Hooks.h"

#include "platform/desktop/Guests.h"
#include "platform/desktop/MessageQueue.h"

#include <algorithm>
#include <atomic>

namespace {

struct Hook {
    uintptr_t number = 0; // its handle; later ones have larger numbers
    int kind = 0;
    HOOKPROC procedure = nullptr;
    DWORD threadId = 0;
    bool isOfOther = false; // the thread is another program's
};

std::atomic<int> s_count = 0;

// In the order that they were set; guarded by the desktop's lock.
std::vector<Hook>& Hooks()
{
    static auto* hooks = new std::vector<Hook>;
    return *hooks;
}

// The newest one before a number that looks at the thread.
Hook FindHook(uintptr_t before, int kind, DWORD threadId)
{
    DesktopAccess desktop;
    const std::vector<Hook>& hooks = Hooks();
    const auto found = std::find_if(hooks.rbegin(), hooks.rend(), [=](const Hook& each) {
        return each.number < before && each.kind == kind && (!each.threadId || each.threadId == threadId);
    });
    return found == hooks.rend() ? Hook() : *found;
}

LRESULT Run(uintptr_t before, int kind, DWORD threadId, int code, WPARAM wParam, LPARAM lParam)
{
    const Hook hook = FindHook(before, kind, threadId);
    if (!hook.procedure)
        return 0;
    MessageQueue& queue = OwnQueue();
    const RunningHook outer = std::exchange(queue.hook, { hook.number, kind, threadId });
    const LRESULT result = hook.procedure(code, wParam, lParam);
    queue.hook = outer;
    return result;
}

void RunNewest(int kind, HWND window, WPARAM wParam, LPARAM lParam)
{
    Run(UINTPTR_MAX, kind, GetWindowThreadProcessId(window, nullptr), HC_ACTION, wParam, lParam);
}

} // namespace

LRESULT CallSentProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (s_count == 0)
        return CallProcedure(window, message, wParam, lParam);
    CWPSTRUCT before { lParam, wParam, message, window };
    RunNewest(WH_CALLWNDPROC, window, 0, reinterpret_cast<LPARAM>(&before));
    const LRESULT result = CallProcedure(window, message, wParam, lParam);
    CWPRETSTRUCT after { result, lParam, wParam, message, window };
    RunNewest(WH_CALLWNDPROCRET, window, 0, reinterpret_cast<LPARAM>(&after));
    return result;
}

void ShowTakenMessage(const MSG& message, bool isRemoved)
{
    if (s_count == 0 || !message.hwnd)
        return;
    MSG copy = message;
    RunNewest(WH_GETMESSAGE, message.hwnd, isRemoved ? PM_REMOVE : PM_NOREMOVE, reinterpret_cast<LPARAM>(&copy));
}

bool IsHookedProgram(DWORD processId)
{
    return processId && s_count != 0
        && std::ranges::any_of(Hooks(), [=](const Hook& each) { return each.isOfOther && each.threadId == processId; });
}

HHOOK WINAPI SetWindowsHookExW(int kind, HOOKPROC procedure, HINSTANCE, DWORD threadId)
{
    static uintptr_t s_last = 0;
    if (!procedure || (kind != WH_GETMESSAGE && kind != WH_CALLWNDPROC && kind != WH_CALLWNDPROCRET)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    bool isOfOther = false;
    {
        DesktopAccess desktop;
        isOfOther = threadId
            && std::ranges::find(desktop->queues, threadId, &MessageQueue::threadId) == desktop->queues.end();
        // The threads of other programs are known by their processes.
        const DesktopWindow* each = desktop->firstTop;
        while (isOfOther && each && !(each->IsForeign() && each->processId == threadId))
            each = each->below;
        if (isOfOther && !each) {
            SetLastError(ERROR_INVALID_THREAD_ID);
            return nullptr;
        }
    }
    if (isOfOther && !StartGuests())
        return nullptr;
    DesktopAccess desktop;
    Hooks().push_back({ ++s_last, kind, procedure, threadId, isOfOther });
    s_count++;
    for (DesktopWindow* each = desktop->firstTop; isOfOther && each; each = each->below)
        InviteHooked(*desktop, *each);
    return reinterpret_cast<HHOOK>(s_last);
}

BOOL WINAPI UnhookWindowsHookEx(HHOOK handle)
{
    DesktopAccess desktop;
    std::vector<Hook>& hooks = Hooks();
    const auto found = std::ranges::find(hooks, reinterpret_cast<uintptr_t>(handle), &Hook::number);
    if (found == hooks.end()) {
        SetLastError(ERROR_INVALID_HOOK_HANDLE);
        return FALSE;
    }
    hooks.erase(found);
    s_count--;
    for (DesktopWindow* each = desktop->firstTop; each; each = each->below) {
        if (IsGuest(*each) && !IsHookedProgram(each->processId))
            Dismiss(*desktop, *each);
    }
    if (std::ranges::none_of(hooks, &Hook::isOfOther))
        StopGuests(*desktop);
    return TRUE;
}

LRESULT WINAPI CallNextHookEx(HHOOK, int code, WPARAM wParam, LPARAM lParam)
{
    const RunningHook now = OwnQueue().hook;
    return now.number ? Run(now.number, now.kind, now.threadId, code, wParam, lParam) : 0;
}
