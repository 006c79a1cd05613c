#include "platform/kernel/Main.h"
#include "platform/kernel/Stacks.h"
#include "platform/kernel/Wait.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <pthread.h>

namespace {

struct Arguments {
    int argc;
    char** argv;
};

void* RunMain(void* context)
{
    CurrentThread(); // from here on its faults are handled on a stack of their own
    const Arguments& arguments = *static_cast<Arguments*>(context);
    std::exit(PlatformMain(arguments.argc, arguments.argv));
}

} // namespace

int main(int argc, char** argv)
{
    Arguments arguments { argc, argv };
    pthread_t thread;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    char* stack = ReserveStack(kFirstStackSize);
    if (!stack || pthread_attr_setstack(&attributes, stack, kFirstStackSize) != 0
        || pthread_create(&thread, &attributes, RunMain, &arguments) != 0) {
        std::perror("first thread");
        return 1;
    }

    // Signals belong to the program's threads; this one only waits.
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);
    pthread_join(thread, nullptr);
    return 0;
}
