#pragma once

#include "windef.h"

#include <mutex>

// What the other parts of the platform need to wait like the kernel does.
//
// One lock guards everything that can be waited for. ready() and whatever it
// reads run under it, so a thread that changes such state does so under
// WaitLock() or calls Wake() afterwards; no wake-up is lost then.

// One of each thread. The memory of an ended thread's record stays valid and
// serves a later thread, so a late Wake() only asks ready() once too often.
struct ThreadRecord {
    DWORD id = 0; // as GetCurrentThreadId(); 0 when the thread has ended

    // The desktop part's message queue of the thread, with what frees it when
    // the thread ends (called on that thread, without the lock).
    void* desktop = nullptr;
    void (*endDesktop)(void* desktop) = nullptr;
};

ThreadRecord* CurrentThread();

// The record of a running thread; null when there is none. Call it under
// WaitLock(), and use the record under the same hold.
ThreadRecord* FindThread(DWORD threadId);

std::mutex& WaitLock();

// Waits for one or all of the handles, for APCs (when alertable), or until
// ready() holds. Answers the index of the handle, 0x80 + index for an abandoned
// mutex, count for ready(), 192 when an APC ran, 258 when the time was over,
// -1 for a bad handle. ready() may take no lock under which any thread calls Wake().
DWORD WaitFor(DWORD count, const HANDLE* handles, bool all, DWORD ms, bool alertable, bool (*ready)(void* context),
    void* context);

// Lets a waiting thread ask ready() again. Not to be called under WaitLock().
void Wake(ThreadRecord* thread);
