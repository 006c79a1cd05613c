#include "net/SocketWake.h"

#include "net/WinsockSession.h"

#include <SocketSignal.h>
#include <algorithm>

SocketWake::SocketWake()
    : m_signal(WinsockSession::Start() ? OpenSocketSignal() : INVALID_SOCKET)
{
}

SocketWake::~SocketWake()
{
    if (m_signal != INVALID_SOCKET)
        closesocket(m_signal);
}

void SocketWake::Wake()
{
    if (m_state.exchange(State::called) == State::waits && m_signal != INVALID_SOCKET)
        SetSocketSignal(m_signal);
}

int SocketWake::Poll(WSAPOLLFD* sockets, ULONG count, uint32_t timeoutMs)
{
    constexpr uint32_t kDeafMs = 5; // without a signal it has to look by itself
    const bool isDeaf = m_signal == INVALID_SOCKET;
    WSAPOLLFD waits[kMaxSockets + 1];
    std::copy_n(sockets, count, waits);
    waits[count] = { m_signal, POLLIN, 0 };

    State expected = State::atWork;
    if (!m_state.compare_exchange_strong(expected, State::waits))
        timeoutMs = 0;
    const uint32_t mostMs = isDeaf ? kDeafMs : 0x7fffffff;
    int ready = WSAPoll(waits, count + !isDeaf, INT(std::min(timeoutMs, mostMs)));
    m_state.exchange(State::atWork); // in one step: what was queued before a call is seen after it

    // A call that saw the wait end may set the signal only later. Then the next wait is in vain.
    if (ready > 0 && waits[count].revents) {
        ClearSocketSignal(m_signal);
        ready--;
    }
    std::copy_n(waits, count, sockets);
    return ready;
}
