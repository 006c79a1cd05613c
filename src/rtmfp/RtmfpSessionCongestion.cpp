#include "rtmfp/RtmfpSession.h"
#include "rtmfp/RtmfpSessionUnits.h"

#include <algorithm>
#include <cmath>

// How much the network carries: what the other end has heard tells how long packets are under
// way, which are lost, and how many may be.

static constexpr uint64_t kJitterMs = 2; // however short the way is

// The echo tells how long a packet and its answer were under way, without the time that the
// other end took.
void RtmfpSession::OnStamps(const RtmfpPacketHead& head)
{
    if ((head.flags & kHasStamp) && (head.stamp != m_farStamp || !m_farStampMs)) {
        m_farStamp = head.stamp;
        m_farStampMs = m_nowMs;
        m_owesEcho = true;
    }
    constexpr double kLongest = 60000; // of a round trip; more is an echo from the future
    const double sample = double(uint16_t(m_nowMs / kStampMs - head.echo) * kStampMs);
    if (!(head.flags & kHasEcho) || sample > kLongest)
        return;
    // Slowly longer, for when the way has changed.
    if (!m_hasRoundTrip || sample < m_shortestMs)
        m_shortestMs = sample;
    else
        m_shortestMs += (sample - m_shortestMs) / 10000;
    if (m_hasRoundTrip) {
        m_deviationMs += (std::abs(sample - m_roundTripMs) - m_deviationMs) / 4;
        m_roundTripMs += (sample - m_roundTripMs) / 8;
    } else {
        m_roundTripMs = sample;
        m_deviationMs = sample / 2;
    }
    m_hasRoundTrip = true;
    for (const auto& flow : m_sendFlows)
        flow->roundTripMs = RoundTripMs();
}

void RtmfpSession::OnAcknowledgement(SerialStream& in, bool isBitmap)
{
    RtmfpSendFlow* const flow = FindSendFlow(ReadVlu(in));
    constexpr uint64_t kBlock = 1024;
    const uint64_t room = std::min<uint64_t>(ReadVlu(in), 2 * RtmfpSendFlow::kMaxServerMessage / kBlock) * kBlock;
    uint64_t last = ReadVlu(in);
    if (!flow || in.Failed() || last > kMaxNumber)
        return;
    std::vector<uint64_t> packets;
    flow->SetRoom(room);
    flow->OnDelivered(0, last, m_nowMs, packets);
    if (isBitmap) {
        for (uint64_t number = last + 2; in.Remaining(); number += 8) {
            const uint8_t bits = in.ReadByte();
            for (int i = 0; i < 8; i++) {
                if (bits >> i & 1)
                    flow->OnDelivered(number + uint64_t(i), number + uint64_t(i), m_nowMs, packets);
            }
        }
    } else {
        while (in.Remaining()) {
            const uint64_t first = last + ReadVlu(in) + 2;
            last = first + ReadVlu(in);
            if (in.Failed() || first > kMaxNumber || last > kMaxNumber || last < first)
                break;
            flow->OnDelivered(first, last, m_nowMs, packets);
        }
    }
    for (const uint64_t packet : packets)
        OnHeard(packet);
}

void RtmfpSession::OnHeard(uint64_t packet)
{
    const uint64_t first = m_sent.empty() ? packet + 1 : m_sent.front().number;
    if (packet < first || packet - first >= m_sent.size() || m_sent[packet - first].isHeard)
        return;
    m_sent[packet - first].isHeard = true;
    m_highestHeard = std::max(m_highestHeard, packet);
    m_timeouts = 0;
    m_repeats = 0;
    // One that isn't filled says nothing about what more would do.
    if (double(m_underWay) >= m_window / 2 && !m_sent[packet - first].isUrgent)
        m_window += !m_hasLost ? 1 : 2 * (1 - KeptOnLoss()) / m_window;
    NoteGone(m_sent[packet - first]);
}

void RtmfpSession::NoteGone(const Sent& sent)
{
    (sent.isUrgent ? m_urgent : m_underWay)--;
}

