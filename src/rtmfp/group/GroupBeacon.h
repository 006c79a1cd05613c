#pragma once

#include "rtmfp/DatagramSockets.h"

#include <string>

// Members of a group on the same network find each other without a server: now and then each
// says its name to an address that all of them listen to.
class GroupBeacon {
public:
    GroupBeacon(const RtmfpAddress& place, const std::string& groupId, const std::string& ownPeerId);
    ~GroupBeacon();
    GroupBeacon(const GroupBeacon&) = delete;
    GroupBeacon& operator=(const GroupBeacon&) = delete;

    // From the socket at which the others are to call.
    void Speak(const DatagramSockets& sockets, uint64_t nowMs);
    bool Hear(std::string& peerId, RtmfpAddress& address) const; // false: nobody has spoken

private:
    const RtmfpAddress m_place;
    const std::string m_groupId;
    const std::string m_ownPeerId;
    SOCKET m_socket;
    uint64_t m_nextMs = 0;
};
