#pragma once

#include "tools/testkit/VirtualScreen.h"

// The bus of a session, for as long as it lives.
class SessionBus {
public:
    SessionBus()
    {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            abort();
        m_process = Spawn({ "sh", "-c", "exec dbus-daemon --session --nofork --print-address=3 >/dev/null" }, ends[1]);
        close(ends[1]);
        std::string address;
        for (char letter; read(ends[0], &letter, 1) == 1 && letter != '\n';)
            address += letter;
        close(ends[0]);
        setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
    }
    ~SessionBus()
    {
        kill(m_process, SIGTERM);
        waitpid(m_process, nullptr, 0);
        unsetenv("DBUS_SESSION_BUS_ADDRESS");
    }

private:
    pid_t m_process;
};
