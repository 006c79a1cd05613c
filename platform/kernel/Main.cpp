#include "platform/kernel/Main.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

struct Arguments {
    int argc;
    char** argv;
};

void* RunMain(void* context)
{
    const Arguments& arguments = *static_cast<Arguments*>(context);
    std::exit(PlatformMain(arguments.argc, arguments.argv));
}

[[noreturn]] void Fail(const char* what)
{
    std::perror(what);
    std::_Exit(1);
}

} // namespace

int main(int argc, char** argv)
{
#ifdef HOUSE_CHECKED
    constexpr size_t kStackSize = 16 << 20;
#else
    constexpr size_t kStackSize = 8 << 20;
#endif
    const size_t guard = size_t(sysconf(_SC_PAGESIZE));
    char* stack = static_cast<char*>(mmap(nullptr, kStackSize + guard, PROT_READ | PROT_WRITE,
        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_32BIT, -1, 0));
    if (stack == MAP_FAILED || mprotect(stack, guard, PROT_NONE) != 0)
        Fail("stack");

    Arguments arguments { argc, argv };
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstack(&attributes, stack + guard, kStackSize);
    pthread_t thread;
    if (pthread_create(&thread, &attributes, RunMain, &arguments) != 0)
        Fail("thread");

    // Signals belong to the program's threads; this one only waits.
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);
    pthread_join(thread, nullptr);
    return 0;
}
