#pragma once

#include <atomic>
#include <cstdint>
#include <winsock2.h>

// Lets other threads wake one that waits for its sockets.
//
// A thread that has something for it queues that first and calls Wake then. While the thread is at
// work, the call only keeps its next wait from beginning, so nothing is ever left lying, and many
// calls cost it one round.
class SocketWake {
public:
    SocketWake();
    ~SocketWake();
    SocketWake(const SocketWake&) = delete;
    SocketWake& operator=(const SocketWake&) = delete;

    void Wake(); // any thread

    // WSAPoll for that one thread. Once woken, it answers 0, as when the time is out.
    static constexpr ULONG kMaxSockets = 2;
    int Poll(WSAPOLLFD* sockets, ULONG count, uint32_t timeoutMs);

private:
    enum class State { atWork, waits, called };

    std::atomic<State> m_state = State::atWork;
    const SOCKET m_signal;
};
