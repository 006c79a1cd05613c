#pragma once

#include <array>
#include <cstdint>
#include <string>

// How a tunnel's requests look.
struct TunnelOptions {
    std::string contentType; // empty, or not fit for a header: the usual one
    bool combinePackets = true;
    bool isSecure = false;  // over TLS
    std::string asker = {}; // see HttpConnection
};

// How a connection gets past the network's own servers.
enum class ProxyUse {
    none,
    connect,     // asks the user's proxy for a way through, when there is one
    connectOnly, // goes no other way
};

// What a connection is to do. It keeps its own copy.
struct RtmpConnectParams {
    std::string host;
    int port = -1;    // the protocol's usual one
    int protocol = 1; // a NetConnectionIO::Protocol
    TunnelOptions tunnel;
    ProxyUse proxyUse = ProxyUse::none;

    // Over datagrams.
    std::array<uint8_t, 16> startupKey = {};

    // Looking for a proxy.
    std::string uri;
    int zpadZone = -1; // none: nobody is asked
    uint16_t zpadPort = 67;
    bool zpadOnly = false; // without one there is no connection
    int zpadWait = 100;    // ms
};
