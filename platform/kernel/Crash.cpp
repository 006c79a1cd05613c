#include "platform/kernel/MachineContext.h"
#include "platform/kernel/Restart.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

namespace {

constexpr int kSignals[] = { SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT };

std::atomic<LPTOP_LEVEL_EXCEPTION_FILTER> s_filter;
std::atomic<pid_t> s_reporter; // the thread whose fault ends the process

void Describe(int signal, const siginfo_t& info, const CONTEXT& context, EXCEPTION_RECORD& record)
{
    record = {};
    record.ExceptionAddress = reinterpret_cast<PVOID>(context.Rip);
    switch (signal) {
    case SIGSEGV:
    case SIGBUS:
        record.ExceptionCode = signal == SIGSEGV ? EXCEPTION_ACCESS_VIOLATION : EXCEPTION_IN_PAGE_ERROR;
        record.NumberParameters = 2;
        record.ExceptionInformation[1] = reinterpret_cast<ULONG_PTR>(info.si_addr);
        break;
    case SIGILL:
        record.ExceptionCode = EXCEPTION_ILLEGAL_INSTRUCTION;
        break;
    case SIGFPE:
        record.ExceptionCode
            = info.si_code == FPE_INTDIV ? EXCEPTION_INT_DIVIDE_BY_ZERO : EXCEPTION_FLT_INVALID_OPERATION;
        break;
    default:
        record.ExceptionCode = STATUS_FATAL_APP_EXIT;
    }
}

// False when this thread is already reporting: the filter itself has failed. A
// second thread that fails waits for the end of the process.
bool BecomeReporter()
{
    pid_t reporter = 0;
    if (s_reporter.compare_exchange_strong(reporter, gettid()))
        return true;
    while (reporter != gettid())
        pause();
    return false;
}

LONG CallFilter(EXCEPTION_RECORD& record, CONTEXT& context)
{
    const LPTOP_LEVEL_EXCEPTION_FILTER filter = s_filter;
    EXCEPTION_POINTERS exception { &record, &context };
    if (!filter)
        return EXCEPTION_CONTINUE_SEARCH;
    // The fault may have left a lock held that the filter waits for, such as malloc's.
    alarm(30);
    const LONG answer = filter(&exception);
    alarm(0);
    return answer;
}

void OnFault(int signal, siginfo_t* info, void* registers)
{
    if (BecomeReporter()) {
        CONTEXT context;
        EXCEPTION_RECORD record;
        FillContext(*static_cast<ucontext_t*>(registers), context);
        Describe(signal, *info, context, record);
        CallFilter(record, context);
        RestartAfterCrash();
    }
    // Back there the instruction fails again, and the system does what it always does.
    std::signal(signal, SIG_DFL);
    if (info->si_code <= 0)
        raise(signal); // sent by a program, so it would not come by itself
}

} // namespace

void WatchForFaults()
{
    for (const int signal : kSignals) {
        struct sigaction current;
        if (sigaction(signal, nullptr, &current) != 0 || current.sa_flags & SA_SIGINFO || current.sa_handler != SIG_DFL)
            continue; // ours already, or a sanitizer's
        struct sigaction action { };
        action.sa_sigaction = OnFault;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK;
        sigaction(signal, &action, nullptr);
    }
}

LPTOP_LEVEL_EXCEPTION_FILTER WINAPI SetUnhandledExceptionFilter(LPTOP_LEVEL_EXCEPTION_FILTER filter)
{
    WatchForFaults();
    return s_filter.exchange(filter);
}

// No handler of the program's own stands in the way, so the exception is unhandled.
void WINAPI RaiseException(DWORD code, DWORD flags, DWORD count, const ULONG_PTR* arguments)
{
    ucontext_t registers;
    getcontext(&registers);
    CONTEXT context;
    FillContext(registers, context);
    EXCEPTION_RECORD record {};
    record.ExceptionCode = code;
    record.ExceptionFlags = flags;
    record.ExceptionAddress = __builtin_return_address(0);
    record.NumberParameters = arguments ? std::min(count, EXCEPTION_MAXIMUM_PARAMETERS) : 0;
    for (DWORD i = 0; i < record.NumberParameters; i++)
        record.ExceptionInformation[i] = arguments[i];
    if (BecomeReporter()) {
        const LONG answer = CallFilter(record, context);
        if (answer == EXCEPTION_CONTINUE_EXECUTION && !(flags & EXCEPTION_NONCONTINUABLE)) {
            s_reporter = 0;
            return;
        }
        RestartAfterCrash();
    }
    std::signal(SIGABRT, SIG_DFL);
    std::abort();
}

void WINAPI OutputDebugStringA(LPCSTR text)
{
    fputs(text, stderr);
}
