#include "platform/kernel/Main.h"
#include "memory/PageHeap.h"
#include "tools/meetingserver/MeetingServer.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static constexpr int kUsualPort = 1935;

int PlatformMain(int argc, char** argv)
{
    const int port = argc == 2 && isdigit(argv[1][0]) ? atoi(argv[1]) : argc == 2 ? -1 : kUsualPort;
    if (argc > 2 || port < 0 || port > 65535) {
        printf("meetingserver [PORT]: a server for trying out meetings, on port %d when none is named, on a free one "
               "for 0.\n"
               "Only programs on this machine reach it. It asks nobody for a password and keeps\n"
               "nothing: don't hold real meetings on it.\n",
            kUsualPort);
        return argc == 2 && strcmp(argv[1], "--help") == 0 ? 0 : 2;
    }
    PageHeap::Create();
    MeetingServer server { uint16_t(port) };
    if (!server.Port()) {
        fprintf(stderr, "Port %d is taken.\n", port);
        return 1;
    }
    printf("rtmp://localhost:%d\n", server.Port());
    fflush(stdout);
    server.Run();
    return 0;
}
