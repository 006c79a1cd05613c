#include "rtmfp/RtmfpSession.h"

#include "rtmfp/RtmfpKeys.h"
#include "rtmfp/RtmfpSessionUnits.h"
#include "rtmfp/RtmfpUserData.h"

#include <algorithm>
#include <utility>

static constexpr size_t kMaxPacket = 1160; // unsealed
static constexpr size_t kMaxMetadata = 40; // it goes beside a whole fragment
static constexpr size_t kMaxChunksBytes = 16 << 10;
static constexpr size_t kAnswerRoom = 450;     // the longest acknowledgement takes less
static constexpr size_t kMaxWaiting = 7 << 20; // in all flows that come, beside the longest message
static constexpr size_t kMaxKnownFlows = 1024; // with those that have ended
static constexpr uint64_t kMaxAhead = 1 << 20; // fragments
static constexpr uint64_t kEndedFlowMs = 60000;
static constexpr uint64_t kStepsMs[] = { 500, 1000, 2000, 4000, 8000 }; // between tries
static constexpr uint64_t kPatienceMs = 10000;                          // with an end that says nothing
static constexpr uint64_t kAgainMs = 1000;                              // so often it is asked then
static constexpr uint64_t kSoonAgainMs = 300;                           // or after a pause of this machine

RtmfpSession::RtmfpSession(
    uint32_t id, bool isInitiator, Far far, const RtmfpSessionKeys& keys, RtmfpListener& listener, uint64_t nowMs)
    : id(id)
    , isInitiator(isInitiator)
    , madeMs(nowMs)
    , far(std::move(far))
    , nearNonce(keys.nearNonce)
    , farNonce(keys.farNonce)
    , m_listener(listener)
    , m_out(keys.out)
    , m_in(keys.in)
    , m_nowMs(nowMs)
    , m_silenceLimitMs(this->far.isServer ? 30000 : kPatienceMs)
    , m_patienceMs(this->far.isServer ? 90000 : kPatienceMs)
    , m_lastHeardMs(nowMs)
    , m_pingedMs(nowMs)
    , m_calledMs(nowMs)
{
    if (isInitiator) // the other end believes it with the first packet that comes
        SendChunk(kPing, {});
}

std::shared_ptr<RtmfpSendFlow> RtmfpSession::OpenFlow(RtmfpSendFlow::Options options)
{
    const bool fits = options.metadata.size() <= kMaxMetadata;
    options.maxMessage = maxMessage;
    const auto flow = std::make_shared<RtmfpSendFlow>(m_nextFlow++, std::move(options));
    flow->roundTripMs = RoundTripMs();
    if (m_state == State::open && fits && m_sendFlows.size() < kMaxFlows)
        m_sendFlows.push_back(flow);
    else
        flow->Close();
    return flow;
}

void RtmfpSession::SendChunk(RtmfpChunkType type, std::string_view payload)
{
    std::string chunk;
    AppendChunk(chunk, type, payload);
    if (m_chunksBytes + chunk.size() > kMaxChunksBytes || chunk.size() >= kMaxPacket - 8)
        return;
    m_chunksBytes += chunk.size();
    m_chunks.push_back(std::move(chunk));
}

void RtmfpSession::Close()
{
    if (m_state != State::open) {
        End();
        return;
    }
    m_state = State::closing;
    m_pings = 0;
    m_pingedMs = m_nowMs;
    SendChunk(kSessionClose, {});
    for (const auto& flow : m_sendFlows)
        flow->Close();
}

void RtmfpSession::End()
{
    m_state = State::ended;
    for (const auto& flow : m_sendFlows)
        flow->Close();
    m_sendFlows.clear();
}

bool RtmfpSession::IsIdle() const
{
    return std::ranges::all_of(m_sendFlows, [](const auto& flow) { return flow->IsEmpty(); });
}

RtmfpSendFlow* RtmfpSession::FindSendFlow(uint64_t flowId) const
{
    const auto flow = std::ranges::find_if(m_sendFlows, [&](const auto& one) { return one->id == flowId; });
    return flow == m_sendFlows.end() ? nullptr : flow->get();
}

