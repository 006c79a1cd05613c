/*
 * Cuts messages into numbered fragments and keeps each until the other end has it or the flow is
 * closed. Send queues them, the session asks NextToSend, writes with AppendChunk and reports
 * OnSent; later OnDelivered removes a fragment or OnLost makes it wait again. A fragment's packet
 * tells its state: 0 while it waits, else the packet it is under way in. The byte counts and
 * m_firstWaiting mirror that state and must change along with it.
 */
#include "rtmfp/RtmfpSendFlow.h"

#include "rtmfp/RtmfpUserData.h"
#include "rtmfp/RtmfpWire.h"

#include <algorithm>

static constexpr size_t kFragmentBytes = 1080;
static constexpr size_t kOverhead = 32; // of a fragment, however short it is

static size_t FragmentCost(const RtmfpSendFlow::Fragment& fragment)
{
    return fragment.data.size() + kOverhead;
}

size_t RtmfpSendFlow::CostOf(size_t message)
{
    // For 2500 bytes: three fragments, so 2500 + 3 * 32 = 2596. An empty message still costs 32.
    return message + (message / kFragmentBytes + 1) * kOverhead;
}

RtmfpSendFlow::RtmfpSendFlow(uint64_t id, Options options)
    : id(id)
    , options(std::move(options))
{
}

// --- What waits

bool RtmfpSendFlow::Send(std::string_view message)
{
    // Checked before adding, so a message that is accepted may take the total past kMostWaiting.
    if (!m_isOpen || message.size() > options.maxMessage || m_waitingBytes > kMostWaiting)
        return false;
    const uint64_t first = m_nextNumber;
    if (message.size() <= kFragmentBytes) {
        Add(message, kWholeMessage, first);
        return true;
    }
    Add(message.substr(0, kFragmentBytes), kMessageBegin, first);
    message.remove_prefix(kFragmentBytes);
    // Stops at exactly one fragment's worth, so the end is never empty: 2160 bytes become a
    // beginning and an end of 1080 each.
    for (; message.size() > kFragmentBytes; message.remove_prefix(kFragmentBytes))
        Add(message.substr(0, kFragmentBytes), kMessageMiddle, first);
    Add(message, kMessageEnd, first);
    return true;
}

void RtmfpSendFlow::Finish()
{
    // The end has a number of its own behind all that waits, so it is sent again when lost, like
    // any other fragment. A second call adds nothing.
    if (m_isOpen)
        Add({}, kWholeMessage | kAbandonedFragment | kFinalFragment, m_nextNumber);
    m_isOpen = false;
}

void RtmfpSendFlow::Close()
{
    m_isOpen = false;
    // Later reports about these fragments find no match and change nothing.
    m_fragments.clear();
    m_firstWaiting = 0;
    m_waitingBytes = 0;
    m_underWay = 0;
}

void RtmfpSendFlow::Add(std::string_view data, uint8_t flags, uint64_t message)
{
    m_fragments.push_back({ m_nextNumber++, std::string(data), flags, message });
    m_waitingBytes += FragmentCost(m_fragments.back());
}

size_t RtmfpSendFlow::IndexOf(uint64_t number) const
{
    // Numbers only grow at the back and removal keeps their order, so a binary search works.
    return size_t(std::ranges::lower_bound(m_fragments, number, {}, &Fragment::number) - m_fragments.begin());
}

// --- Sending

RtmfpSendFlow::Fragment* RtmfpSendFlow::NextToSend()
{
    while (m_firstWaiting < m_fragments.size() && m_fragments[m_firstWaiting].packet)
        m_firstWaiting++;
    if (m_firstWaiting == m_fragments.size())
        return nullptr;
    Fragment& next = m_fragments[m_firstWaiting];
    // The room limits only new data. What was sent before goes again regardless, since the other
    // end can't pass on what follows without it.
    return WasSent(next) || next.data.empty() || m_underWay + next.data.size() <= m_room ? &next : nullptr;
}

bool RtmfpSendFlow::IsBlocked() const
{
    // Doesn't look at the room itself, so it tells of a blocked flow only after NextToSend has
    // returned null.
    return m_firstWaiting < m_fragments.size() && m_underWay == 0;
}

size_t RtmfpSendFlow::ChunkSize(const Fragment& fragment) const
{
    constexpr size_t kHead = 18; // of a chunk, with rather long numbers
    constexpr size_t kOptionHeads = 12;
    return kHead + fragment.data.size() + (m_isKnown ? 0 : options.metadata.size() + kOptionHeads);
}

// What the other end lacks up to here, it will never get.
uint64_t RtmfpSendFlow::ForwardNumber() const
{
    // If 5 and 6 are given up and 7 is wanted, this gives 6. With nothing wanted it is the last
    // number handed out.
    const auto wanted = std::ranges::find_if(
        m_fragments, [](const Fragment& fragment) { return !(fragment.flags & kAbandonedFragment); });
    return wanted == m_fragments.end() ? m_nextNumber - 1 : wanted->number - 1;
}

void RtmfpSendFlow::AppendChunk(const Fragment& fragment, uint64_t behind, std::string& packet) const
{
    std::string chunk;
    chunk.reserve(kMaxDatagram);
    // Directly behind its predecessor in the packet, a fragment needs neither flow nor number, as
    // both follow from the chunk before.
    const bool isNext = behind && behind + 1 == fragment.number;
    // Repeated in each packet until a delivery proves that one arrived; within a packet the flow's
    // first chunk is enough.
    const bool hasOptions = !m_isKnown && !behind;
    chunk += char(fragment.flags | (hasOptions ? kHasOptions : 0));
    if (!isNext) {
        AppendVlu(chunk, id);
        AppendVlu(chunk, fragment.number);
        // One that is itself given up is told of by its flag.
        AppendVlu(chunk, fragment.number - std::min(ForwardNumber(), fragment.number));
    }
    if (hasOptions) {
        AppendOption(chunk, kFlowMetadata, options.metadata);
        if (options.answers) {
            std::string answered;
            AppendVlu(answered, options.answers);
            AppendOption(chunk, kAnsweredFlow, answered);
        }
        // Ends the options, so that the data can be told from them.
        chunk += '\0';
    }
    chunk += fragment.data;
    ::AppendChunk(packet, isNext ? kNextUserData : kUserData, chunk);
}

