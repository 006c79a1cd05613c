#include "platform/kernel/Stacks.h"
#include "platform/kernel/Text.h"
#include "platform/kernel/Waitable.h"
#include "processthreadsapi.h"

#include <algorithm>
#include <csetjmp>
#include <csignal>
#include <fstream>
#include <pthread.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>
#include <vector>

namespace {

// Pseudo handles of the caller's own process and thread.
const HANDLE kCurrentProcess = INVALID_HANDLE_VALUE;
const HANDLE kCurrentThread = reinterpret_cast<HANDLE>(LONG_PTR(-2));

thread_local ThreadState* t_current;

struct Started {
    pthread_t thread;
    char* stack;
    size_t stackSize;
};

// Guarded by WaitLock(), apart from key.
struct ThreadList {
    std::vector<ThreadState*> all; // those of ended threads too, for later threads
    std::vector<Started> started;  // by CreateThread(), and not yet joined
    std::vector<char*> freeStacks; // of kStackSize bytes
    pthread_key_t key;

    ThreadList() { pthread_key_create(&key, EndThread); }
    static void EndThread(void* context);
};

ThreadList& Threads()
{
    static ThreadList* threads = new ThreadList;
    return *threads;
}

// An overflown stack cannot serve the handler of its own fault. Sanitizers bring
// a stack of their own.
void UseSignalStack(ThreadState& thread)
{
    stack_t current;
    if (sigaltstack(nullptr, &current) != 0 || !(current.ss_flags & SS_DISABLE))
        return;
    constexpr size_t kSize = 256 << 10;
    if (!thread.signalStack) {
        void* memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        thread.signalStack = memory == MAP_FAILED ? nullptr : memory;
    }
    const stack_t own { thread.signalStack, 0, kSize };
    if (thread.signalStack)
        sigaltstack(&own, nullptr);
}

// The next thread with this record uses the memory.
void LeaveSignalStack(const ThreadState& thread)
{
    stack_t current;
    const stack_t none { nullptr, SS_DISABLE, 0 };
    if (sigaltstack(nullptr, &current) == 0 && current.ss_sp == thread.signalStack && thread.signalStack)
        sigaltstack(&none, nullptr);
}

// Runs after the destructors of the thread's own variables: threads that wait for its end find all
// of them done.
void ThreadList::EndThread(void* context)
{
    ThreadState& thread = *static_cast<ThreadState*>(context);
    if (!thread.isEnding) {
        thread.isEnding = true;
        if (thread.desktop)
            thread.endDesktop(std::exchange(thread.desktop, nullptr));
        // The next round comes after the destructors of all other keys.
        pthread_setspecific(Threads().key, &thread);
        return;
    }
    LeaveSignalStack(thread);
    ObjectRef<ThreadObject> object;
    std::lock_guard hold(WaitLock());
    while (thread.firstOwned)
        thread.firstOwned->Abandon();
    thread.id = 0;
    thread.apcs.clear();
    std::swap(object, thread.object);
    object->exitCode = thread.exitCode;
    object->state = nullptr;
    object->WakeWaiters();
    t_current = nullptr;
}

// A thread is joined once it is gone, and only then is its stack free.
void JoinEndedThreads(ThreadList& threads)
{
    std::erase_if(threads.started, [&](const Started& started) {
        if (pthread_tryjoin_np(started.thread, nullptr) != 0)
            return false;
        if (started.stackSize == kStackSize) {
            UnpoisonStack(started.stack);
            threads.freeStacks.push_back(started.stack);
        } else {
            ReleaseStack(started.stack);
        }
        return true;
    });
}

char* TakeStack(ThreadList& threads, size_t size)
{
    if (size != kStackSize || threads.freeStacks.empty())
        return ReserveStack(size);
    char* stack = threads.freeStacks.back();
    threads.freeStacks.pop_back();
    return stack;
}

struct StartInfo {
    LPTHREAD_START_ROUTINE routine;
    LPVOID parameter;
    ObjectRef<ThreadObject> object; // what the handle leads to
    DWORD id = 0;                   // filled in by the new thread
    std::condition_variable started;
};

void* RunThread(void* context)
{
    StartInfo& info = *static_cast<StartInfo*>(context);
    const LPTHREAD_START_ROUTINE routine = info.routine;
    const LPVOID parameter = info.parameter;
    ThreadState& self = CurrentThreadState();
    {
        std::lock_guard hold(WaitLock());
        self.object = info.object;
        self.object->state = &self;
        info.id = self.id;
        info.started.notify_one(); // info goes as soon as the lock is free
    }
    std::jmp_buf exitJump;
    self.exitJump = &exitJump;
    if (setjmp(exitJump) == 0)
        self.exitCode = routine(parameter);
    self.exitJump = nullptr;
    return nullptr;
}

int NiceValue(int priority)
{
    return priority >= THREAD_PRIORITY_TIME_CRITICAL ? -15 : -5 * priority;
}

} // namespace

