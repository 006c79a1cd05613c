/*
 * Exchanges numbered objects with neighbours. Take handles their messages, and Advance, called
 * again and again with the time, tells them what is here, gives up late requests and sends new
 * ones. A wanted index gets an entry in m_requests, which stays when the object has come, until
 * Judge. A good object ends the wish; a bad, late or refused one puts the neighbour into
 * m_denials, and another holder is asked, until none is left. Whatever may open a new chance sets
 * m_mayAsk, without which Advance doesn't search.
 */
#include "rtmfp/group/GroupObjects.h"

#include "rtmfp/RtmfpSendFlow.h"
#include "rtmfp/RtmfpWire.h"
#include "rtmfp/group/GroupValues.h"

#include <algorithm>
#include <tuple>
#include <utility>

// --- Neighbours

void GroupObjects::AddNeighbor(const std::string& peerId)
{
    m_neighbors[peerId];
    // A newcomer is told at once, since Advance tells only after a change.
    TellHave(peerId);
}

void GroupObjects::RemoveNeighbor(const std::string& peerId)
{
    m_neighbors.erase(peerId);
    // Requests whose object has come stay, as Judge can still decide about them.
    std::erase_if(
        m_requests, [&](const auto& request) { return request.second.peerId == peerId && !request.second.hasCome; });
    // The next Advance then also calls FailHopeless: the one that left may have been the last that
    // could help.
    m_mayAsk = true;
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
            // Collected aside, so that a broken message leaves the former ranges as they were. A
            // good one replaces them all.
            has.Add(first, last);
        }
        m_neighbors[peerId].has = std::move(has);
        m_mayAsk = true;
        return true;
    }
    const auto index = uint64_t(ReadNumber(in));
    // A request has two numbers, the index and an id that the asker wants back. Answers begin with
    // that id, and since Ask sends the index as the id, it is the index here.
    const double id = type == kRequest ? ReadNumber(in) : double(index);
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
    m_hasChanged = true;
}

// Neighbours choose their ids themselves, and two may choose the same, so each request gets a
// number of its own from m_nextRequest. The entry has to exist before Answer is called, which
// finds the neighbour and its id there.
void GroupObjects::OnRequest(const std::string& peerId, uint64_t index, double id)
{
    constexpr ptrdiff_t kMostAsked = 32; // by a neighbour, unanswered
    const auto isOfSame = [&](const auto& asked) { return asked.second.peerId == peerId; };
    if (std::ranges::count_if(m_asked, isOfSame) >= kMostAsked)
        m_asked.erase(std::ranges::find_if(m_asked, isOfSame)); // this neighbour gave its oldest wish up long ago
    m_asked[m_nextRequest] = { peerId, id };
    if (m_has.Contains(index))
        m_tell({ GroupEvent::wanted, {}, {}, double(index), m_nextRequest++, false, peerId });
    else // scripts would answer with whatever stands there
        Answer(m_nextRequest++, nullptr);
}

// Null refuses. The entry goes with the answer, so a second answer to the same request does
// nothing, nor does one to a neighbour that has left.
void GroupObjects::Answer(uint32_t requestId, const std::string_view* value)
{
    const auto asked = m_asked.find(requestId);
    if (asked == m_asked.end())
        return;
    std::string message(1, char(value ? kObject : kDeny));
    AppendNumber(message, asked->second.id);
    if (value)
        message += *value;
    // What doesn't fit into a message is refused instead. The second call ends here, since a
    // refusal is just a type and a number.
    if (message.size() > RtmfpSendFlow::kMaxMessage) {
        Answer(requestId, nullptr);
        return;
    }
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
    // Requests that are under way stay, even if their index is no longer wanted.
    m_mayAsk = true;
}

// An object that has come but isn't judged yet no longer keeps its neighbour busy, so it doesn't
// count.
size_t GroupObjects::WishesTo(const std::string& peerId) const
{
    return size_t(std::ranges::count_if(
        m_requests, [&](const auto& request) { return request.second.peerId == peerId && !request.second.hasCome; }));
}

