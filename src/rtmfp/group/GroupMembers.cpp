#include "rtmfp/group/GroupMembers.h"

#include "rtmfp/RtmfpWire.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <tuple>
#include <utility>

void GroupMembers::Add(const std::string& peerId)
{
    constexpr size_t kMost = 1000;
    if (peerId.size() != kPeerIdSize || peerId == m_ownPeerId || m_neighbors.Contains(peerId)
        || (m_members.size() >= kMost && !m_members.contains(peerId)))
        return;
    m_members[peerId].isWorthACall = true;
    m_mayCall = true;
}

// A few whom each calls at random hold a large group together.
static size_t FewNeighbors(size_t maxNeighbors)
{
    return std::max<size_t>((maxNeighbors - 1) / 2, 1);
}

// Where all have room for each other, everybody talks to everybody. Else there is room for those who come later.
size_t GroupMembers::WantedNeighbors(size_t maxNeighbors) const
{
    return m_members.size() <= maxNeighbors ? maxNeighbors : FewNeighbors(maxNeighbors);
}

std::vector<std::string> GroupMembers::ToCall(size_t maxNeighbors)
{
    std::vector<std::string> peerIds;
    if (!std::exchange(m_mayCall, false))
        return peerIds;
    size_t has = m_neighbors.Count();
    std::vector<std::tuple<int, size_t, std::string>> candidates; // each member has another order
    for (const auto& [peerId, member] : m_members) {
        has += member.isCalled;
        if (member.isWorthACall && !member.isCalled)
            candidates.emplace_back(member.failedCalls, std::hash<std::string>()(m_ownPeerId + peerId), peerId);
    }
    std::ranges::sort(candidates);
    for (const auto& [failedCalls, order, peerId] : candidates) {
        if (has++ >= WantedNeighbors(maxNeighbors))
            break;
        m_members[peerId] = { false, true, failedCalls };
        peerIds.push_back(peerId);
    }
    return peerIds;
}

void GroupMembers::OnCallFailed(const std::string& peerId)
{
    constexpr int kMostCalls = 3;
    const auto member = m_members.find(peerId);
    if (member == m_members.end() || m_neighbors.Contains(peerId))
        return;
    member->second.isWorthACall = true;
    member->second.isCalled = false;
    m_mayCall = true;
    if (++member->second.failedCalls == kMostCalls)
        m_members.erase(member);
}

void GroupMembers::PutOffCall(const std::string& peerId)
{
    const auto member = m_members.find(peerId);
    if (member != m_members.end() && !m_neighbors.Contains(peerId))
        member->second = { true, false, member->second.failedCalls };
}

void GroupMembers::OnNeighborWent(const std::string& peerId)
{
    m_members.erase(peerId);
    m_mayCall = true;
}

std::string GroupMembers::NeighborToSpare(size_t maxNeighbors)
{
    if (m_neighbors.Count() <= FewNeighbors(maxNeighbors))
        return {};
    return std::next(m_neighbors.Get().begin(), ptrdiff_t(m_spared++ % m_neighbors.Count()))->first;
}