// Half, as everybody does. But where a second's worth waits in the line, losses are so rare that whoever came late
// would get his share only after minutes. Going down nearly to what is under way without the queue, and up faster,
// comes to the same share sooner.
double RtmfpSession::KeptOnLoss() const
{
    const bool hasLongQueue = m_hasRoundTrip && m_roundTripMs > 6 * m_shortestMs + 40;
    return hasLongQueue ? std::clamp(2 * m_shortestMs / m_roundTripMs, 0.08, 0.3) : 0.5;
}

// The other end may wait with its answer.
uint64_t RtmfpSession::TimeoutMs() const
{
    const double usual = m_roundTripMs + 4 * m_deviationMs + double(kAnswerMs);
    return uint64_t(std::clamp(usual * double(1 << std::min(m_timeouts, 6)), 250.0, 10000.0));
}

// Sound is sent so seldom that three packets behind a lost one would take too long.
uint64_t RtmfpSession::OvertakenMs() const
{
    return uint64_t(m_roundTripMs * 1.25 + m_deviationMs) + kJitterMs;
}

// A packet may seem to have been heard although only an earlier copy of one of its fragments
// was, so each fragment counts.
bool RtmfpSession::IsPending(const Sent& sent) const
{
    return std::ranges::any_of(sent.fragments, [&](const auto& fragment) {
        const RtmfpSendFlow* const flow = FindSendFlow(fragment.first);
        return flow && flow->IsUnderWay(fragment.second, sent.number);
    });
}

// When all that was sent last is lost, or the one answer to it, nothing tells of that. So one
// packet is sent again long before the time is out, then another one after twice as long.
uint64_t RtmfpSession::SilentMs() const
{
    const uint64_t answerMs = m_sent.size() > 1 ? 0 : kAnswerMs;
    return (uint64_t(2 * m_roundTripMs + 4 * m_deviationMs) + kJitterMs + answerMs) << std::min(m_repeats, 10);
}

void RtmfpSession::FindLosses()
{
    constexpr uint64_t kOvertakers = 3;
    while (!m_sent.empty()) {
        const Sent& oldest = m_sent.front();
        if (IsPending(oldest)) {
            const uint64_t age = m_nowMs - oldest.sentMs;
            const bool isOvertaken = m_highestHeard >= oldest.number + kOvertakers
                || (m_highestHeard > oldest.number && age >= OvertakenMs());
            const bool isLate = age >= TimeoutMs();
            const bool isSilent = age >= SilentMs();
            if (!isOvertaken && !isLate && !isSilent)
                return;
            for (const auto& [flowId, number] : oldest.fragments) {
                if (RtmfpSendFlow* const flow = FindSendFlow(flowId))
                    flow->OnLost(number, oldest.number, m_nowMs);
            }
            if (isOvertaken || isLate)
                OnLoss(oldest.number, !isOvertaken);
            else
                m_repeats++;
        }
        if (!oldest.isHeard)
            NoteGone(oldest);
        m_sent.pop_front();
    }
}

// What there is room for goes out bit by bit: all at once it would overflow short queues, most of all after a loss.
void RtmfpSession::Pace()
{
    constexpr double kBurst = 8;
    constexpr double kLongestMs = 20; // then this machine was late, and the line empty
    constexpr double kNearMs = 2 * kStampMs;
    const double passed = double(m_nowMs - m_paceMs);
    m_paceMs = m_nowMs;
    const double perMs = m_window * (m_hasLost ? 1.25 : 2) / std::max(m_roundTripMs, 1.0);
    if (m_roundTripMs < kNearMs)
        m_credit = m_window + 1;
    else
        m_credit = std::min(m_credit + passed * perMs, std::max(kBurst, std::min(passed, kLongestMs) * perMs));
}

void RtmfpSession::OnLoss(uint64_t packet, bool isTimeout)
{
    if (packet <= m_lossSeen)
        return;
    m_timeouts += isTimeout;
    m_hasLost = true;
    m_lossSeen = m_nextPacket - 1;
    m_window = std::max(2.0, m_window * KeptOnLoss());
}
