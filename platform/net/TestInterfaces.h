#pragma once

#include <arpa/inet.h>
#include <cstring>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

// Networks for tests that change them.

inline void ChangeInterface(unsigned long what, ifreq request)
{
    const int plain = ::socket(AF_INET, SOCK_DGRAM, 0);
    EXPECT_EQ(ioctl(plain, what, &request), 0);
    close(plain);
}

// From now on the calling thread has one of its own, in which this machine is 127.0.0.1. False: not
// allowed here.
inline bool EnterOwnNetwork()
{
    if (unshare(CLONE_NEWNET) != 0)
        return false;
    ifreq request = { { "lo" }, {} };
    request.ifr_flags = IFF_UP;
    ChangeInterface(SIOCSIFFLAGS, request);
    return true;
}

// The interface "lo", and "lo:1" and so on for further addresses.
inline void SetInterfaceAddress(const char* name, const char* text)
{
    ifreq request = {};
    strcpy(request.ifr_name, name);
    auto& address = reinterpret_cast<sockaddr_in&>(request.ifr_addr);
    address.sin_family = AF_INET;
    inet_pton(AF_INET, text, &address.sin_addr);
    ChangeInterface(SIOCSIFADDR, request);
}