// Null when no neighbour may be asked now. A neighbour that has failed gets a single wish at a time.
const std::string* GroupObjects::ChooseHolder(uint64_t index, size_t& trusted)
{
    const auto denials = m_denials.find(index);
    const std::string* chosen = nullptr;
    std::tuple<int, size_t, uint32_t> least;
    trusted = 0;
    for (const auto& [peerId, neighbor] : m_neighbors) {
        if (!neighbor.has.Contains(index)
            || (denials != m_denials.end() && std::ranges::count(denials->second, peerId)))
            continue;
        const size_t wishes = WishesTo(peerId);
        // Holders without failures, which Choose takes as the measure of how rare an object is.
        trusted += neighbor.failures == 0;
        // Failures weigh more than load: a neighbour with no failure and 3 wishes goes before one
        // with 1 failure and none. Chance decides between equals.
        const std::tuple rank(neighbor.failures, wishes, uint32_t(m_random()));
        if ((neighbor.failures && wishes) || (chosen && rank > least))
            continue;
        chosen = &peerId;
        least = rank;
    }
    return chosen;
}

// Among the first places where what is wanted overlaps with what each neighbour has. Of equally rare ones everybody
// takes another one, by chance: so they get the rest from each other.
bool GroupObjects::Choose(uint64_t& index, std::string& peerId)
{
    using Rank = std::tuple<bool, uint64_t, uint32_t>; // nobody trusted has it; how rare, or its number; chance
    constexpr int kMostPlaces = 50;                    // a neighbour may tell of thousands
    constexpr int kTries = 4;
    Rank least;
    bool isFound = false;
    const auto consider = [&](uint64_t candidate) {
        size_t trusted = 0;
        const std::string* const holder = ChooseHolder(candidate, trusted);
        // An index that only failed neighbours have comes last. Otherwise the lowest number wins,
        // or the one with the fewest trusted holders: 1 goes before 3.
        const Rank rank(trusted == 0, isLowestFirst ? candidate : trusted, uint32_t(m_random()));
        if (!holder || (isFound && rank >= least))
            return;
        isFound = true;
        least = rank;
        index = candidate;
        peerId = *holder;
    };
    const auto considerFrom = [&](uint64_t candidate, uint64_t first, uint64_t last) {
        // Walks on from the candidate, and round at the end, to the first index that is neither
        // asked for nor denied. With 2 requests and 1 denial, 4 steps are enough: at most 3
        // indexes can be taken, so a longer search would only meet the same ones again.
        for (size_t left = m_requests.size() + m_denials.size() + 1; left > 0; left--) {
            if (!m_requests.contains(candidate) && !m_denials.contains(candidate))
                return consider(candidate);
            candidate = candidate == last ? first : candidate + 1;
        }
    };
    for (const auto& [id, neighbor] : m_neighbors) {
        const std::map<uint64_t, uint64_t>& ranges = neighbor.has.Get();
        int left = kMostPlaces;
        for (auto wanted = m_wants.Get().begin(); wanted != m_wants.Get().end() && left > 0; ++wanted) {
            // The range before may reach into the wanted one. If 10 to 20 is wanted and a
            // neighbour has 5 to 12 and 15 to 30, upper_bound finds the second; one step back adds
            // the first, and the overlaps are 10 to 12 and 15 to 20.
            auto range = ranges.upper_bound(wanted->first);
            if (range != ranges.begin())
                --range;
            for (; range != ranges.end() && range->first <= wanted->second && left > 0; ++range) {
                const uint64_t first = std::max(wanted->first, range->first);
                const uint64_t last = std::min(wanted->second, range->second);
                if (first > last)
                    continue;
                left--;
                if (isLowestFirst)
                    considerFrom(first, first, last);
                // Rarity is compared among a few samples, since looking at every index of a long
                // range would take too long.
                for (int i = 0; i < kTries && !isLowestFirst; i++)
                    considerFrom(std::uniform_int_distribution<uint64_t>(first, last)(m_random), first, last);
            }
        }
    }
    // considerFrom passes over denied indexes, so they get their turn here. ChooseHolder leaves
    // out those that have refused.
    for (const auto& [denied, by] : m_denials) {
        if (!m_requests.contains(denied) && m_wants.Contains(denied))
            consider(denied);
    }
    return isFound;
}

