#include "rtmfp/group/RtmfpGroup.h"

#include "rtmfp/RtmfpKeys.h"
#include "rtmfp/RtmfpSendFlow.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>
#include <utility>

static constexpr size_t kMostHints = 32;     // in a greeting
static constexpr size_t kMostMembers = 1000; // known
static constexpr uint64_t kGreetingMs = 10000;
static constexpr size_t kMostSeenPosts = 10000;
static constexpr uint64_t kSeenPostMs = 300000;
static constexpr int kMostHops = 16;
static constexpr uint64_t kObjectMs = 5000; // then another neighbour is asked
static constexpr size_t kMostRequests = 8;  // of ours at once
static constexpr size_t kMostAsked = 32;    // of a neighbour, unanswered
static constexpr uint64_t kMostNumber = uint64_t(1) << 53;

enum MessageType : uint8_t {
    kHello = 1,
    kPost = 2,
    kRoute = 3,
    kDirect = 4,
    kHave = 5,
    kRequest = 6,
    kObject = 7,
    kDeny = 8,
};

// --- Values of AMF 0, as far as they are needed here. Those of scripts stand last and stay as they are.

static void AppendNumber(std::string& out, double number)
{
    SerialStream bytes;
    bytes.WriteByte(0);
    bytes.WriteDouble(number);
    out.append(reinterpret_cast<const char*>(bytes.Data()), bytes.Size());
}

static void AppendText(std::string& out, std::string_view text)
{
    out += '\2';
    AppendBigEndian(out, text.size(), 2);
    out += text;
}

static double ReadNumber(SerialStream& in)
{
    if (in.ReadByte() != 0)
        in.SetFailed();
    const double number = in.ReadDouble();
    if (!(number >= 0 && number <= double(kMostNumber)))
        in.SetFailed();
    return in.Failed() ? 0 : number;
}

static std::string_view ReadText(SerialStream& in)
{
    if (in.ReadByte() != 2)
        in.SetFailed();
    const uint16_t size = in.ReadU16();
    return ReadView(in, size);
}

// --- Members

RtmfpGroup::RtmfpGroup(const GroupSpecifier& specifier, std::string ownPeerId)
    : specifier(specifier)
    , ownPeerId(std::move(ownPeerId))
    , m_streams(
          this->ownPeerId, [this](const std::string& peerId, std::string message) { Send(peerId, std::move(message)); })
    , m_coverage(ComputeCoverage(false) + ComputeCoverage(true))
{
    for (const std::string& peerId : specifier.peerIds)
        AddMember(peerId);
}

std::string RtmfpGroup::AddressOf(std::string_view peerId) const
{
    return HexOf(DigestOf(specifier.id + std::string(peerId)));
}

void RtmfpGroup::AddMember(const std::string& peerId)
{
    const LockGuard guard(m_lock);
    if (peerId.size() == kPeerIdSize && peerId != ownPeerId && !specifier.isWithoutPeers
        && (m_members.size() < kMostMembers || m_members.contains(peerId)) && !m_neighbors.contains(peerId)) {
        m_members[peerId].isWorthACall = true;
        m_mayCall = true;
    }
}

// Where all have room for each other, everybody talks to everybody. Else a few whom each calls at random hold the
// group together, and there is room for those who come later.
size_t RtmfpGroup::WantedNeighbors(size_t maxNeighbors) const
{
    return m_members.size() <= maxNeighbors ? maxNeighbors : std::max<size_t>((maxNeighbors - 1) / 2, 1);
}