RtmfpReceiveFlow* RtmfpSession::FindReceiveFlow(uint64_t flowId)
{
    const auto flow = std::ranges::find(m_receiveFlows, flowId, &RtmfpReceiveFlow::id);
    return flow == m_receiveFlows.end() ? nullptr : &*flow;
}

// --- Receiving

bool RtmfpSession::Receive(std::string_view datagram, uint64_t nowMs)
{
    m_nowMs = nowMs;
    const uint64_t newest = m_in.LastNumber();
    std::string packet;
    if (m_state == State::ended || !m_in.Open(datagram, packet) || packet.empty()
        || (packet[0] & kFromMask) != (isInitiator ? kFromResponder : kFromInitiator))
        return false;
    constexpr uint64_t kSilenceMs = 1000;
    if (nowMs - m_lastHeardMs >= kSilenceMs) {
        m_backMs = nowMs;
        m_timeouts = m_repeats = 0; // what waits to be sent again waits no longer
    }
    m_lastHeardMs = nowMs;
    if (m_state == State::unproven) {
        m_state = State::open;
        m_wasOpened = true;
        m_pings = 0;
        if (whenProven)
            whenProven();
        m_listener.OnSessionOpened(*this);
    }
    ReadPacket(packet);
    return m_in.LastNumber() > newest;
}

std::string RtmfpSession::MakeQuestion(std::string_view text)
{
    std::string packet(1, char(isInitiator ? kFromInitiator : kFromResponder));
    AppendChunk(packet, kPing, text);
    return m_out.Seal(far.sessionId, packet);
}

void RtmfpSession::ReadPacket(std::string_view packet)
{
    SerialStream in(packet.data(), packet.size());
    const RtmfpPacketHead head = ReadHead(in);
    if (in.Failed() || !HasWholeChunks(packet.substr(in.Position())))
        return;
    OnStamps(head);
    m_lastFlow = 0;
    for (RtmfpChunk chunk; m_state != State::ended && ReadChunk(in, chunk);)
        OnChunk(chunk.type, chunk.payload);
    if (m_lastFlow)
        m_unanswered++;
    if (m_unanswered >= 2 && m_answerMs)
        m_answerMs = m_nowMs;
}

void RtmfpSession::OnChunk(uint8_t type, std::string_view payload)
{
    SerialStream in(payload.data(), payload.size());
    switch (type) {
    case kPing:
        SendChunk(kPingReply, payload);
        break;
    case kPingReply:
        lastAnswer = payload;
        if (payload == m_question)
            m_question.clear();
        break;
    case kUserData:
    case kNextUserData:
        OnUserData(in, type == kNextUserData);
        break;
    case kAcknowledgeBitmap:
    case kAcknowledgeRanges:
        OnAcknowledgement(in, type == kAcknowledgeBitmap);
        break;
    case kBufferProbe:
        if (RtmfpReceiveFlow* const flow = FindReceiveFlow(ReadVlu(in)))
            AnswerBy(*flow, m_nowMs);
        break;
    case kFlowException:
        if (RtmfpSendFlow* const flow = FindSendFlow(ReadVlu(in)))
            flow->Close();
        break;
    case kForwardedHello:
        OnForwardedHello(in);
        break;
    case kSessionClose:
        m_chunks.clear();
        m_chunksBytes = 0;
        SendChunk(kSessionCloseReply, {});
        m_hasFarClosed = true;
        break;
    case kSessionCloseReply:
        if (m_state == State::closing)
            End();
        break;
    default:
        break;
    }
}

void RtmfpSession::OnForwardedHello(SerialStream& in)
{
    constexpr size_t kMaxForwarded = 10;
    ForwardedHello hello;
    hello.discriminator = ReadVluText(in);
    hello.address = ReadAddress(in);
    hello.tag = ReadRest(in);
    if (!in.Failed() && far.isServer && forwardedHellos.size() < kMaxForwarded)
        forwardedHellos.push_back(std::move(hello));
}

