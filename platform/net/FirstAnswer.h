#pragma once

#include <atomic>
#include <functional>

struct addrinfo;

// Connects to the first of a host's addresses that answers, and is wanted; -1: none does, or isAborted. Readable, wake
// has it look at that. The socket doesn't block.
int ConnectToFirst(
    const addrinfo* addresses, int timeoutMs, int wake, const std::atomic<bool>& isAborted,
    const std::function<bool(int socket)>& isWanted = [](int) { return true; });
