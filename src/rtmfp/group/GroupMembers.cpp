#include "rtmfp/group/GroupMembers.h"

#include "rtmfp/RtmfpWire.h"

#include <algorithm>
#include <functional>
#include <tuple>
#include <utility>

// Each neighbour tells of as many as the others.
bool GroupMembers::MakeRoomFor(const std::string& toldBy)
{
    constexpr size_t kMost = 1000;
    if (m_members.size() < kMost)
        return true;
    std::map<std::string, size_t> counts;
    for (const auto& [peerId, member] : m_members) {
        if (!member.toldBy.empty() && !m_neighbors.Contains(peerId))
            counts[member.toldBy]++;
    }
    const auto most = std::ranges::max_element(counts, {}, [](const auto& count) { return count.second; });
    if (most == counts.end() || (!toldBy.empty() && most->second <= counts[toldBy] + 1))
        return false;
    m_members.erase(std::ranges::find_if(m_members,
        [&](const auto& entry) { return entry.second.toldBy == most->first && !m_neighbors.Contains(entry.first); }));
    return true;
}

void GroupMembers::Add(const std::string& peerId, const std::string& toldBy, uint64_t nowMs)
{
    if (peerId.size() != kPeerIdSize || peerId == m_ownPeerId || m_neighbors.Contains(peerId))
        return;
    auto member = m_members.find(peerId);
    if (member == m_members.end()) {
        if (!MakeRoomFor(toldBy))
            return;
        member = m_members.insert({ peerId, { false, false, 0, toldBy } }).first;
    }
    if (toldBy.empty())
        member->second.toldBy.clear();
    member->second.isWorthACall = true;
    member->second.toldMs = nowMs;
    m_mayCall = true;
}

// Neighbours tell again and again of theirs, but nobody tells who has left.
size_t GroupMembers::Count(uint64_t nowMs) const
{
    constexpr uint64_t kLatelyMs = 60000;
    return size_t(std::ranges::count_if(m_members, [&](const auto& member) {
        return m_neighbors.Contains(member.first) || nowMs - member.second.toldMs <= kLatelyMs;
    }));
}

// Each member calls a few others at random, which holds a large group together.
size_t GroupMembers::OwnPlaces(size_t maxNeighbors)
{
    return maxNeighbors > 1 ? std::max<size_t>((maxNeighbors - 1) / 2, 1) : 0;
}

// Where all have room for each other, and for one or two more, everybody talks to everybody. Nobody takes all places,
// since those who come later would be alone.
std::vector<std::string> GroupMembers::ToCall(size_t maxNeighbors)
{
    std::vector<std::string> peerIds;
    if (!std::exchange(m_mayCall, false))
        return peerIds;
    const size_t few = std::max<size_t>(OwnPlaces(maxNeighbors), 1);
    const bool isSmall = m_members.size() + maxNeighbors / 4 <= maxNeighbors;
    size_t own = 0, called = 0;
    using Candidate = std::tuple<int, size_t, std::string>;
    std::map<std::string, std::vector<Candidate>> candidates; // by the neighbour that told of them
    for (const auto& [peerId, member] : m_members) {
        own += member.isOwn;
        called += member.isCalled;
        if (member.isWorthACall && !member.isCalled)
            candidates[member.toldBy].emplace_back(
                member.failedCalls, std::hash<std::string>()(m_secret + peerId), peerId);
    }
    // First those that this member knows by itself, which no neighbour can have invented; then those that neighbours
    // told of, one of each neighbour's at a time.
    std::vector<std::tuple<size_t, Candidate>> order;
    for (auto& [toldBy, each] : candidates) {
        std::ranges::sort(each);
        for (size_t i = 0; i < each.size(); i++)
            order.emplace_back(toldBy.empty() ? 0 : i + 1, each[i]);
    }
    std::ranges::sort(order);
    for (const auto& [turn, candidate] : order) {
        const bool hasEnough = isSmall ? m_neighbors.Count() + called >= maxNeighbors : own + called >= few;
        if (hasEnough || called >= few)
            break;
        called++;
        Member& member = m_members[std::get<2>(candidate)];
        member.isWorthACall = false;
        member.isCalled = true;
        peerIds.push_back(std::get<2>(candidate));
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
    if (member == m_members.end() || m_neighbors.Contains(peerId))
        return;
    member->second.isWorthACall = true;
    member->second.isCalled = false;
}

void GroupMembers::OnNeighborCame(const std::string& peerId)
{
    const bool wasCalled = m_members[peerId].isCalled;
    m_members[peerId] = {};
    m_members[peerId].isOwn = wasCalled;
    m_mayCall = true; // others wait for their turn
}

void GroupMembers::OnNeighborWent(const std::string& peerId)
{
    m_members.erase(peerId);
    m_mayCall = true;
}
