// Requests to end the program: from the system, as it shuts down or the user logs out, and from
// a terminal.

#include "winbase.h"
#include "wincon.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <semaphore.h>
#include <unistd.h>

namespace {

constexpr struct Request {
    int signal;
    DWORD event;
} kRequests[] = { { SIGINT, CTRL_C_EVENT }, { SIGHUP, CTRL_CLOSE_EVENT }, { SIGTERM, CTRL_SHUTDOWN_EVENT } };

std::atomic<PHANDLER_ROUTINE> s_handler;
std::atomic<int> s_signal; // that came last
sem_t s_asked;

void OnSignal(int signal)
{
    const int error = errno;
    s_signal = signal;
    sem_post(&s_asked);
    errno = error;
}

DWORD WINAPI TellHandler(void*)
{
    for (;;) {
        while (sem_wait(&s_asked) != 0) { }
        const int signal = s_signal;
        if (s_handler.load()(std::ranges::find(kRequests, signal, &Request::signal)->event))
            continue;
        std::signal(signal, SIG_DFL);
        kill(getpid(), signal);
    }
}

} // namespace

// A signal that was ignored when the program was started stays so.
BOOL WINAPI SetConsoleCtrlHandler(PHANDLER_ROUTINE handler, BOOL)
{
    if (!s_handler.exchange(handler)) {
        sem_init(&s_asked, 0, 0);
        const HANDLE thread = CreateThread(nullptr, 0, TellHandler, nullptr, 0, nullptr);
        if (!thread) {
            s_handler = nullptr; // signals end the program as if it had none
            return FALSE;
        }
        CloseHandle(thread);
    }
    for (const Request& request : kRequests) {
        struct sigaction action { };
        if (sigaction(request.signal, nullptr, &action) != 0 || action.sa_handler != SIG_DFL)
            continue;
        action.sa_handler = OnSignal;
        action.sa_flags = SA_RESTART;
        sigaction(request.signal, &action, nullptr);
    }
    return TRUE;
}
