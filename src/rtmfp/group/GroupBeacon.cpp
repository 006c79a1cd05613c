/*
 * Sends and receives short datagrams at a multicast address: a mark, a proof made of the group's
 * and the speaker's ID, and the speaker's ID itself. The listener cuts the ID off the end, makes
 * the same proof again and compares the whole. The constructor opens the listening socket; if that
 * fails, Hear finds nothing, while Speak still works, since it sends through the caller's sockets.
 */
#include "rtmfp/group/GroupBeacon.h"

#include "rtmfp/group/GroupSpecifier.h"

static constexpr char kMark[] = "PG";
static constexpr uint64_t kPeriodMs = 5000;

static SOCKET Listen(const RtmfpAddress& place)
{
    const SOCKET socket = WSASocketW(place.isIPv6 ? AF_INET6 : AF_INET, SOCK_DGRAM, 0, nullptr, 0, 0);
    if (socket == INVALID_SOCKET)
        return socket;
    // Hear is to return at once when nothing waits.
    DWORD doesNotWait = 1;
    const int on = 1;
    ioctlsocket(socket, FIONBIO, &doesNotWait);
    // Must come before bind: several programs on one machine may listen at the same port.
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    const SystemAddress address(place);
    bool isGood = bind(socket, address.Get(), address.length) == 0;
    if (place.isIPv6) {
        const ipv6_mreq membership = { address.v6.sin6_addr, 0 };
        isGood = isGood && setsockopt(socket, IPPROTO_IPV6, IPV6_JOIN_GROUP, &membership, sizeof membership) == 0;
    } else {
        const ip_mreq membership = { address.v4.sin_addr, {} };
        isGood = isGood && setsockopt(socket, IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership) == 0;
    }
    if (isGood)
        return socket;
    closesocket(socket);
    return INVALID_SOCKET;
}

GroupBeacon::GroupBeacon(const RtmfpAddress& place, const std::string& groupId, const std::string& ownPeerId)
    : m_place(place)
    , m_groupId(groupId)
    , m_ownPeerId(ownPeerId)
    , m_socket(Listen(place))
{
}

GroupBeacon::~GroupBeacon()
{
    if (m_socket != INVALID_SOCKET)
        closesocket(m_socket);
}

void GroupBeacon::Speak(const DatagramSockets& sockets, uint64_t nowMs)
{
    if (nowMs < m_nextMs)
        return;
    // m_nextMs starts at 0, so the first call speaks at once.
    m_nextMs = nowMs + kPeriodMs;
    sockets.Send({ m_place, kMark + ProofOfMember(m_groupId, m_ownPeerId) + m_ownPeerId });
}

bool GroupBeacon::Hear(std::string& peerId, RtmfpAddress& address) const
{
    char buffer[128];
    sockaddr_in6 from = {};
    int length = sizeof from;
    const int count = m_socket == INVALID_SOCKET
        ? -1
        : recvfrom(m_socket, buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&from), &length);
    if (count <= 0)
        return false;
    const std::string_view word(buffer, size_t(count));
    peerId = word.size() > kPeerIdSize ? word.substr(word.size() - kPeerIdSize) : "";
    if (word != kMark + ProofOfMember(m_groupId, peerId) + peerId)
        peerId.clear();
    address = AddressOf(reinterpret_cast<const sockaddr*>(&from));
    // True also when the word wasn't a member's: peerId is empty then, and the caller can go on
    // with the next datagram.
    return true;
}