std::vector<std::string> RtmfpGroup::MembersToCall(size_t maxNeighbors)
{
    const LockGuard guard(m_lock);
    std::vector<std::string> peerIds;
    if (!std::exchange(m_mayCall, false))
        return peerIds;
    size_t has = m_neighbors.size();
    std::vector<std::tuple<int, size_t, std::string>> candidates; // each member has another order
    for (const auto& [peerId, member] : m_members) {
        has += member.isCalled;
        if (member.isWorthACall && !member.isCalled)
            candidates.emplace_back(member.failedCalls, std::hash<std::string>()(ownPeerId + peerId), peerId);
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

std::string RtmfpGroup::NeighborToSpare(size_t maxNeighbors)
{
    const LockGuard guard(m_lock);
    if (m_neighbors.size() <= std::max<size_t>((maxNeighbors - 1) / 2, 1))
        return {};
    return std::next(m_neighbors.begin(), ptrdiff_t(m_spared++ % m_neighbors.size()))->first;
}

void RtmfpGroup::OnCallFailed(const std::string& peerId)
{
    constexpr int kMostCalls = 3;
    const LockGuard guard(m_lock);
    const auto member = m_members.find(peerId);
    if (member == m_members.end() || m_neighbors.contains(peerId))
        return;
    member->second.isWorthACall = true;
    member->second.isCalled = false;
    m_mayCall = true;
    if (++member->second.failedCalls == kMostCalls)
        m_members.erase(member);
}

void RtmfpGroup::PutOffCall(const std::string& peerId)
{
    const LockGuard guard(m_lock);
    const auto member = m_members.find(peerId);
    if (member != m_members.end() && !m_neighbors.contains(peerId))
        member->second = { true, false, member->second.failedCalls };
}

bool RtmfpGroup::Knows(const std::string& peerId)
{
    const LockGuard guard(m_lock);
    return m_members.contains(peerId);
}

std::string RtmfpGroup::Greeting() const
{
    std::string greeting(1, char(kHello));
    size_t hints = 0;
    for (const auto& [known, neighbor] : m_neighbors) {
        if (hints++ < kMostHints)
            AppendText(greeting, HexOf(known));
    }
    return greeting;
}

void RtmfpGroup::AddNeighbor(const std::string& peerId)
{
    const LockGuard guard(m_lock);
    if (specifier.isWithoutPeers || m_neighbors.contains(peerId))
        return;
    std::string greeting = Greeting(), news(1, char(kHello));
    AppendText(news, HexOf(peerId));
    SendToAll(news, {});
    m_neighbors[peerId].address = DigestOf(specifier.id + peerId);
    m_members[peerId] = {};
    Send(peerId, std::move(greeting));
    TellHave(peerId);
    m_streams.AddNeighbor(peerId);
    Tell({ GroupEvent::neighborCame, HexOf(peerId) });
    NoteCoverage();
}

void RtmfpGroup::RemoveNeighbor(const std::string& peerId)
{
    const LockGuard guard(m_lock);
    if (!m_neighbors.erase(peerId))
        return;
    m_members.erase(peerId);
    m_mayCall = true;
    m_streams.RemoveNeighbor(peerId);
    m_mayAsk |= std::erase_if(m_requests, [&](const auto& request) { return request.second.peerId == peerId; }) > 0;
    std::erase_if(m_asked, [&](const auto& asked) { return asked.second.peerId == peerId; });
    Tell({ GroupEvent::neighborWent, HexOf(peerId) });
    NoteCoverage();
}

size_t RtmfpGroup::NeighborCount()
{
    const LockGuard guard(m_lock);
    return m_neighbors.size();
}

double RtmfpGroup::EstimatedMemberCount()
{
    const LockGuard guard(m_lock);
    return double(1 + std::max(m_members.size(), m_neighbors.size()));
}

// --- Addresses: 256-bit numbers on a ring

static std::string HalfWay(const std::string& from, const std::string& to)
{
    std::string sum(from.size(), 0);
    int carry = 0;
    // from + (to - from) / 2, both modulo 2^256.
    std::string distance(from.size(), 0);
    for (size_t i = from.size(); i-- > 0;) {
        const int difference = int(uint8_t(to[i])) - int(uint8_t(from[i])) - carry;
        distance[i] = char(difference);
        carry = difference < 0;
    }
    int low = 0;
    for (char& byte : distance) {
        const int value = uint8_t(byte);
        byte = char(value >> 1 | low << 7);
        low = value & 1;
    }
    carry = 0;
    for (size_t i = from.size(); i-- > 0;) {
        const int total = int(uint8_t(from[i])) + int(uint8_t(distance[i])) + carry;
        sum[i] = char(total);
        carry = total >> 8;
    }
    return sum;
}

// Half of the way to the next lower, or the next higher member.
std::string RtmfpGroup::ComputeCoverage(bool isUpper) const
{
    const std::string own = DigestOf(specifier.id + ownPeerId);
    if (m_neighbors.empty())
        return std::string(2 * Sha256::kSize, isUpper ? 'f' : '0');
    std::vector<std::string> addresses;
    for (const auto& [peerId, neighbor] : m_neighbors)
        addresses.push_back(neighbor.address);
    std::ranges::sort(addresses);
    const auto higher = std::ranges::upper_bound(addresses, own);
    if (isUpper)
        return HexOf(HalfWay(own, higher == addresses.end() ? addresses.front() : *higher));
    return HexOf(HalfWay(higher == addresses.begin() ? addresses.back() : *std::prev(higher), own));
}

std::string RtmfpGroup::Coverage(bool isUpper)
{
    const LockGuard guard(m_lock);
    return ComputeCoverage(isUpper);
}

void RtmfpGroup::NoteCoverage()
{
    std::string coverage = ComputeCoverage(false) + ComputeCoverage(true);
    if (coverage == m_coverage)
        return;
    m_coverage = std::move(coverage);
    Tell({ GroupEvent::coverage });
}

// --- Sending

void RtmfpGroup::Send(const std::string& peerId, std::string message, int rate)
{
    if (rate >= 0)
        Count(rate, message.size(), m_nowMs);
    m_outgoing.push_back({ peerId, std::move(message) });
}

void RtmfpGroup::SendToAll(const std::string& message, const std::string& but, int rate)
{
    for (const auto& [peerId, neighbor] : m_neighbors) {
        if (peerId != but)
            Send(peerId, message, rate);
    }
}

void RtmfpGroup::SendPost(const std::string& message, size_t valueSize, const std::string& but)
{
    for (const auto& [peerId, neighbor] : m_neighbors) {
        if (peerId == but)
            continue;
        Count(kPostOut, valueSize, m_nowMs);
        Count(kPostControlOut, message.size() - valueSize, m_nowMs);
        Send(peerId, message);
    }
}

std::vector<RtmfpGroup::Outgoing> RtmfpGroup::TakeOutgoing()
{
    const LockGuard guard(m_lock);
    return std::exchange(m_outgoing, {});
}

// Streams can be in a group for which nobody hears anything. Who comes later hears who is there.
int RtmfpGroup::AddListener()
{
    const LockGuard guard(m_lock);
    std::vector<GroupEvent>& events = m_events[m_nextListener];
    for (const auto& [peerId, neighbor] : m_neighbors)
        events.push_back({ GroupEvent::neighborCame, HexOf(peerId) });
    for (const std::string& name : m_streams.PublishedNames())
        events.push_back({ GroupEvent::published, name });
    return m_nextListener++;
}

void RtmfpGroup::RemoveListener(int listener)
{
    const LockGuard guard(m_lock);
    m_events.erase(listener);
}

void RtmfpGroup::Tell(GroupEvent event)
{
    for (auto& [listener, events] : m_events)
        events.push_back(event);
}

std::vector<GroupEvent> RtmfpGroup::TakeEvents(int listener)
{
    const LockGuard guard(m_lock);
    const auto events = m_events.find(listener);
    return events == m_events.end() ? std::vector<GroupEvent>() : std::exchange(events->second, {});
}

bool RtmfpGroup::HasEvents()
{
    const LockGuard guard(m_lock);
    return std::ranges::any_of(m_events, [](const auto& events) { return !events.second.empty(); });
}

bool RtmfpGroup::IsFull()
{
    constexpr size_t kMostBytes = 16 << 20;
    constexpr size_t kEventCost = 200; // beside its value
    const LockGuard guard(m_lock);
    size_t bytes = 0;
    for (const auto& [listener, events] : m_events) {
        for (const GroupEvent& event : events)
            bytes += event.value.size() + kEventCost;
    }
    return bytes > kMostBytes;
}

bool RtmfpGroup::IsNew(const std::string& messageId, uint64_t nowMs)
{
    if (!m_seenPosts.insert(messageId).second)
        return false;
    m_postTimes.emplace_back(nowMs, messageId);
    if (m_postTimes.size() > kMostSeenPosts)
        ForgetPost();
    return true;
}

void RtmfpGroup::ForgetPost()
{
    m_seenPosts.erase(m_postTimes.front().second);
    m_postTimes.pop_front();
}

bool RtmfpGroup::Post(const std::string& messageId, std::string_view value, uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    std::string message(1, char(kPost));
    AppendText(message, messageId);
    message += value;
    if (!specifier.hasPosting || !specifier.mayPost || message.size() > RtmfpSendFlow::kMaxMessage
        || !IsNew(messageId, nowMs))
        return false;
    m_nowMs = nowMs;
    SendPost(message, value.size(), {});
    return true;
}

RtmfpGroup::Sent RtmfpGroup::SendToNearest(const std::string& address, std::string_view value)
{
    const LockGuard guard(m_lock);
    std::string bytes;
    if (!specifier.hasRouting || !ReadPeerId(address, bytes) || value.size() > RtmfpSendFlow::kMaxMessage - 200)
        return Sent::error;
    return Route(bytes, kMostHops, value, {});
}

// To the neighbour that is nearer than all others and than this member, or nowhere.
RtmfpGroup::Sent RtmfpGroup::Route(
    const std::string& address, int hops, std::string_view value, const std::string& from)
{
    const auto distance = [&](const std::string& other) {
        std::string difference(address.size(), 0);
        for (size_t i = 0; i < address.size(); i++)
            difference[i] = char(address[i] ^ other[i]);
        return difference;
    };
    const std::string own = DigestOf(specifier.id + ownPeerId);
    std::string nearest = distance(own);
    const std::string* next = nullptr;
    for (const auto& [peerId, neighbor] : m_neighbors) {
        std::string each = distance(neighbor.address);
        if (peerId == from || each >= nearest)
            continue;
        nearest = std::move(each);
        next = &peerId;
    }
    if (next && hops > 0) {
        std::string message(1, char(kRoute));
        AppendText(message, HexOf(address));
        AppendNumber(message, hops - 1);
        Send(*next, message.append(value), kRouteOut);
        return Sent::sent;
    }
    if (m_isExact && address != own)
        return Sent::noRoute;
    Tell({ GroupEvent::sentTo, AddressOf(from.empty() ? ownPeerId : from), std::string(value), 0, 0, from.empty() });
    return Sent::sent;
}

RtmfpGroup::Sent RtmfpGroup::SendToNeighbor(Mode mode, std::string_view value)
{
    const LockGuard guard(m_lock);
    std::string message(1, char(kDirect));
    message += value;
    if (!specifier.hasRouting || message.size() > RtmfpSendFlow::kMaxMessage)
        return Sent::error;
    if (m_neighbors.empty())
        return Sent::noRoute;
    if (mode == Mode::allNeighbors) {
        SendToAll(message, {}, kRouteOut);
        return Sent::sent;
    }
    std::vector<std::pair<std::string, std::string>> ring; // address, peer
    for (const auto& [peerId, neighbor] : m_neighbors)
        ring.emplace_back(neighbor.address, peerId);
    std::ranges::sort(ring);
    const std::pair own(DigestOf(specifier.id + ownPeerId), std::string());
    const auto higher = std::ranges::upper_bound(ring, own);
    const auto& chosen = mode == Mode::nextIncreasing ? (higher == ring.end() ? ring.front() : *higher)
        : higher == ring.begin()                      ? ring.back()
                                                      : *std::prev(higher);
    Send(chosen.second, std::move(message), kRouteOut);
    return Sent::sent;
}

// --- Receiving

bool RtmfpGroup::Take(const std::string& peerId, std::string_view message, uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    const auto neighbor = m_neighbors.find(peerId);
    if (neighbor == m_neighbors.end())
        return true;
    m_nowMs = nowMs;
    SerialStream in(message.data(), message.size());
    const uint8_t type = in.ReadByte();
    if (GroupStreams::IsOne(type)) {
        const bool isGood = specifier.hasMulticast && m_streams.Take(peerId, message, nowMs);
        TellOfStreams();
        return isGood;
    }
    switch (type) {
    case kHello:
        for (size_t i = 0; in.Remaining() && i < kMostHints; i++) {
            std::string hint;
            if (ReadPeerId(ReadText(in), hint))
                AddMember(hint);
        }
        break;
    case kPost: {
        const std::string messageId(ReadText(in));
        const std::string_view value = ReadRest(in);
        if (in.Failed() || messageId.size() > 2 * Sha256::kSize || value.empty() || !specifier.hasPosting)
            return false;
        Count(kPostIn, value.size(), nowMs);
        Count(kPostControlIn, message.size() - value.size(), nowMs);
        if (IsNew(messageId, nowMs)) {
            Tell({ GroupEvent::posting, messageId, std::string(value) });
            SendPost(std::string(message), value.size(), peerId);
        }
        break;
    }
    case kRoute: {
        std::string address;
        if (!ReadPeerId(ReadText(in), address))
            return false;
        const int hops = int(std::min(ReadNumber(in), double(kMostHops)));
        const std::string_view value = ReadRest(in);
        if (in.Failed() || !specifier.hasRouting)
            return false;
        Count(kRouteIn, message.size(), nowMs);
        Route(address, hops, value, peerId);
        break;
    }
    case kDirect:
        Count(kRouteIn, message.size(), nowMs);
        Tell({ GroupEvent::sentTo, AddressOf(peerId), std::string(ReadRest(in)) });
        break;
    case kHave: {
        NumberRanges has;
        while (in.Remaining()) {
            const uint64_t first = uint64_t(ReadNumber(in));
            const uint64_t last = uint64_t(ReadNumber(in));
            if (in.Failed())
                return false;
            has.Add(first, last);
        }
        neighbor->second.has = std::move(has);
        m_mayAsk = true;
        break;
    }
    case kRequest: {
        const double index = ReadNumber(in);
        const double id = ReadNumber(in);
        if (in.Failed())
            return false;
        const auto isOfSame = [&](const auto& asked) { return asked.second.peerId == peerId; };
        if (std::ranges::count_if(m_asked, isOfSame) >= ptrdiff_t(kMostAsked))
            m_asked.erase(std::ranges::find_if(m_asked, isOfSame)); // he has long given up
        m_asked[m_nextRequest] = { peerId, id, index };
        Tell({ GroupEvent::wanted, {}, {}, index, m_nextRequest++ });
        break;
    }
    case kObject:
    case kDeny: {
        const double id = ReadNumber(in);
        if (in.Failed())
            return false;
        if (message[0] == kObject)
            OnObject(peerId, id, ReadRest(in));
        else
            Deny(uint64_t(id), peerId);
        break;
    }
    default:
        return false;
    }
    return !in.Failed();
}

void RtmfpGroup::Advance(uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    m_nowMs = nowMs;
    while (!m_postTimes.empty() && m_postTimes.front().first + kSeenPostMs < nowMs)
        ForgetPost();
    // So that everybody always knows some who could take the place of neighbours that go.
    if (nowMs - m_greetedMs >= kGreetingMs) {
        m_greetedMs = nowMs;
        m_mayCall = true;
        SendToAll(Greeting(), {});
    }
    AskForObjects(nowMs);
    m_streams.Advance(nowMs);
}

// --- Objects. The number of an object is also that of the request.

void RtmfpGroup::TellHave(const std::string& peerId)
{
    std::string message(1, char(kHave));
    for (const auto& [first, last] : m_has.Get()) {
        AppendNumber(message, double(first));
        AppendNumber(message, double(last));
    }
    if (specifier.hasReplication)
        Send(peerId, std::move(message), kObjectsOut);
}

void RtmfpGroup::ChangeHave(bool adds, uint64_t first, uint64_t last)
{
    const LockGuard guard(m_lock);
    if (adds)
        m_has.Add(first, last);
    else
        m_has.Remove(first, last);
    for (const auto& [peerId, neighbor] : m_neighbors)
        TellHave(peerId);
}

void RtmfpGroup::ChangeWant(bool adds, uint64_t first, uint64_t last)
{
    const LockGuard guard(m_lock);
    if (adds)
        m_wants.Add(first, last);
    else
        m_wants.Remove(first, last);
    m_mayAsk = true;
}

// Among the first places where what is wanted and what neighbours have begin to overlap.
bool RtmfpGroup::ChooseObject(uint64_t& index, std::string& peerId) const
{
    int left = 200; // neighbours may tell of a thousand ranges each
    size_t fewest = SIZE_MAX;
    const auto consider = [&](uint64_t candidate) {
        const auto denials = m_denials.find(candidate);
        std::vector<const std::string*> holders;
        for (const auto& [id, neighbor] : m_neighbors) {
            const bool hasDenied = denials != m_denials.end() && std::ranges::count(denials->second, id);
            if (neighbor.has.Contains(candidate) && !hasDenied)
                holders.push_back(&id);
        }
        const bool isBetter = m_isLowestFirst ? fewest == SIZE_MAX || candidate < index : holders.size() < fewest;
        if (holders.empty() || !isBetter)
            return;
        fewest = holders.size();
        index = candidate;
        peerId = *holders[candidate % holders.size()];
    };
    for (const auto& [first, last] : m_wants.Get()) {
        for (const auto& [id, neighbor] : m_neighbors) {
            const std::map<uint64_t, uint64_t>& ranges = neighbor.has.Get();
            auto range = ranges.upper_bound(first);
            if (range != ranges.begin())
                --range;
            for (; range != ranges.end() && range->first <= last && left > 0; ++range) {
                uint64_t candidate = std::max(first, range->first);
                const uint64_t end = std::min(last, range->second);
                while (candidate <= end && (m_requests.contains(candidate) || m_denials.contains(candidate)))
                    candidate++;
                if (candidate <= end) {
                    consider(candidate);
                    left--;
                }
            }
        }
    }
    for (const auto& [denied, by] : m_denials) {
        if (!m_requests.contains(denied) && m_wants.Contains(denied))
            consider(denied);
    }
    return fewest != SIZE_MAX;
}

void RtmfpGroup::AskForObjects(uint64_t nowMs)
{
    std::vector<std::pair<uint64_t, std::string>> late;
    for (const auto& [index, request] : m_requests) {
        if (nowMs >= request.endMs)
            late.emplace_back(index, request.peerId);
    }
    for (const auto& [index, peerId] : late)
        Deny(index, peerId);
    if (!std::exchange(m_mayAsk, false) || !specifier.hasReplication)
        return;
    uint64_t index = 0;
    std::string peerId;
    while (m_requests.size() < kMostRequests && ChooseObject(index, peerId)) {
        m_requests[index] = { peerId, nowMs + kObjectMs };
        std::string message(1, char(kRequest));
        AppendNumber(message, double(index));
        AppendNumber(message, double(index));
        Send(peerId, std::move(message), kObjectsOut);
        Tell({ GroupEvent::askedFor, {}, {}, double(index) });
    }
}

void RtmfpGroup::OnObject(const std::string& peerId, double id, std::string_view value)
{
    const auto request = m_requests.find(uint64_t(id));
    if (request == m_requests.end() || request->second.peerId != peerId)
        return;
    Count(kObjectsIn, value.size(), m_nowMs);
    m_mayAsk = true;
    m_requests.erase(request);
    m_denials.erase(uint64_t(id));
    m_wants.Remove(uint64_t(id), uint64_t(id));
    Tell({ GroupEvent::received, {}, std::string(value), id });
}

// Another one may have it, too.
void RtmfpGroup::Deny(uint64_t index, const std::string& peerId)
{
    const auto request = m_requests.find(index);
    if (request == m_requests.end() || request->second.peerId != peerId)
        return;
    m_mayAsk = true;
    m_requests.erase(request);
    std::vector<std::string>& denials = m_denials[index];
    denials.push_back(peerId);
    const auto mayHelp = [&](const auto& neighbor) {
        return neighbor.second.has.Contains(index) && !std::ranges::count(denials, neighbor.first);
    };
    if (std::ranges::any_of(m_neighbors, mayHelp))
        return;
    m_denials.erase(index);
    m_wants.Remove(index, index);
    Tell({ GroupEvent::notReceived, {}, {}, double(index) });
}

void RtmfpGroup::AnswerRequest(uint32_t requestId, const std::string_view* value)
{
    const LockGuard guard(m_lock);
    const auto asked = m_asked.find(requestId);
    if (asked == m_asked.end())
        return;
    std::string message(1, char(value ? kObject : kDeny));
    AppendNumber(message, asked->second.id);
    if (value)
        message += *value;
    if (message.size() <= RtmfpSendFlow::kMaxMessage)
        Send(asked->second.peerId, std::move(message), kObjectsOut);
    m_asked.erase(asked);
}

// --- Streams

void RtmfpGroup::TellOfStreams()
{
    for (const GroupStreams::Event& event : m_streams.TakeEvents())
        Tell({ event.isPublished ? GroupEvent::published : GroupEvent::unpublished, event.name });
}

bool RtmfpGroup::Publish(const std::string& name, uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    const bool isDone = specifier.hasMulticast && specifier.mayPublish && m_streams.Publish(name, nowMs);
    TellOfStreams();
    return isDone;
}

void RtmfpGroup::Unpublish(const std::string& name)
{
    const LockGuard guard(m_lock);
    m_streams.Unpublish(name);
    TellOfStreams();
}

void RtmfpGroup::PutMessage(const std::string& name, GroupStreams::Message message, uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    m_streams.Put(name, std::move(message), nowMs);
}

bool RtmfpGroup::HasReceivers(const std::string& name, uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    return m_streams.HasReceivers(name, nowMs);
}

GroupStreams::Traffic RtmfpGroup::GetStreamTraffic(const std::string& name)
{
    const LockGuard guard(m_lock);
    return m_streams.GetTraffic(name);
}

bool RtmfpGroup::Subscribe(const std::string& name)
{
    const LockGuard guard(m_lock);
    m_streams.Subscribe(name);
    return specifier.hasMulticast;
}

void RtmfpGroup::Unsubscribe(const std::string& name)
{
    const LockGuard guard(m_lock);
    m_streams.Unsubscribe(name);
}

std::vector<GroupStreams::Message> RtmfpGroup::TakeMessages(const std::string& name)
{
    const LockGuard guard(m_lock);
    return m_streams.TakeMessages(name);
}

void RtmfpGroup::SetStreamParameter(int parameter, double value)
{
    const LockGuard guard(m_lock);
    if (parameter >= 0 && parameter < GroupStreams::kParameters && std::isfinite(value) && value >= 0)
        m_streams.parameters[parameter] = value;
}

double RtmfpGroup::GetStreamParameter(int parameter)
{
    const LockGuard guard(m_lock);
    return parameter >= 0 && parameter < GroupStreams::kParameters ? m_streams.parameters[parameter] : 0;
}

// --- How much

void RtmfpGroup::Count(int rate, size_t bytes, uint64_t nowMs)
{
    const uint64_t second = nowMs / 1000;
    Second& counts = m_seconds[second % std::size(m_seconds)];
    if (counts.second != second)
        counts = { second };
    counts.bytes[rate] += bytes;
}

double RtmfpGroup::BytesPerSecond(Rate rate, uint64_t nowMs)
{
    const LockGuard guard(m_lock);
    uint64_t sum = 0;
    for (const Second& counts : m_seconds)
        sum += counts.second + std::size(m_seconds) > nowMs / 1000 ? counts.bytes[rate] : 0;
    return double(sum) / double(std::size(m_seconds));
}