void RtmfpSession::OnUserData(SerialStream& in, bool isNext)
{
    const uint8_t flags = in.ReadByte();
    if (isNext && !m_lastFlow)
        return;
    if (isNext) {
        m_lastNumber++;
    } else {
        m_lastFlow = ReadVlu(in);
        m_lastNumber = ReadVlu(in);
        m_lastForward = m_lastNumber - std::min(ReadVlu(in), m_lastNumber);
    }
    const std::string_view body = ReadRest(in);
    if (in.Failed() || m_lastNumber == 0 || m_lastNumber > kMaxNumber) {
        m_lastFlow = 0;
        return;
    }
    SerialStream rest(body.data(), body.size());
    if (flags & kHasOptions) {
        for (RtmfpOption option; ReadOption(rest, option);) { }
        if (rest.Failed())
            return;
    }
    const std::string_view options = body.substr(0, rest.Position());
    RtmfpReceiveFlow* flow = FindReceiveFlow(m_lastFlow);
    if (!flow)
        flow = AcceptFlow(m_lastFlow, options);
    if (!flow)
        return;

    const size_t before = flow->WaitingBytes();
    const bool isAwaited = m_lastNumber == flow->Next();
    if (m_lastNumber > flow->Next() + kMaxAhead || (m_waitingBytes > kMaxWaiting + maxMessage && !isAwaited)
        || !flow->Take(m_lastNumber, m_lastForward, flags, ReadRest(rest)))
        return;
    m_waitingBytes += flow->WaitingBytes() - before;
    AnswerBy(*flow, flow->HasGap() || !isAwaited ? m_nowMs : m_nowMs + kAnswerMs);
}

RtmfpReceiveFlow* RtmfpSession::AcceptFlow(uint64_t flowId, std::string_view options)
{
    if (m_state != State::open)
        return nullptr;
    const std::string_view answered = FindOption(options, kAnsweredFlow);
    SerialStream in(answered.data(), answered.size());
    const uint64_t answers = answered.empty() ? 0 : ReadVlu(in);
    const auto isActive = [](const RtmfpReceiveFlow& flow) { return !flow.endedMs; };
    if (!options.empty() && m_receiveFlows.size() < kMaxKnownFlows
        && size_t(std::ranges::count_if(m_receiveFlows, isActive)) < kMaxFlows) {
        m_receiveFlows.emplace_back(flowId, std::string(FindOption(options, kFlowMetadata)), answers, maxMessage);
        if (m_listener.OnFlow(*this, m_receiveFlows.back()))
            return &m_receiveFlows.back();
        m_receiveFlows.pop_back();
    }
    std::string refusal;
    AppendVlu(refusal, flowId);
    AppendVlu(refusal, 0);
    SendChunk(kFlowException, refusal);
    return nullptr;
}

void RtmfpSession::Deliver()
{
    for (RtmfpReceiveFlow& flow : m_receiveFlows) {
        const uint64_t roomBefore = RoomFor(flow);
        for (std::string message; m_state == State::open;) {
            const size_t before = flow.WaitingBytes();
            const std::string* const next = flow.NextMessage();
            if (!next || !m_listener.MayTake(*this, flow, *next) || !flow.PopMessage(message))
                break;
            m_waitingBytes -= before - flow.WaitingBytes();
            m_listener.OnMessage(*this, flow, std::move(message));
        }
        if (flow.Begun().size() != std::exchange(flow.toldBytes, flow.Begun().size()) && m_state == State::open)
            m_listener.OnPart(*this, flow, flow.Begun());
        const uint64_t narrow = flow.MaxWaiting() / 2;
        if (roomBefore < narrow && RoomFor(flow) >= narrow)
            AnswerBy(flow, m_nowMs);
        if (flow.HasEnded() && !flow.endedMs && !flow.NextMessage()) {
            flow.endedMs = m_nowMs;
            m_listener.OnFlowEnded(*this, flow);
        }
    }
    std::erase_if(m_receiveFlows,
        [this](const RtmfpReceiveFlow& flow) { return flow.endedMs && m_nowMs - flow.endedMs > kEndedFlowMs; });
}

// --- Answers

uint64_t RtmfpSession::RoomFor(const RtmfpReceiveFlow& flow) const
{
    const auto left = [](uint64_t limit, uint64_t used) { return limit > used ? limit - used : 0; };
    return std::min(left(flow.MaxWaiting(), flow.WaitingBytes()), left(kMaxWaiting + maxMessage, m_waitingBytes));
}

