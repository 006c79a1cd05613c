// What a connection does for its groups: flows to their members, and their streams.

#include "host/runtime/Clock.h"
#include "memory/TCMessage.h"
#include "net/SocketWake.h"
#include "rtmfp/RtmfpBridge.h"
#include "rtmfp/RtmpFlows.h"
#include "rtmfp/group/GroupBeacon.h"
#include "rtmfp/group/RtmfpGroup.h"
#include "rtmp/StreamInbox.h"

#include <algorithm>

static constexpr int kGroupPriority = 5; // behind commands, ahead of pictures
static constexpr size_t kMostMediaWaiting = 512 << 10;

std::shared_ptr<RtmfpGroup> RtmfpBridge::JoinGroup(const GroupSpecifier& specifier)
{
    std::string ownId;
    ReadPeerId(m_names.nearId, ownId);
    const LockGuard guard(m_lock);
    for (const std::weak_ptr<RtmfpGroup>& each : m_groups) {
        const std::shared_ptr<RtmfpGroup> group = each.lock();
        if (group && group->specifier.id == specifier.id)
            return group;
    }
    const auto group = std::make_shared<RtmfpGroup>(specifier, ownId);
    m_groups.push_back(group);
    wake->Wake();
    return group;
}

std::vector<std::shared_ptr<RtmfpGroup>> RtmfpBridge::Groups()
{
    std::vector<std::shared_ptr<RtmfpGroup>> groups;
    const LockGuard guard(m_lock);
    std::erase_if(m_groups, [](const auto& group) { return group.expired(); });
    for (const std::weak_ptr<RtmfpGroup>& group : m_groups)
        groups.push_back(group.lock());
    return groups;
}

// A flow each way makes two members neighbours.
void RtmfpBridge::Greet(RtmfpGroup& group, RtmfpSession& session, uint64_t answers)
{
    const auto [first, last] = m_groupFlows.equal_range(session.id);
    for (auto known = first; known != last; ++known) {
        if (known->second.group.lock().get() == &group)
            return;
    }
    RtmfpSendFlow::Options options { kGroupMark + group.specifier.id, answers, kGroupPriority };
    const std::shared_ptr<RtmfpSendFlow> flow = session.OpenFlow(options);
    flow->Send(RtmfpGroup::kFirstWord); // without one the other end doesn't hear of the flow
    m_groupFlows.insert({ session.id, { group.weak_from_this(), session.far.peerId, flow } });
}

bool RtmfpBridge::OnGroupFlow(RtmfpSession& session, const RtmfpReceiveFlow& flow)
{
    for (const std::shared_ptr<RtmfpGroup>& group : Groups()) {
        if (flow.metadata.compare(1, std::string::npos, group->specifier.id) != 0 || group->specifier.isWithoutPeers)
            continue;
        Greet(*group, session, flow.id);
        group->AddNeighbor(session.far.peerId);
        return true;
    }
    return false;
}

void RtmfpBridge::OnGroupMessage(RtmfpSession& session, const RtmfpReceiveFlow& flow, const std::string& message)
{
    const auto [first, last] = m_groupFlows.equal_range(session.id);
    for (auto each = first; each != last; ++each) {
        const std::shared_ptr<RtmfpGroup> group = each->second.group.lock();
        if (!group || flow.metadata.compare(1, std::string::npos, group->specifier.id) != 0)
            continue;
        if (!group->Take(session.far.peerId, message, GetClockMs()))
            session.Close(); // it talks nonsense
        return;
    }
}

void RtmfpBridge::OnGroupLeft(RtmfpSession& session, const RtmfpReceiveFlow& flow)
{
    std::erase_if(m_groupFlows, [&](const auto& each) {
        const std::shared_ptr<RtmfpGroup> group = each.second.group.lock();
        if (each.first != session.id || !group || flow.metadata.compare(1, std::string::npos, group->specifier.id) != 0)
            return false;
        group->RemoveNeighbor(session.far.peerId);
        each.second.out->Finish();
        return true;
    });
}

void RtmfpBridge::FindNeighbors(RtmfpGroup& group)
{
    constexpr size_t kMostBeacons = 4;
    constexpr size_t kMostHeard = 32;
    const std::vector<RtmfpAddress>& places = group.specifier.multicastAddresses;
    std::vector<std::unique_ptr<GroupBeacon>>& beacons = m_beacons[group.specifier.id];
    while (!group.specifier.isWithoutPeers && beacons.size() < std::min(places.size(), kMostBeacons))
        beacons.push_back(std::make_unique<GroupBeacon>(places[beacons.size()], group.specifier.id, group.ownPeerId));
    for (const auto& beacon : beacons) {
        beacon->Speak(m_sockets, GetClockMs());
        std::string peerId;
        RtmfpAddress address;
        if (!beacon->Hear(peerId, address) || peerId.empty() || peerId == group.ownPeerId)
            continue;
        if (m_heardAt.size() >= kMostHeard && !m_heardAt.contains(peerId))
            m_heardAt.erase(m_heardAt.begin());
        m_heardAt[peerId] = address;
        group.AddMember(peerId);
    }
}

