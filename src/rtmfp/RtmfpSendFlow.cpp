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
    if (!m_isOpen || message.size() > options.maxMessage || m_waitingBytes > kMostWaiting)
        return false;
    if (message.size() <= kFragmentBytes) {
        Add(message, kWholeMessage);
        return true;
    }
    Add(message.substr(0, kFragmentBytes), kMessageBegin);
    message.remove_prefix(kFragmentBytes);
    for (; message.size() > kFragmentBytes; message.remove_prefix(kFragmentBytes))
        Add(message.substr(0, kFragmentBytes), kMessageMiddle);
    Add(message, kMessageEnd);
    return true;
}

void RtmfpSendFlow::Finish()
{
    if (m_isOpen)
        Add({}, kWholeMessage | kAbandonedFragment | kFinalFragment);
    m_isOpen = false;
}

void RtmfpSendFlow::Close()
{
    m_isOpen = false;
    m_fragments.clear();
    m_firstWaiting = 0;
    m_waitingBytes = 0;
    m_underWay = 0;
}

void RtmfpSendFlow::Add(std::string_view data, uint8_t flags)
{
    m_fragments.push_back({ m_nextNumber++, std::string(data), flags });
    m_waitingBytes += FragmentCost(m_fragments.back());
}

size_t RtmfpSendFlow::IndexOf(uint64_t number) const
{
    const uint64_t first = m_fragments.empty() ? 0 : m_fragments.front().number;
    return number < first ? m_fragments.size() : std::min<size_t>(number - first, m_fragments.size());
}

// --- Sending

RtmfpSendFlow::Fragment* RtmfpSendFlow::NextToSend()
{
    while (m_firstWaiting < m_fragments.size()
        && (m_fragments[m_firstWaiting].isDone || m_fragments[m_firstWaiting].packet))
        m_firstWaiting++;
    if (m_firstWaiting == m_fragments.size())
        return nullptr;
    Fragment& next = m_fragments[m_firstWaiting];
    return WasSent(next) || next.data.empty() || m_underWay + next.data.size() <= m_room ? &next : nullptr;
}

bool RtmfpSendFlow::IsBlocked() const
{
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
    const auto wanted = std::ranges::find_if(m_fragments,
        [](const Fragment& fragment) { return !fragment.isDone && !(fragment.flags & kAbandonedFragment); });
    return wanted == m_fragments.end() ? m_nextNumber - 1 : wanted->number - 1;
}

void RtmfpSendFlow::AppendChunk(const Fragment& fragment, uint64_t behind, std::string& packet) const
{
    std::string chunk;
    chunk.reserve(kMaxDatagram);
    const bool isNext = behind && behind + 1 == fragment.number;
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
        chunk += '\0';
    }
    chunk += fragment.data;
    ::AppendChunk(packet, isNext ? kNextUserData : kUserData, chunk);
}

void RtmfpSendFlow::OnSent(Fragment& fragment, uint64_t packet)
{
    fragment.packet = packet;
    m_waitingBytes -= FragmentCost(fragment);
    m_underWay += fragment.data.size();
    m_highestSent = std::max(m_highestSent, fragment.number);
}

// --- What became of it

void RtmfpSendFlow::OnDelivered(uint64_t first, uint64_t last, uint64_t nowMs, std::vector<uint64_t>& packets)
{
    last = std::min(last, m_highestSent);
    size_t delivered = 0;
    for (size_t i = IndexOf(std::max(first, m_fragments.empty() ? 0 : m_fragments.front().number));
         i < m_fragments.size() && m_fragments[i].number <= last; i++) {
        Fragment& fragment = m_fragments[i];
        if (fragment.isDone)
            continue;
        if (fragment.packet) {
            packets.push_back(fragment.packet);
            m_underWay -= fragment.data.size();
        } else {
            m_waitingBytes -= FragmentCost(fragment);
        }
        if (!(fragment.flags & kAbandonedFragment))
            CountsOf(nowMs).delivered++;
        delivered += FragmentCost(fragment);
        fragment.isDone = true;
        fragment.data = {};
        m_isKnown = true;
    }
    while (!m_fragments.empty() && m_fragments.front().isDone) {
        m_fragments.pop_front();
        m_firstWaiting -= m_firstWaiting ? 1 : 0;
    }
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
    m_mostWaiting = std::clamp<size_t>(m_measuredBytes * kWaitMs / passed, kLeast, kBufferLimit);
    m_measuredBytes = 0;
    m_measuredMs = nowMs;
}

bool RtmfpSendFlow::IsUnderWay(uint64_t number, uint64_t packet) const
{
    const size_t index = IndexOf(number);
    return index < m_fragments.size() && !m_fragments[index].isDone && m_fragments[index].packet == packet;
}

void RtmfpSendFlow::OnLost(uint64_t number, uint64_t packet, uint64_t nowMs)
{
    if (!IsUnderWay(number, packet))
        return;
    const size_t index = IndexOf(number);
    Fragment& fragment = m_fragments[index];
    fragment.packet = 0;
    m_underWay -= fragment.data.size();
    m_waitingBytes += FragmentCost(fragment);
    m_firstWaiting = std::min(m_firstWaiting, index);
    if (!(fragment.flags & kAbandonedFragment)) {
        CountsOf(nowMs).lost++;
        if (!options.isReliable)
            GiveUpMessageAt(index);
    }
}

// Empty fragments take the place of those that wait, so that the other end doesn't.
void RtmfpSendFlow::GiveUpMessageAt(size_t index)
{
    const auto partAt = [&](size_t i) { return m_fragments[i].flags & kMessagePart; };
    size_t first = index;
    while (first > 0 && partAt(first) != kWholeMessage && partAt(first) != kMessageBegin)
        first--;
    for (size_t i = first; i < m_fragments.size(); i++) {
        Fragment& fragment = m_fragments[i];
        const int part = partAt(i);
        if (!fragment.isDone && !fragment.packet) {
            m_waitingBytes -= fragment.data.size();
            fragment.data = {};
            fragment.flags |= kAbandonedFragment;
        }
        if (part == kWholeMessage || part == kMessageEnd)
            return;
    }
}

// --- How well it goes

RtmfpSendFlow::Second& RtmfpSendFlow::CountsOf(uint64_t nowMs)
{
    const uint64_t second = nowMs / 1000;
    Second& counts = m_seconds[second % std::size(m_seconds)];
    if (counts.second != second)
        counts = { second };
    return counts;
}

double RtmfpSendFlow::GetDeliveryRatio(uint64_t nowMs) const
{
    uint64_t delivered = 0, lost = 0;
    for (const Second& counts : m_seconds) {
        if (counts.second + std::size(m_seconds) <= nowMs / 1000)
            continue;
        delivered += counts.delivered;
        lost += counts.lost;
    }
    return delivered + lost ? double(delivered) / double(delivered + lost) : 1;
}