void RtmfpSession::AnswerBy(RtmfpReceiveFlow& flow, uint64_t dueMs)
{
    flow.owesAnswer = true;
    m_answerMs = m_answerMs ? std::min(m_answerMs, dueMs) : dueMs;
}

void RtmfpSession::AppendAnswers(std::string& packet)
{
    for (RtmfpReceiveFlow& flow : m_receiveFlows) {
        if (!flow.owesAnswer)
            continue;
        if (packet.size() + kAnswerRoom > kMaxPacket)
            return; // the rest goes with the next packet
        flow.AppendAcknowledgement(packet, RoomFor(flow));
        flow.owesAnswer = false;
    }
    m_answerMs = 0;
    m_unanswered = 0;
}

// --- Sending

// Sound needs so little that it goes out though the network seems full.
std::shared_ptr<RtmfpSendFlow> RtmfpSession::ChooseFlow()
{
    constexpr uint64_t kUrgentPackets = 32;
    std::shared_ptr<RtmfpSendFlow> best;
    m_isPaced = false;
    for (const auto& flow : m_sendFlows) {
        const bool isUrgent = flow->options.isUrgent;
        if ((isUrgent ? m_urgent >= kUrgentPackets : double(m_underWay) >= m_window)
            || (best && flow->options.priority <= best->options.priority) || !flow->NextToSend())
            continue;
        if (isUrgent || m_credit >= 1)
            best = flow;
        else
            m_isPaced = true;
    }
    return best;
}

bool RtmfpSession::AppendUserData(std::string& packet)
{
    bool isPressing = false;
    Sent sent { m_nextPacket, m_nowMs };
    while (const std::shared_ptr<RtmfpSendFlow> flow = ChooseFlow()) {
        uint64_t behind = 0;
        RtmfpSendFlow::Fragment* fragment = flow->NextToSend();
        for (; fragment && packet.size() + flow->ChunkSize(*fragment) <= kMaxPacket; fragment = flow->NextToSend()) {
            isPressing |= flow->options.isUrgent && flow->WasSent(*fragment);
            sent.isUrgent &= flow->options.isUrgent;
            sent.isRepeated |= flow->WasSent(*fragment);
            flow->AppendChunk(*fragment, behind, packet);
            flow->OnSent(*fragment, m_nextPacket);
            sent.fragments.emplace_back(flow->id, fragment->number);
            behind = fragment->number;
        }
        m_sendFlows.remove(flow);
        m_sendFlows.push_back(flow);
        if (fragment)
            break; // the packet is full
    }
    if (sent.fragments.empty())
        return false;
    if (sent.isUrgent) {
        m_urgent++;
    } else {
        m_underWay++;
        m_credit = std::max(m_credit - 1, 0.0);
    }
    m_sent.push_back(std::move(sent));
    m_nextPacket++;
    return isPressing;
}

bool RtmfpSession::MakeDatagram(uint64_t nowMs, std::string& datagram)
{
    m_nowMs = nowMs;
    if (m_state == State::ended)
        return false;
    if (!m_again.empty()) {
        datagram = m_out.Seal(far.sessionId, std::exchange(m_again, {}));
        return true;
    }
    const bool sendsData = m_state == State::open && ChooseFlow();
    const bool answers = m_answerMs && (m_answerMs <= nowMs || sendsData);
    if (m_chunks.empty() && !sendsData && !answers)
        return false;

    std::string packet(1, char(kHasStamp | (isInitiator ? kFromInitiator : kFromResponder)));
    AppendBigEndian(packet, nowMs / kStampMs, 2);
    if (m_owesEcho) {
        packet[0] |= kHasEcho;
        AppendBigEndian(packet, m_farStamp + (nowMs - m_farStampMs) / kStampMs, 2);
        m_owesEcho = false;
    }
    while (!m_chunks.empty() && packet.size() + m_chunks.front().size() <= kMaxPacket) {
        packet += m_chunks.front();
        m_chunksBytes -= m_chunks.front().size();
        m_chunks.pop_front();
    }
    if (answers)
        AppendAnswers(packet);
    // What has been lost once and can't wait goes out twice.
    if (sendsData && AppendUserData(packet))
        m_again = packet;
    datagram = m_out.Seal(far.sessionId, packet);
    if (m_hasFarClosed)
        End();
    return true;
}