ThreadState& CurrentThreadState()
{
    if (t_current)
        return *t_current;
    ThreadList& threads = Threads();
    std::lock_guard hold(WaitLock());
    const auto unused = std::find_if(threads.all.begin(), threads.all.end(), [](ThreadState* t) { return t->id == 0; });
    if (unused != threads.all.end())
        t_current = *unused;
    else
        threads.all.push_back(t_current = new ThreadState);
    t_current->id = DWORD(gettid());
    t_current->exitCode = 0;
    t_current->isEnding = false;
    t_current->object = ObjectRef<ThreadObject>(new ThreadObject(t_current));
    pthread_setspecific(threads.key, t_current);
    UseSignalStack(*t_current);
    return *t_current;
}

ThreadRecord* CurrentThread()
{
    return &CurrentThreadState();
}

ThreadRecord* FindThread(DWORD threadId)
{
    for (ThreadState* thread : Threads().all) {
        if (thread->id == threadId && threadId)
            return thread;
    }
    return nullptr;
}

ObjectRef<WaitableObject> FindWaitable(HANDLE handle)
{
    if (handle == kCurrentThread) {
        ThreadObject* self = CurrentThreadState().object.Get();
        self->AddRef();
        return ObjectRef<WaitableObject>(self);
    }
    ObjectRef<HandleObject> object = FindObject(handle);
    if (!object)
        return {};
    if (object->Kind() > ObjectKind::Process) {
        SetLastError(ERROR_INVALID_HANDLE);
        return {};
    }
    object->AddRef();
    return ObjectRef<WaitableObject>(static_cast<WaitableObject*>(object.Get()));
}

