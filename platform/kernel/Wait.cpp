#include "platform/kernel/Waitable.h"

#include <algorithm>
#include <chrono>
#include <sched.h>

namespace {

using Clock = std::chrono::steady_clock;

// How often an object that other processes change is looked at.
constexpr std::chrono::milliseconds kPollPeriod { 5 };

struct WaitObjects {
    ObjectRef<WaitableObject> references[MAXIMUM_WAIT_OBJECTS];
    WaitLink links[MAXIMUM_WAIT_OBJECTS];
};

bool FindWaitables(DWORD count, const HANDLE* handles, WaitRequest& request, WaitObjects& objects)
{
    if (count > MAXIMUM_WAIT_OBJECTS) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    for (DWORD i = 0; i < count; i++) {
        objects.references[i] = FindWaitable(handles[i]);
        if (!objects.references[i])
            return false;
        request.objects[i] = objects.references[i].Get();
    }
    return true;
}

// Sleeps until the request is served or one of the other reasons to return holds.
DWORD WaitUnderLock(std::unique_lock<std::mutex>& hold, WaitRequest& request, DWORD ms, bool alertable,
    bool (*ready)(void*), void* context)
{
    const auto deadline = Clock::now() + std::chrono::milliseconds(ms);
    bool polled = false;
    for (DWORD i = 0; i < request.count; i++)
        polled |= request.objects[i]->MustBePolled();

    ThreadState& self = *request.thread;
    for (;;) {
        if (request.done || (polled && request.TrySatisfy()))
            return request.result;
        if (ready && ready(context))
            return request.count;
        if (alertable && !self.apcs.empty())
            return WAIT_IO_COMPLETION;
        const auto now = Clock::now();
        if (ms != INFINITE && now >= deadline)
            return WAIT_TIMEOUT;
        if (polled)
            self.condition.wait_until(hold, ms == INFINITE ? now + kPollPeriod : std::min(deadline, now + kPollPeriod));
        else if (ms != INFINITE)
            self.condition.wait_until(hold, deadline);
        else
            self.condition.wait(hold);
    }
}

DWORD WaitWithoutApcs(
    DWORD count, const HANDLE* handles, bool all, DWORD ms, bool alertable, bool (*ready)(void*), void* context)
{
    WaitObjects objects;
    WaitRequest request;
    request.thread = &CurrentThreadState();
    request.count = count;
    request.all = all;
    if (!FindWaitables(count, handles, request, objects))
        return WAIT_FAILED;

    std::unique_lock hold(WaitLock());
    if (request.TrySatisfy())
        return request.result;
    for (DWORD i = 0; i < count; i++) {
        objects.links[i].request = &request;
        request.objects[i]->Link(objects.links[i]);
    }
    const DWORD result = WaitUnderLock(hold, request, ms, alertable, ready, context);
    for (DWORD i = 0; i < count; i++)
        request.objects[i]->Unlink(objects.links[i]);
    return result;
}

// A routine may leave by longjmp, so nothing is held while it runs.
void RunApcs()
{
    ThreadState& self = CurrentThreadState();
    for (;;) {
        ThreadState::Apc apc;
        {
            std::lock_guard hold(WaitLock());
            if (self.apcs.empty())
                return;
            apc = self.apcs.front();
            self.apcs.pop_front();
        }
        apc.routine(apc.data);
    }
}

} // namespace

std::mutex& WaitLock()
{
    // Never destroyed: threads may still wait while the process ends.
    static std::mutex* lock = new std::mutex;
    return *lock;
}

bool WaitRequest::TrySatisfy()
{
    for (DWORD i = 0; i < count; i++) {
        if (objects[i]->Reserve(*thread)) {
            if (all)
                continue;
            result = objects[i]->Take(*thread) ? WAIT_ABANDONED_0 + i : WAIT_OBJECT_0 + i;
            return done = true;
        }
        if (all) {
            while (i-- > 0)
                objects[i]->Unreserve(*thread);
            return false;
        }
    }
    if (!all || count == 0)
        return false;
    result = WAIT_OBJECT_0;
    for (DWORD i = 0; i < count; i++) {
        if (objects[i]->Take(*thread) && result == WAIT_OBJECT_0)
            result = WAIT_ABANDONED_0 + i;
    }
    return done = true;
}

void WaitableObject::WakeWaiters()
{
    for (WaitLink* link = m_first; link; link = link->next) {
        WaitRequest& request = *link->request;
        if (!request.done && request.TrySatisfy())
            request.thread->condition.notify_one();
    }
}

void WaitableObject::Link(WaitLink& link)
{
    link.next = nullptr;
    link.previous = m_last;
    (m_last ? m_last->next : m_first) = &link;
    m_last = &link;
}

void WaitableObject::Unlink(WaitLink& link)
{
    (link.previous ? link.previous->next : m_first) = link.next;
    (link.next ? link.next->previous : m_last) = link.previous;
}

DWORD WaitFor(
    DWORD count, const HANDLE* handles, bool all, DWORD ms, bool alertable, bool (*ready)(void*), void* context)
{
    const DWORD result = WaitWithoutApcs(count, handles, all, ms, alertable, ready, context);
    if (result == WAIT_IO_COMPLETION)
        RunApcs();
    return result;
}

void Wake(ThreadRecord* thread)
{
    std::lock_guard hold(WaitLock());
    static_cast<ThreadState*>(thread)->condition.notify_one();
}

DWORD WINAPI WaitForSingleObject(HANDLE object, DWORD ms)
{
    return WaitFor(1, &object, false, ms, false, nullptr, nullptr);
}

DWORD WINAPI WaitForSingleObjectEx(HANDLE object, DWORD ms, BOOL alertable)
{
    return WaitFor(1, &object, false, ms, alertable, nullptr, nullptr);
}

DWORD WINAPI WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all, DWORD ms)
{
    return WaitForMultipleObjectsEx(count, objects, all, ms, false);
}

DWORD WINAPI WaitForMultipleObjectsEx(DWORD count, const HANDLE* objects, BOOL all, DWORD ms, BOOL alertable)
{
    if (count == 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return WAIT_FAILED;
    }
    return WaitFor(count, objects, all, ms, alertable, nullptr, nullptr);
}

void WINAPI Sleep(DWORD ms)
{
    if (ms == 0)
        sched_yield();
    else
        SleepEx(ms, FALSE);
}

DWORD WINAPI SleepEx(DWORD ms, BOOL alertable)
{
    const DWORD result = WaitFor(0, nullptr, false, ms, alertable, nullptr, nullptr);
    return result == WAIT_IO_COMPLETION ? result : 0;
}