// --- Time

void RtmfpSession::Advance(uint64_t nowMs, bool takesMessages)
{
    m_nowMs = nowMs;
    NoticePause();
    FindLosses();
    Pace();
    std::erase_if(m_sendFlows, [](const auto& flow) { return flow->IsDone(); });
    if (takesMessages)
        Deliver();
    SendProbes();
    KeepAlive();
}

// While the other end has no room, its acknowledgement that it has some again may get lost.
void RtmfpSession::SendProbes()
{
    const auto blocked
        = std::ranges::find_if(m_sendFlows, [](const auto& flow) { return flow->IsBlocked() && !flow->NextToSend(); });
    if (blocked == m_sendFlows.end()) {
        m_probes = 0;
        m_probeMs = 0;
        return;
    }
    if (m_probeMs && m_nowMs >= m_probeMs) {
        std::string probe;
        AppendVlu(probe, (*blocked)->id);
        SendChunk(kBufferProbe, probe);
        m_probeMs = 0;
    }
    if (!m_probeMs)
        m_probeMs = m_nowMs + (uint64_t(1000) << std::min(m_probes++, 3));
}

void RtmfpSession::SetSilenceLimit(uint32_t ms)
{
    m_silenceLimitMs = std::clamp<uint32_t>(ms, 5000, 120000);
    m_patienceMs = kPatienceMs;
}

// After a long pause of this machine the other end has most likely given up. What it said before may still arrive, so
// only the answer to a question tells.
void RtmfpSession::NoticePause()
{
    if (m_nowMs - m_calledMs >= m_silenceLimitMs) {
        m_question.clear();
        AppendBigEndian(m_question, m_nowMs, 8);
        m_askedMs = m_nowMs;
        m_pingedMs = 0;
    }
    m_calledMs = m_nowMs;
}

// A bad line loses some of the questions and answers, but not all.
void RtmfpSession::AskWhetherItIsThere()
{
    const bool hasPaused = !m_question.empty();
    if (!hasPaused && m_nowMs - m_lastHeardMs < m_silenceLimitMs) {
        m_askedMs = 0;
        return;
    }
    if (!m_askedMs)
        m_askedMs = m_nowMs;
    if (m_nowMs - m_askedMs >= (hasPaused ? kAgainMs + 2 * RoundTripMs() : m_patienceMs)) {
        m_hasLostTouch = true;
        End();
    } else if (m_nowMs - m_pingedMs >= (hasPaused ? kSoonAgainMs : kAgainMs)) {
        m_pingedMs = m_nowMs;
        SendChunk(kPing, m_question);
    }
}

void RtmfpSession::KeepAlive()
{
    if (m_state == State::open)
        return AskWhetherItIsThere();
    if (m_state == State::ended || m_nowMs - m_pingedMs < kStepsMs[m_pings])
        return;
    m_pingedMs = m_nowMs;
    m_pings++;
    if (size_t(m_pings) == std::size(kStepsMs))
        End();
    else if (m_state == State::closing)
        SendChunk(kSessionClose, {});
    else if (isInitiator)
        SendChunk(kPing, {});
}

uint64_t RtmfpSession::NextCallMs() const
{
    uint64_t next = m_state == State::open ? std::max(m_lastHeardMs + m_silenceLimitMs, m_pingedMs + kAgainMs)
                                           : m_pingedMs + kStepsMs[std::min<size_t>(m_pings, std::size(kStepsMs) - 1)];
    if (!m_question.empty())
        next = std::min(next, m_pingedMs + kSoonAgainMs);
    if (m_isPaced)
        next = std::min(next, m_paceMs + 1);
    if (m_answerMs)
        next = std::min(next, m_answerMs);
    if (m_probeMs)
        next = std::min(next, m_probeMs);
    if (!m_sent.empty()) {
        const bool isOvertaken = m_highestHeard > m_sent.front().number;
        const uint64_t waitMs = isOvertaken ? OvertakenMs() : SilentMs();
        next = std::min(next, m_sent.front().sentMs + std::min(waitMs, TimeoutMs()));
    }
    return next;
}
