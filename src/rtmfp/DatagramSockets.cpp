#include "rtmfp/DatagramSockets.h"

#include "net/SocketWake.h"
#include "net/WinsockSession.h"
#include "runtime/Clock.h"
#include "runtime/PlatformThread.h"

#include <algorithm>
#include <charconv>

namespace {

SOCKET OpenSocket(const RtmfpAddress& place)
{
    constexpr int kBufferBytes = 1 << 20;
    const SOCKET socket = WSASocketW(place.isIPv6 ? AF_INET6 : AF_INET, SOCK_DGRAM, 0, nullptr, 0, 0);
    if (socket == INVALID_SOCKET)
        return socket;
    DWORD doesNotWait = 1;
    const int on = 1;
    ioctlsocket(socket, FIONBIO, &doesNotWait);
    if (place.isIPv6)
        setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    for (const int option : { SO_RCVBUF, SO_SNDBUF })
        setsockopt(socket, SOL_SOCKET, option, &kBufferBytes, sizeof kBufferBytes);
    const SystemAddress address(place);
    if (bind(socket, address.Get(), address.length) == 0)
        return socket;
    closesocket(socket);
    return INVALID_SOCKET;
}

RtmfpAddress PlaceOf(SOCKET socket)
{
    sockaddr_in6 address = {};
    int length = sizeof address;
    return getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length) == 0
        ? AddressOf(reinterpret_cast<const sockaddr*>(&address))
        : RtmfpAddress();
}

} // namespace

SystemAddress::SystemAddress(const RtmfpAddress& from)
    : length(from.isIPv6 ? sizeof v6 : sizeof v4)
{
    if (from.isIPv6) {
        v6.sin6_family = AF_INET6;
        v6.sin6_port = htons(from.port);
        std::copy_n(from.bytes.data(), 16, v6.sin6_addr.s6_addr);
    } else {
        v4.sin_family = AF_INET;
        v4.sin_port = htons(from.port);
        std::copy_n(from.bytes.data(), 4, reinterpret_cast<uint8_t*>(&v4.sin_addr));
    }
}

RtmfpAddress AddressOf(const sockaddr* address)
{
    RtmfpAddress result;
    if (address->sa_family == AF_INET6) {
        const auto* const v6 = reinterpret_cast<const sockaddr_in6*>(address);
        std::copy_n(v6->sin6_addr.s6_addr, 16, result.bytes.begin());
        result.port = ntohs(v6->sin6_port);
        result.isIPv6 = true;
    } else {
        const auto* const v4 = reinterpret_cast<const sockaddr_in*>(address);
        std::copy_n(reinterpret_cast<const uint8_t*>(&v4->sin_addr), 4, result.bytes.begin());
        result.port = ntohs(v4->sin_port);
    }
    return result;
}

std::string TextOf(const RtmfpAddress& address)
{
    std::string text;
    if (address.isIPv6) {
        for (size_t i = 0; i < 16; i += 2) {
            char group[5];
            const auto end = std::to_chars(group, group + 5, address.bytes[i] << 8 | address.bytes[i + 1], 16);
            text.append(i ? ":" : "[").append(group, end.ptr);
        }
        text += ']';
    } else {
        for (size_t i = 0; i < 4; i++)
            text += (i ? "." : "") + std::to_string(address.bytes[i]);
    }
    return text + ':' + std::to_string(address.port);
}

// Of whole groups only, as TextOf writes them.
bool ReadAddressText(const std::string& text, RtmfpAddress& address)
{
    address = {};
    const char* at = text.data();
    const char* const end = at + text.size();
    address.isIPv6 = text.starts_with('[');
    const auto number = [&](int base, int most, int& value) {
        const auto [next, error] = std::from_chars(at, end, value, base);
        at = next;
        return error == std::errc() && value >= 0 && value <= most;
    };
    const auto skip = [&](char mark) { return at < end && *at++ == mark; };
    int value = 0;
    if (address.isIPv6) {
        for (size_t i = 0; i < 16; i += 2) {
            if (!skip(i ? ':' : '[') || !number(16, 0xFFFF, value))
                return false;
            address.bytes[i] = uint8_t(value >> 8);
            address.bytes[i + 1] = uint8_t(value);
        }
        if (!skip(']'))
            return false;
    } else {
        for (size_t i = 0; i < 4; i++) {
            if ((i && !skip('.')) || !number(10, 255, value))
                return false;
            address.bytes[i] = uint8_t(value);
        }
    }
    const bool isGood = skip(':') && number(10, 0xFFFF, value) && at == end;
    address.port = uint16_t(value);
    return isGood;
}