void RtmfpSendFlow::OnSent(Fragment& fragment, uint64_t packet)
{
    fragment.packet = packet;
    // Waiting bytes include the overhead, but those under way are data alone, as they are measured
    // against the other end's room.
    m_waitingBytes -= FragmentCost(fragment);
    m_underWay += fragment.data.size();
    m_highestSent = std::max(m_highestSent, fragment.number);
}

// --- What became of it

void RtmfpSendFlow::OnDelivered(uint64_t first, uint64_t last, uint64_t nowMs, std::vector<uint64_t>& packets)
{
    // Numbers that were never sent can't be acknowledged away.
    last = std::min(last, m_highestSent);
    size_t delivered = 0;
    const size_t begin = IndexOf(first);
    size_t end = begin;
    for (; end < m_fragments.size() && m_fragments[end].number <= last; end++) {
        const Fragment& fragment = m_fragments[end];
        if (fragment.packet) {
            // Fragments that shared a packet add its number more than once.
            packets.push_back(fragment.packet);
            m_underWay -= fragment.data.size();
        } else {
            // It was taken for lost and waited to go again, but had come after all.
            m_waitingBytes -= FragmentCost(fragment);
        }
        if (!(fragment.flags & kAbandonedFragment))
            CountsOf(nowMs).delivered++;
        delivered += FragmentCost(fragment);
        m_isKnown = true;
    }
    m_fragments.erase(m_fragments.begin() + ptrdiff_t(begin), m_fragments.begin() + ptrdiff_t(end));
    // Moves back by as many as were removed before it. With 2 to 4 removed (end is 5), 7 becomes
    // 4, 4 becomes 2, and 1 stays.
    m_firstWaiting -= std::clamp(m_firstWaiting, begin, end) - begin;
    Measure(delivered, nowMs);
}

void RtmfpSendFlow::Measure(size_t delivered, uint64_t nowMs)
{
    constexpr uint64_t kPeriodMs = 250, kWaitMs = 500;
    constexpr size_t kLeast = 4 << 10;
    m_measuredBytes += delivered;
    const uint64_t passed = nowMs - m_measuredMs;
    if (passed < kPeriodMs)
        return;
    // What leaves in half a second at the measured rate: 20000 bytes in 250 ms allow 40000, while
    // 50000 would allow 100000 and are held to kBufferLimit.
    m_mostWaiting = std::clamp<size_t>(m_measuredBytes * kWaitMs / passed, kLeast, kBufferLimit);
    m_measuredBytes = 0;
    m_measuredMs = nowMs;
}

bool RtmfpSendFlow::IsUnderWay(uint64_t number, uint64_t packet) const
{
    const size_t index = IndexOf(number);
    // The packet has to match too: a fragment already sent again isn't lost along with its earlier
    // packet.
    return index < m_fragments.size() && m_fragments[index].number == number && m_fragments[index].packet == packet;
}

void RtmfpSendFlow::OnLost(uint64_t number, uint64_t packet, uint64_t nowMs)
{
    if (!IsUnderWay(number, packet))
        return;
    const size_t index = IndexOf(number);
    Fragment& fragment = m_fragments[index];
    // Has to come before GiveUp, which passes over fragments that have a packet.
    fragment.packet = 0;
    m_underWay -= fragment.data.size();
    m_waitingBytes += FragmentCost(fragment);
    m_firstWaiting = std::min(m_firstWaiting, index);
    if (!(fragment.flags & kAbandonedFragment)) {
        CountsOf(nowMs).lost++;
        if (!options.isReliable)
            GiveUp(fragment.message);
    }
}

// Empty fragments take the place of those that wait, so that the other end doesn't.
void RtmfpSendFlow::GiveUp(uint64_t message)
{
    // Begins with the message's first fragment that is still kept. Those under way are left alone;
    // if one is lost later, OnLost comes back here.
    for (size_t i = IndexOf(message); i < m_fragments.size() && m_fragments[i].message == message; i++) {
        Fragment& fragment = m_fragments[i];
        if (fragment.packet)
            continue;
        // Only the data is taken off, since the empty fragment still goes out and keeps its
        // overhead.
        m_waitingBytes -= fragment.data.size();
        fragment.data = {};
        fragment.flags |= kAbandonedFragment;
    }
}

// --- How well it goes

RtmfpSendFlow::Second& RtmfpSendFlow::CountsOf(uint64_t nowMs)
{
    const uint64_t second = nowMs / 1000;
    // Five slots are used in turn: second 12 falls on slot 2 and clears what second 7 left there.
    Second& counts = m_seconds[second % std::size(m_seconds)];
    if (counts.second != second)
        counts = { second };
    return counts;
}

double RtmfpSendFlow::GetDeliveryRatio(uint64_t nowMs) const
{
    uint64_t delivered = 0, lost = 0;
    for (const Second& counts : m_seconds) {
        // Slots are cleared only on writing, so old ones are passed over here: in second 12, those
        // of 7 and before.
        if (counts.second + std::size(m_seconds) <= nowMs / 1000)
            continue;
        delivered += counts.delivered;
        lost += counts.lost;
    }
    return delivered + lost ? double(delivered) / double(delivered + lost) : 1;
}
