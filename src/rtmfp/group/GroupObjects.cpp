#include "rtmfp/group/GroupObjects.h"

#include "rtmfp/RtmfpSendFlow.h"
#include "rtmfp/RtmfpWire.h"
#include "rtmfp/group/GroupValues.h"

#include <algorithm>
#include <utility>

// --- Neighbours

void GroupObjects::AddNeighbor(const std::string& peerId)
{
    m_neighbors[peerId];
    TellHave(peerId);
}

void GroupObjects::RemoveNeighbor(const std::string& peerId)
{
    m_neighbors.erase(peerId);
    m_mayAsk |= std::erase_if(m_requests, [&](const auto& request) { return request.second.peerId == peerId; }) > 0;
    std::erase_if(m_asked, [&](const auto& asked) { return asked.second.peerId == peerId; });
}

void GroupObjects::TellHave(const std::string& peerId)
{
    std::string message(1, char(kHave));
    for (const auto& [first, last] : m_has.Get()) {
        AppendNumber(message, double(first));
        AppendNumber(message, double(last));
    }
    m_send(peerId, std::move(message));
}

bool GroupObjects::Take(const std::string& peerId, std::string_view message)
{
    SerialStream in(message.data(), message.size());
    const uint8_t type = in.ReadByte();
    if (type == kHave) {
        NumberRanges has;
        while (in.Remaining()) {
            const uint64_t first = uint64_t(ReadNumber(in));
            const uint64_t last = uint64_t(ReadNumber(in));
            if (in.Failed())
                return false;
            has.Add(first, last);
        }
        m_neighbors[peerId] = std::move(has);
        m_mayAsk = true;
        return true;
    }
    const double index = ReadNumber(in);
    const double id = type == kRequest ? ReadNumber(in) : index;
    if (in.Failed())
        return false;
    if (type == kRequest)
        OnRequest(peerId, index, id);
    else if (type == kObject)
        OnObject(peerId, uint64_t(id), ReadRest(in));
    else
        OnDenied(peerId, uint64_t(id));
    return !in.Failed();
}

// --- What neighbours want

void GroupObjects::ChangeHave(bool adds, uint64_t first, uint64_t last)
{
    if (adds)
        m_has.Add(first, last);
    else
        m_has.Remove(first, last);
    for (const auto& [peerId, has] : m_neighbors)
        TellHave(peerId);
}

void GroupObjects::OnRequest(const std::string& peerId, double index, double id)
{
    constexpr ptrdiff_t kMostAsked = 32; // by a neighbour, unanswered
    const auto isOfSame = [&](const auto& asked) { return asked.second.peerId == peerId; };
    if (std::ranges::count_if(m_asked, isOfSame) >= kMostAsked)
        m_asked.erase(std::ranges::find_if(m_asked, isOfSame)); // he has long given up
    m_asked[m_nextRequest] = { peerId, id, index };
    m_tell({ GroupEvent::wanted, {}, {}, index, m_nextRequest++ });
}

void GroupObjects::Answer(uint32_t requestId, const std::string_view* value)
{
    const auto asked = m_asked.find(requestId);
    if (asked == m_asked.end())
        return;
    std::string message(1, char(value ? kObject : kDeny));
    AppendNumber(message, asked->second.id);
    if (value)
        message += *value;
    if (message.size() <= RtmfpSendFlow::kMaxMessage)
        m_send(asked->second.peerId, std::move(message));
    m_asked.erase(asked);
}

// --- What this member wants

void GroupObjects::ChangeWant(bool adds, uint64_t first, uint64_t last)
{
    if (adds)
        m_wants.Add(first, last);
    else
        m_wants.Remove(first, last);
    m_mayAsk = true;
}

// Among the first places where what is wanted and what neighbours have begin to overlap.
bool GroupObjects::Choose(uint64_t& index, std::string& peerId) const
{
    int left = 200; // neighbours may tell of a thousand ranges each
    size_t fewest = SIZE_MAX;
    const auto consider = [&](uint64_t candidate) {
        const auto denials = m_denials.find(candidate);
        std::vector<const std::string*> holders;
        for (const auto& [id, has] : m_neighbors) {
            const bool hasDenied = denials != m_denials.end() && std::ranges::count(denials->second, id);
            if (has.Contains(candidate) && !hasDenied)
                holders.push_back(&id);
        }
        const bool isBetter = isLowestFirst ? fewest == SIZE_MAX || candidate < index : holders.size() < fewest;
        if (holders.empty() || !isBetter)
            return;
        fewest = holders.size();
        index = candidate;
        peerId = *holders[candidate % holders.size()];
    };
    for (const auto& [first, last] : m_wants.Get()) {
        for (const auto& [id, has] : m_neighbors) {
            const std::map<uint64_t, uint64_t>& ranges = has.Get();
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

void GroupObjects::Advance(uint64_t nowMs)
{
    constexpr uint64_t kPatienceMs = 5000; // then another neighbour is asked
    constexpr size_t kMostRequests = 8;    // at once
    std::vector<std::pair<uint64_t, std::string>> late;
    for (const auto& [index, request] : m_requests) {
        if (nowMs >= request.endMs)
            late.emplace_back(index, request.peerId);
    }
    for (const auto& [index, peerId] : late)
        OnDenied(peerId, index);
    if (!std::exchange(m_mayAsk, false))
        return;
    uint64_t index = 0;
    std::string peerId;
    while (m_requests.size() < kMostRequests && Choose(index, peerId)) {
        m_requests[index] = { peerId, nowMs + kPatienceMs };
        std::string message(1, char(kRequest));
        AppendNumber(message, double(index));
        AppendNumber(message, double(index));
        m_send(peerId, std::move(message));
        m_tell({ GroupEvent::askedFor, {}, {}, double(index) });
    }
}

void GroupObjects::OnObject(const std::string& peerId, uint64_t index, std::string_view value)
{
    const auto request = m_requests.find(index);
    if (request == m_requests.end() || request->second.peerId != peerId)
        return;
    m_mayAsk = true;
    m_requests.erase(request);
    m_denials.erase(index);
    m_wants.Remove(index, index);
    m_tell({ GroupEvent::received, {}, std::string(value), double(index) });
}

// Another one may have it, too.
void GroupObjects::OnDenied(const std::string& peerId, uint64_t index)
{
    const auto request = m_requests.find(index);
    if (request == m_requests.end() || request->second.peerId != peerId)
        return;
    m_mayAsk = true;
    m_requests.erase(request);
    std::vector<std::string>& denials = m_denials[index];
    denials.push_back(peerId);
    const auto mayHelp = [&](const auto& neighbor) {
        return neighbor.second.Contains(index) && !std::ranges::count(denials, neighbor.first);
    };
    if (std::ranges::any_of(m_neighbors, mayHelp))
        return;
    m_denials.erase(index);
    m_wants.Remove(index, index);
    m_tell({ GroupEvent::notReceived, {}, {}, double(index) });
}