// --- The sockets

DatagramSockets::~DatagramSockets()
{
    for (const SOCKET socket : m_sockets) {
        if (socket != INVALID_SOCKET)
            closesocket(socket);
    }
}

bool DatagramSockets::Open()
{
    if (!WinsockSession::Start())
        return false;
    m_sockets[0] = OpenSocket({});
    m_sockets[1] = OpenSocket({ {}, 0, true });
    return m_sockets[0] != INVALID_SOCKET || m_sockets[1] != INVALID_SOCKET;
}

void DatagramSockets::Send(const RtmfpEndpoint::Datagram& datagram) const
{
    const SystemAddress to(datagram.to);
    // One that the system doesn't take is as good as lost.
    sendto(m_sockets[datagram.to.isIPv6], datagram.bytes.data(), int(datagram.bytes.size()), 0, to.Get(), to.length);
}

void DatagramSockets::ReceiveInto(RtmfpEndpoint& endpoint) const
{
    constexpr int kMost = 64;
    char buffer[2048];
    for (const SOCKET socket : m_sockets) {
        for (int i = 0; socket != INVALID_SOCKET && i < kMost; i++) {
            sockaddr_in6 from = {};
            int length = sizeof from;
            const int count = recvfrom(socket, buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&from), &length);
            // A refusal of an earlier datagram is told here, too; what waits behind it comes next time.
            if (count <= 0)
                break;
            endpoint.Receive(AddressOf(reinterpret_cast<const sockaddr*>(&from)),
                std::string_view(buffer, size_t(count)), GetClockMs());
        }
    }
}

bool DatagramSockets::Wait(uint32_t ms, SocketWake& wake) const
{
    WSAPOLLFD waiting[2] = {};
    ULONG count = 0;
    for (const SOCKET socket : m_sockets) {
        if (socket != INVALID_SOCKET)
            waiting[count++] = { socket, POLLIN, 0 };
    }
    return wake.Poll(waiting, count, ms) > 0;
}

RtmfpAddress DatagramSockets::PlaceFacing(const RtmfpAddress& other) const
{
    const SystemAddress address(other);
    const SOCKET socket = WSASocketW(other.isIPv6 ? AF_INET6 : AF_INET, SOCK_DGRAM, 0, nullptr, 0, 0);
    RtmfpAddress place;
    if (socket != INVALID_SOCKET && connect(socket, address.Get(), address.length) == 0) {
        place = PlaceOf(socket);
        place.port = PlaceOf(m_sockets[other.isIPv6]).port;
    }
    if (socket != INVALID_SOCKET)
        closesocket(socket);
    return place;
}

static std::vector<RtmfpAddress> PlacesOf(SOCKET socket)
{
    DWORD size = 0;
    WSAIoctl(socket, SIO_ADDRESS_LIST_QUERY, nullptr, 0, nullptr, 0, &size, nullptr, nullptr);
    std::vector<SOCKET_ADDRESS_LIST> room(size / sizeof(SOCKET_ADDRESS_LIST) + 1);
    size = DWORD(room.size() * sizeof(SOCKET_ADDRESS_LIST));
    std::vector<RtmfpAddress> places;
    if (WSAIoctl(socket, SIO_ADDRESS_LIST_QUERY, nullptr, 0, room.data(), size, &size, nullptr, nullptr) != 0)
        return places;
    for (const SOCKET_ADDRESS* each = room[0].Address; each < room[0].Address + room[0].iAddressCount; each++) {
        places.push_back(AddressOf(each->lpSockaddr));
        places.back().port = PlaceOf(socket).port;
    }
    return places;
}

std::vector<RtmfpAddress> DatagramSockets::PlacesFacing(const RtmfpAddress& other) const
{
    constexpr size_t kMost = 16; // that anybody would try
    std::vector<RtmfpAddress> places;
    if (const RtmfpAddress first = PlaceFacing(other); first.port)
        places.push_back(first);
    for (const SOCKET socket : m_sockets) {
        if (socket == INVALID_SOCKET)
            continue;
        for (const RtmfpAddress& place : PlacesOf(socket)) {
            if (place.IsUnicast() && places.size() < kMost && std::ranges::find(places, place) == places.end())
                places.push_back(place);
        }
    }
    return places;
}
