#include "platform/kernel/Main.h"
#include "platform/kernel/Stacks.h"
#include "platform/kernel/Wait.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <malloc.h>
#include <new>
#include <pthread.h>
#include <sys/resource.h>
#include <system_error>
#include <unistd.h>

namespace {

struct Arguments {
    int argc;
    char** argv;
};

constexpr char kNoMemory[] = "There is not enough memory.\n";
constexpr char kNoThread[] = "This machine has no thread left for the program: end others, or raise \"ulimit -u\".\n";

std::terminate_handler s_abort;

// Null: it lacks nothing that the machine could have.
const char* WhatIsLacking()
{
    try {
        if (std::current_exception())
            throw;
    } catch (const std::bad_alloc&) {
        return kNoMemory;
    } catch (const std::system_error& error) {
        if (error.code() == std::errc::resource_unavailable_try_again)
            return kNoThread;
        if (error.code() == std::errc::not_enough_memory)
            return kNoMemory;
    } catch (...) {
    }
    return nullptr;
}

// Some parts can't do without memory, above all as the program starts. That is no crash.
void OnUncaughtException()
{
    const char* const text = WhatIsLacking();
    if (!text)
        s_abort();
    (void)!write(STDERR_FILENO, text, strlen(text));
    _exit(1);
}

void* RunMain(void* context)
{
    CurrentThread(); // from here on its faults are handled on a stack of their own
    const Arguments& arguments = *static_cast<Arguments*>(context);
    std::exit(PlatformMain(arguments.argc, arguments.argv));
}

} // namespace

void HideAddresses(int argc, char** argv)
{
    for (int i = 1; i < argc; i++) {
        char* const login = strchr(argv[i], '@') ? strstr(argv[i], "://") : nullptr;
        if (char* const rest = login ? login : strchr(argv[i], '?'))
            memset(rest, 0, strlen(rest));
    }
}

// Left to itself, the allocator soon keeps what large blocks lay in: each thread that once decoded a
// film or took a picture of the screen would hold on to many megabytes.
static void GiveBackLargeBlocks()
{
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
    mallopt(M_TRIM_THRESHOLD, 1 << 20);
}

// Each film and each line to a server takes one, and desktops let programs have 1024 until they ask for more.
static void AskForFiles()
{
    constexpr rlim_t kEnough = 65536;
    rlimit files = {};
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = std::max(files.rlim_cur, std::min(files.rlim_max, kEnough));
    setrlimit(RLIMIT_NOFILE, &files);
}

int main(int argc, char** argv)
{
    GiveBackLargeBlocks();
    AskForFiles();
    s_abort = std::set_terminate(OnUncaughtException);
    // Writing to a server or a display that has gone, or more than files may hold, is to fail in the call, not end
    // the program.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
    Arguments arguments { argc, argv };
    pthread_t thread;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    char* stack = ReserveStack(kFirstStackSize);
    if (!stack || pthread_attr_setstack(&attributes, stack, kFirstStackSize) != 0
        || pthread_create(&thread, &attributes, RunMain, &arguments) != 0) {
        std::fputs(stack ? kNoThread : kNoMemory, stderr);
        return 1;
    }

    // Signals belong to the program's threads; this one only waits.
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);
    pthread_join(thread, nullptr);
    return 0;
}
