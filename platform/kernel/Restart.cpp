/*
 * Keeps a ready command line with which the program can be started again after a crash.
 * Registering does all the work that allocates, and RestartAfterCrash() only forks and executes.
 * The command changes hands by atomic exchange, so whoever takes the pointer out is its only
 * owner.
 */
#include "platform/kernel/Restart.h"

#include "apprestart.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <ctime>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// Made before the crash, since a signal handler can't allocate.
struct Command {
    std::vector<std::string> words;
    std::vector<char*> arguments; // as execv wants them
};

std::atomic<const Command*> s_command;

// The monotonic clock doesn't jump when somebody sets the time.
time_t SecondsNow()
{
    timespec now = {};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

const time_t s_start = SecondsNow();

} // namespace

HRESULT WINAPI RegisterApplicationRestart(LPCWSTR arguments, DWORD)
{
    constexpr size_t kMost = 1024;
    const std::string text = ToUtf8(arguments ? arguments : u"");
    if (text.size() > kMost)
        return E_INVALIDARG;
    auto* const command = new Command { { ProgramPath() }, {} };
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find(' ', start), text.size());
        command->words.push_back(text.substr(start, end - start));
        start = end + 1;
    }
    // The pointers are taken only when all words are in, because a growing vector moves its
    // strings.
    for (std::string& word : command->words)
        command->arguments.push_back(word.data());
    command->arguments.push_back(nullptr);
    delete s_command.exchange(command);
    WatchForFaults();
    return S_OK;
}

HRESULT WINAPI UnregisterApplicationRestart()
{
    delete s_command.exchange(nullptr);
    return S_OK;
}

void RestartAfterCrash(int shortestRunSeconds)
{
    // Only the thread that takes it out has it.
    const Command* const command = s_command.exchange(nullptr);
    // A program that crashes soon after its start is not started again, which would otherwise go
    // on in a circle.
    if (command && SecondsNow() - s_start >= shortestRunSeconds && _Fork() == 0) {
        // The new program would inherit that the signal is blocked.
        sigset_t none;
        sigemptyset(&none);
        sigprocmask(SIG_SETMASK, &none, nullptr);
        execv(command->arguments[0], command->arguments.data());
        // When execv fails, the child must not return into the crashed program's handler.
        _exit(127);
    }
    s_command = command;
}
