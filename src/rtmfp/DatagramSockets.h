#pragma once

#include "rtmfp/RtmfpEndpoint.h"

#include <vector>
#include <winsock2.h>

class SocketWake;

// The sockets of an endpoint, one for each kind of address that the machine has. One thread
// uses them.
class DatagramSockets {
public:
    DatagramSockets() = default;
    ~DatagramSockets();
    DatagramSockets(const DatagramSockets&) = delete;
    DatagramSockets& operator=(const DatagramSockets&) = delete;

    bool Open(); // on ports that are free
    void Send(const RtmfpEndpoint::Datagram& datagram) const;
    // Hands on what has come, not more than a good deal at once.
    void ReceiveInto(RtmfpEndpoint& endpoint) const;
    bool Wait(uint32_t ms, SocketWake& wake) const; // true: something has come

    // Where others may reach this machine: first from that address, then on all its networks.
    std::vector<RtmfpAddress> PlacesFacing(const RtmfpAddress& other) const;

private:
    RtmfpAddress PlaceFacing(const RtmfpAddress& other) const; // without a port when there is none

    SOCKET m_sockets[2] = { INVALID_SOCKET, INVALID_SOCKET }; // IPv4 and IPv6
};

// An address as the system wants it.
struct SystemAddress {
    explicit SystemAddress(const RtmfpAddress& from);
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&v6); }

    union {
        sockaddr_in6 v6 = {};
        sockaddr_in v4;
    };
    int length;
};

RtmfpAddress AddressOf(const sockaddr* address);
std::string TextOf(const RtmfpAddress& address); // with its port
bool ReadAddressText(const std::string& text, RtmfpAddress& address);