void GroupObjects::Ask(uint64_t index, const std::string& peerId)
{
    std::string message(1, char(kRequest));
    AppendNumber(message, double(index));
    AppendNumber(message, double(index));
    m_send(peerId, std::move(message));
    m_tell({ GroupEvent::askedFor, {}, {}, double(index) });
}

// A neighbour that sends a little of an object now and then may have a slow line, or never come to the end. Another
// neighbour with nothing else to do then gets the same wish, and the first whole answer counts.
void GroupObjects::AskOthersToo()
{
    constexpr uint64_t kLongMs = 10000;
    for (auto& [index, request] : m_requests) {
        if (request.hasCome)
            continue;
        Neighbor& slow = m_neighbors[request.peerId];
        // Counts from the last whole object that the neighbour brought, if that was later than the
        // request: asked at 0 and having brought another at 7000, it has time until 17000.
        if (m_nowMs - std::max(request.askedMs, slow.broughtMs) < kLongMs)
            continue;
        const auto denials = m_denials.find(index);
        const auto mayHelp = [&, &index = index, &request = request](const auto& neighbor) {
            const auto& [peerId, other] = neighbor;
            return other.has.Contains(index) && other.failures <= slow.failures && !WishesTo(peerId)
                && peerId != request.peerId && !std::ranges::count(request.slower, peerId)
                && (denials == m_denials.end() || !std::ranges::count(denials->second, peerId));
        };
        const auto helper = std::ranges::find_if(m_neighbors, mayHelp);
        if (helper == m_neighbors.end())
            continue;
        // Only after the search, since mayHelp compares with this count. The slow one loses its
        // trust until good objects make up for it.
        slow.failures++;
        // The slow one is remembered, as OnObject still accepts the object from it.
        request.slower.push_back(std::exchange(request.peerId, helper->first));
        request.askedMs = m_nowMs;
        Ask(index, helper->first);
    }
}

// A large one takes long on a slow line: its neighbour has failed when nothing more comes of what it was asked for.
void GroupObjects::Advance(uint64_t nowMs)
{
    constexpr uint64_t kPatienceMs = 5000;
    constexpr uint64_t kTellMs = 100;
    constexpr size_t kMostRequests = 8; // at once
    // TakePart and OnObject get no time of their own and use this one.
    m_nowMs = nowMs;
    // Changes within 100 ms go out as one message.
    if (m_hasChanged && nowMs - m_toldMs >= kTellMs) {
        m_hasChanged = false;
        m_toldMs = nowMs;
        for (const auto& [peerId, neighbor] : m_neighbors)
            TellHave(peerId);
    }
    // Collected first, because OnFailed erases from m_requests, which would disturb the loop.
    std::vector<std::pair<uint64_t, std::string>> late;
    for (const auto& [index, request] : m_requests) {
        // Any progress of the neighbour extends the time for all that it was asked for: asked at 0
        // and heard at 4000, it is late at 9000.
        if (!request.hasCome && nowMs - std::max(request.askedMs, m_neighbors[request.peerId].heardMs) >= kPatienceMs)
            late.emplace_back(index, request.peerId);
    }
    for (const auto& [index, peerId] : late)
        OnFailed(peerId, index);
    AskOthersToo();
    // Comes after the failures above, which set m_mayAsk: so a replacement is asked in the same
    // call.
    if (!std::exchange(m_mayAsk, false))
        return;
    FailHopeless();
    uint64_t index = 0;
    std::string peerId;
    // Objects that wait for Judge take up places, too, so a slow listener also slows the asking.
    while (m_requests.size() < kMostRequests && Choose(index, peerId)) {
        m_requests[index] = { peerId, nowMs };
        Ask(index, peerId);
    }
}

// Sees the beginning of a message that is still arriving, and keeps its neighbour from being late.
// One that was replaced as too slow no longer counts.
void GroupObjects::TakePart(const std::string& peerId, std::string_view begun)
{
    constexpr size_t kLeast = 1000; // bytes that count as a sign of life
    SerialStream in(begun.data(), begun.size());
    if (in.ReadByte() != kObject)
        return;
    const auto request = m_requests.find(uint64_t(ReadNumber(in)));
    if (in.Failed() || request == m_requests.end() || request->second.peerId != peerId)
        return;
    Neighbor& neighbor = m_neighbors[peerId];
    // After 3000 bytes, 3999 are no progress yet, but 4000 are. Fewer than before mean that
    // another message has begun, which counts at once.
    if (begun.size() >= neighbor.partBytes && begun.size() - neighbor.partBytes < kLeast)
        return;
    neighbor.partBytes = begun.size();
    neighbor.heardMs = m_nowMs;
}

