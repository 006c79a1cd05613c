#include "net/WinsockSession.h"

#include "runtime/PlayerTrace.h"

#include <mutex>
#include <winsock2.h>

namespace {

enum class State { notStarted, started, failed };

std::mutex s_lock; // guards the state
State s_state = State::notStarted;

} // namespace

bool WinsockSession::Start()
{
    const std::lock_guard guard(s_lock);
    if (s_state != State::notStarted)
        return s_state == State::started;
    constexpr WORD kVersion = MAKEWORD(2, 2);
    WSADATA data = {};
    const bool isThere = WSAStartup(kVersion, &data) == 0;
    if (isThere && data.wVersion != kVersion) {
        TraceAssert();
        WSACleanup();
    }
    s_state = isThere && data.wVersion == kVersion ? State::started : State::failed;
    return s_state == State::started;
}

void WinsockSession::Release()
{
    const std::lock_guard guard(s_lock);
    if (s_state == State::started)
        WSACleanup();
    s_state = State::notStarted;
}