// Somebody called in vain. Whoever came for nothing makes room for him, or else a neighbour who finds others.
void RtmfpBridge::MakeRoom(const std::vector<std::shared_ptr<RtmfpGroup>>& groups)
{
    constexpr uint64_t kPeriodMs = 2000;
    const uint64_t now = GetClockMs();
    if (now - m_madeRoomMs < kPeriodMs || !m_endpoint->TakeRefusal())
        return;
    m_madeRoomMs = now;
    for (const auto& session : m_endpoint->Sessions()) {
        if (session->IsOpen() && !session->far.isServer && now - session->madeMs > kPeriodMs && !IsUsed(*session)) {
            session->Close();
            return;
        }
    }
    for (const std::shared_ptr<RtmfpGroup>& group : groups) {
        const std::string peerId = group->NeighborToSpare(m_params.maxPeers);
        RtmfpSession* const session = m_endpoint->FindPeer(peerId);
        const auto isMeant = [&](const auto& stream) { return stream.second.peerId == peerId; };
        if (!session || m_groupFlows.count(session->id) > 1 || std::ranges::any_of(m_peerStreams, isMeant))
            continue;
        session->Close();
        return;
    }
}

void RtmfpBridge::ServiceGroups()
{
    const std::vector<std::shared_ptr<RtmfpGroup>> groups = Groups();
    std::erase_if(m_beacons, [&](const auto& beacons) {
        return std::ranges::none_of(groups, [&](const auto& group) { return group->specifier.id == beacons.first; });
    });
    MakeRoom(groups);
    for (const std::shared_ptr<RtmfpGroup>& group : groups) {
        for (const std::string& peerId : group->MembersToCall(m_params.maxPeers)) {
            const auto heard = m_heardAt.find(peerId);
            if (RtmfpSession* const session = m_endpoint->FindPeer(peerId))
                Greet(*group, *session);
            else if (!m_endpoint->OpenPeer(peerId, GetClockMs(), heard == m_heardAt.end() ? nullptr : &heard->second))
                group->PutOffCall(peerId);
        }
        FindNeighbors(*group);
        group->Advance(GetClockMs());
        for (const RtmfpGroup::Outgoing& outgoing : group->TakeOutgoing()) {
            for (auto& [sessionId, flow] : m_groupFlows) {
                if (flow.peerId != outgoing.peerId || flow.group.lock() != group)
                    continue;
                // Who is slow asks later for what he lacks, or goes on with a key picture.
                if (!GroupStreams::IsMedia(outgoing.message) || flow.out->WaitingBytes() < kMostMediaWaiting)
                    flow.out->Send(outgoing.message);
            }
        }
        if (group->HasEvents())
            m_inbox.WakePlayer();
    }
    for (auto flow = m_groupFlows.begin(); flow != m_groupFlows.end();) {
        const auto current = flow++;
        const std::shared_ptr<RtmfpGroup> group = current->second.group.lock();
        if (group && current->second.out->IsOpen())
            continue;
        if (group) { // the other end is no member
            group->RemoveNeighbor(current->second.peerId);
            group->OnCallFailed(current->second.peerId);
        }
        current->second.out->Finish();
        m_groupFlows.erase(current);
    }
}

// --- Their streams

void RtmfpBridge::ConnectGroup(
    uint32_t streamId, std::shared_ptr<RtmfpGroup> group, const std::string& name, bool publishes)
{
    Post([=, this] {
        const auto stream = m_groupStreams.find(streamId);
        if (stream != m_groupStreams.end() && (stream->second.name != name || stream->second.publishes != publishes))
            LeaveGroupStream(streamId);
        m_groupStreams[streamId] = { group, name, publishes };
    });
}

void RtmfpBridge::LeaveGroupStream(uint32_t streamId)
{
    const auto stream = m_groupStreams.find(streamId);
    if (stream == m_groupStreams.end())
        return;
    if (stream->second.publishes)
        stream->second.group->Unpublish(stream->second.name);
    else
        stream->second.group->Unsubscribe(stream->second.name);
    m_groupStreams.erase(stream);
}

bool RtmfpBridge::PassToGroup(const TCMessage& message)
{
    const auto stream = m_groupStreams.find(message.GetStreamId());
    if (stream == m_groupStreams.end())
        return false;
    const std::string payload(reinterpret_cast<const char*>(message.Payload()), message.Length());
    if (stream->second.publishes && IsStreamMedia(message))
        stream->second.group->PutMessage(
            stream->second.name, { message.Type(), message.GetTimestamp().Ms(), payload }, GetClockMs());
    return true;
}

void RtmfpBridge::TakeFromGroups()
{
    for (const auto& [streamId, stream] : m_groupStreams) {
        if (stream.publishes || m_inbox.IsFull())
            continue;
        for (const GroupStreams::Message& message : stream.group->TakeMessages(stream.name)) {
            const std::string bytes = MakeFlowMessage(message.type, message.timestamp, message.payload);
            std::unique_ptr<TCMessage> copy = ReadFlowMessage(bytes, streamId);
            if (copy && IsStreamMedia(*copy))
                m_inbox.Put(std::move(copy));
        }
    }
}