HANDLE WINAPI CreateThread(
    LPSECURITY_ATTRIBUTES, SIZE_T stackSize, LPTHREAD_START_ROUTINE start, LPVOID parameter, DWORD, LPDWORD threadId)
{
    // The handle first: a thread that runs can't be taken back for want of one.
    StartInfo info { start, parameter, ObjectRef(new ThreadObject(nullptr)) };
    info.object->AddRef();
    const HANDLE handle = AddHandle(info.object.Get());
    if (!handle)
        return nullptr;

    ThreadList& threads = Threads();
    std::unique_lock hold(WaitLock());
    JoinEndedThreads(threads);

    stackSize = std::max<size_t>(stackSize, kStackSize);
    char* stack = TakeStack(threads, stackSize);
    pthread_t thread;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    const bool started = stack && pthread_attr_setstack(&attributes, stack, stackSize) == 0
        && pthread_create(&thread, &attributes, RunThread, &info) == 0;
    pthread_attr_destroy(&attributes);
    if (!started) {
        if (stack)
            ReleaseStack(stack);
        CloseHandle(handle);
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    threads.started.push_back({ thread, stack, stackSize });
    info.started.wait(hold, [&] { return info.id != 0; });
    hold.unlock();

    if (threadId)
        *threadId = info.id;
    return handle;
}

HANDLE WINAPI OpenThread(DWORD, BOOL, DWORD threadId)
{
    ObjectRef<ThreadObject> object;
    {
        std::lock_guard hold(WaitLock());
        if (ThreadRecord* thread = FindThread(threadId))
            object = static_cast<ThreadState*>(thread)->object;
    }
    if (!object) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    object->AddRef();
    return AddHandle(object.Get());
}

void WINAPI ExitThread(DWORD exitCode)
{
    ThreadState& self = CurrentThreadState();
    self.exitCode = exitCode;
    if (self.exitJump)
        std::longjmp(*self.exitJump, 1);
    pthread_exit(nullptr);
}

BOOL WINAPI GetExitCodeThread(HANDLE thread, LPDWORD exitCode)
{
    const ObjectRef<ThreadObject> object = FindObject<ThreadObject>(thread);
    if (!object)
        return FALSE;
    std::lock_guard hold(WaitLock());
    *exitCode = object->exitCode;
    return TRUE;
}

static ObjectRef<WaitableObject> FindThread(HANDLE thread)
{
    ObjectRef<WaitableObject> object = FindWaitable(thread);
    if (object && object->Kind() != ObjectKind::Thread) {
        SetLastError(ERROR_INVALID_HANDLE);
        return {};
    }
    return object;
}

BOOL WINAPI SetThreadPriority(HANDLE thread, int priority)
{
    const ObjectRef<WaitableObject> object = FindThread(thread);
    if (!object)
        return FALSE;
    std::lock_guard hold(WaitLock());
    const ThreadState* state = static_cast<ThreadObject&>(*object).state;
    // Only the administrator may go above the normal priority; a thread that stays there works all the same.
    if (state)
        setpriority(PRIO_PROCESS, state->id, NiceValue(priority));
    return TRUE;
}

HRESULT WINAPI SetThreadDescription(HANDLE thread, LPCWSTR description)
{
    const ObjectRef<WaitableObject> object = FindThread(thread);
    if (!object)
        return E_INVALIDARG;
    std::lock_guard hold(WaitLock());
    const ThreadState* state = static_cast<ThreadObject&>(*object).state;
    if (state) {
        std::ofstream name("/proc/self/task/" + std::to_string(state->id) + "/comm");
        name << ToUtf8(description);
    }
    return S_OK;
}

DWORD_PTR WINAPI SetThreadAffinityMask(HANDLE thread, DWORD_PTR mask)
{
    const ObjectRef<WaitableObject> object = FindThread(thread);
    if (!object)
        return 0;
    std::lock_guard hold(WaitLock());
    const ThreadState* state = static_cast<ThreadObject&>(*object).state;
    cpu_set_t before, wanted;
    CPU_ZERO(&wanted);
    DWORD_PTR maskBefore = 0;
    if (state && sched_getaffinity(pid_t(state->id), sizeof before, &before) == 0) {
        for (int i = 0; i < int(sizeof mask * 8); i++) {
            maskBefore |= DWORD_PTR(CPU_ISSET(i, &before) != 0) << i;
            if (mask >> i & 1)
                CPU_SET(i, &wanted);
        }
        if (sched_setaffinity(pid_t(state->id), sizeof wanted, &wanted) == 0)
            return maskBefore;
    }
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
}

DWORD WINAPI GetCurrentThreadId()
{
    return CurrentThreadState().id;
}

HANDLE WINAPI GetCurrentThread()
{
    return kCurrentThread;
}

HANDLE WINAPI GetCurrentProcess()
{
    return kCurrentProcess;
}

DWORD WINAPI GetCurrentProcessId()
{
    return DWORD(getpid());
}

DWORD WINAPI QueueUserAPC(PAPCFUNC apc, HANDLE thread, ULONG_PTR data)
{
    const ObjectRef<WaitableObject> object = FindWaitable(thread);
    if (!object)
        return 0;
    if (object->Kind() != ObjectKind::Thread) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    std::lock_guard hold(WaitLock());
    ThreadState* state = static_cast<ThreadObject&>(*object).state;
    if (!state) {
        SetLastError(ERROR_GEN_FAILURE); // it has ended
        return 0;
    }
    state->apcs.push_back({ apc, data });
    state->condition.notify_one();
    return 1;
}

DWORD WINAPI TlsAlloc()
{
    pthread_key_t key;
    if (pthread_key_create(&key, nullptr) != 0) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return TLS_OUT_OF_INDEXES;
    }
    return key;
}

BOOL WINAPI TlsFree(DWORD index)
{
    if (pthread_key_delete(index) == 0)
        return TRUE;
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
}

LPVOID WINAPI TlsGetValue(DWORD index)
{
    SetLastError(ERROR_SUCCESS);
    return pthread_getspecific(index);
}

BOOL WINAPI TlsSetValue(DWORD index, LPVOID value)
{
    if (pthread_setspecific(index, value) == 0)
        return TRUE;
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
}
