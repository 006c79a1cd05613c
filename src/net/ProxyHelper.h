#pragma once

#include "memory/CharString.h"

#include <cstdint>

struct CrackedURL;

struct ProxyServer {
    CharString host;
    uint16_t port = 0;
    CharString user; // for the proxy alone, never in a log
    CharString password;
};

struct ProxyHelper {
    // The proxy that the user has set for an address; false for a direct connection. This
    // machine is always reached directly.
    static bool FindProxy(const CrackedURL& url, ProxyServer& out);

    // "http=a:80;https=user:password@b:81", or one address for all schemes.
    static bool ChooseProxy(const char* list, const char* scheme, ProxyServer& out);
    // Whether a list such as "a.org;*.b.org;10.0.0.0/8" names the host.
    static bool IsBypassed(const char* list, const char* host);
};
