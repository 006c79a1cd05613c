#pragma once

#include "rtmfp/group/GroupNeighbors.h"

#include <map>
#include <string>
#include <vector>

// The other members that one member of a group knows of, and which of them it calls to have enough neighbours.
class GroupMembers {
public:
    // Of those it calls, each member has another order. Only the secret tells which: else strangers would choose IDs
    // that are called first, and surround it.
    GroupMembers(std::string ownPeerId, const GroupNeighbors& neighbors, uint32_t secret)
        : m_ownPeerId(std::move(ownPeerId))
        , m_neighbors(neighbors)
        , m_secret(std::to_string(secret))
    {
    }

    // One that is worth a call. Some are told of by a neighbour, which may invent them.
    void Add(const std::string& peerId, const std::string& toldBy, uint64_t nowMs);
    bool Knows(const std::string& peerId) const { return m_members.contains(peerId); }
    size_t Count(uint64_t nowMs) const; // neighbours, and those of whom somebody has lately told

    std::vector<std::string> ToCall(size_t maxNeighbors);
    void CallAgain() { m_mayCall = true; } // a member may have become worth a call
    void OnCallFailed(const std::string& peerId);
    void PutOffCall(const std::string& peerId); // since there is no room for it yet

    void OnNeighborCame(const std::string& peerId);
    void OnNeighborWent(const std::string& peerId);
    // So many places are kept for members that this one calls, so that callers can't surround it.
    static size_t OwnPlaces(size_t maxNeighbors);

private:
    struct Member {
        bool isWorthACall = false;
        bool isCalled = false;
        int failedCalls = 0;
        std::string toldBy = {};
        uint64_t toldMs = 0;
        bool isOwn = false; // a neighbour that was called
    };

    bool MakeRoomFor(const std::string& toldBy);

    const std::string m_ownPeerId;
    const GroupNeighbors& m_neighbors;
    const std::string m_secret;
    std::map<std::string, Member> m_members;
    bool m_mayCall = false;
};