void GroupObjects::OnObject(const std::string& peerId, uint64_t index, std::string_view value)
{
    const auto request = m_requests.find(index);
    // Objects that nobody asked for, and second copies, are dropped. Besides the neighbour asked
    // last, the slower ones before it may deliver.
    if (request == m_requests.end() || request->second.hasCome
        || (request->second.peerId != peerId && !std::erase(request->second.slower, peerId)))
        return;
    request->second.hasCome = true;
    // Whoever brought it answers for it: Judge compares with this peer.
    request->second.peerId = peerId;
    Neighbor& neighbor = m_neighbors[peerId];
    neighbor.heardMs = neighbor.broughtMs = m_nowMs;
    neighbor.partBytes = 0;
    m_tell({ GroupEvent::received, {}, std::string(value), double(index), 0, false, peerId });
}

// The verdict on an object that OnObject has told of. It counts only for the neighbour that
// brought it, since the index may have been asked of another one meanwhile.
void GroupObjects::Judge(uint64_t index, const std::string& from, bool isGood)
{
    const auto request = m_requests.find(index);
    if (request == m_requests.end() || request->second.peerId != from || !request->second.hasCome)
        return;
    if (!isGood) {
        OnFailed(from, index);
        return;
    }
    m_mayAsk = true;
    m_requests.erase(request);
    m_denials.erase(index);
    // Ends the wish, but doesn't add the index to m_has; that takes ChangeHave.
    m_wants.Remove(index, index);
    // One good object makes up for one failure, so after two failures it takes two to be trusted
    // again.
    if (const auto neighbor = m_neighbors.find(from); neighbor != m_neighbors.end() && neighbor->second.failures)
        neighbor->second.failures--;
}

// Drops objects that have come without a verdict. Their indexes are still in m_wants, so they can
// be asked for again.
void GroupObjects::ForgetUnjudged()
{
    m_mayAsk |= std::erase_if(m_requests, [](const auto& request) { return request.second.hasCome; }) > 0;
}

void GroupObjects::OnFailed(const std::string& peerId, uint64_t index)
{
    // This is what sets a failure apart from a mere refusal, which costs no trust.
    if (const auto neighbor = m_neighbors.find(peerId); neighbor != m_neighbors.end())
        neighbor->second.failures++;
    OnDenied(peerId, index);
}

// Another one may have it, too.
void GroupObjects::OnDenied(const std::string& peerId, uint64_t index)
{
    const auto request = m_requests.find(index);
    // A refusal by a slower neighbour changes nothing, as another one is at work on the wish.
    if (request == m_requests.end() || request->second.peerId != peerId)
        return;
    m_mayAsk = true;
    m_requests.erase(request);
    m_denials[index].push_back(peerId);
    FailHopeless();
}

// All neighbours that had these objects have refused them, or have gone.
void GroupObjects::FailHopeless()
{
    for (auto denial = m_denials.begin(); denial != m_denials.end();) {
        const uint64_t index = denial->first;
        const auto mayHelp = [&](const auto& neighbor) {
            return neighbor.second.has.Contains(index) && !std::ranges::count(denial->second, neighbor.first);
        };
        // While a request is under way, the list of those that refused is kept for the next
        // choice.
        if (m_requests.contains(index) || std::ranges::any_of(m_neighbors, mayHelp)) {
            ++denial;
            continue;
        }
        denial = m_denials.erase(denial);
        if (!m_wants.Contains(index))
            continue;
        // Without this the index would be asked for again as soon as somebody has it. If it is
        // wanted anew later, all neighbours may be asked, since their refusals are forgotten.
        m_wants.Remove(index, index);
        m_tell({ GroupEvent::notReceived, {}, {}, double(index) });
    }
}
