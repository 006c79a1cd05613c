#include "rtmp/RtmpLink.h"

#include "memory/SerialStream.h"
#include "rtmp/RtmpHandshake.h"
#include "rtmp/RtmpTransport.h"
#include "rtmp/StreamInbox.h"
#include "runtime/Clock.h"

#include <algorithm>

static constexpr uint32_t kHandshakeMs = 10000;

RtmpLink::RtmpLink(RtmpTransport& transport, RtmpMessageListener& listener, uint32_t silenceMs)
    : m_transport(transport)
    , m_listener(listener)
    , m_silenceMs(silenceMs)
    , m_reader(*this)
{
}

bool RtmpLink::Open()
{
    if (!m_transport.ShakeHands(kHandshakeMs))
        return false;
    // Servers differ in whether the handshake counts. Counted here and not for what was
    // sent, neither side ever waits for an acknowledgement that the other doesn't owe.
    m_received = kRtmpHandshakeBytes;
    m_lastByteTime = uint32_t(GetClockMs());
    SendControlNumber(kSetChunkSizeMessage, kChunkSize);
    m_chunkSize = kChunkSize;
    return Flush();
}

// --- Receiving

// Tags as in a file: header, payload, length of both. Their times count from another
// start than the connection's.
void SplitAggregate(const TCMessage& aggregate, RtmpMessageListener& listener)
{
    SerialStream in(aggregate.Payload(), aggregate.Length());
    bool isFirst = true;
    int32_t shift = 0;
    while (in.Remaining()) {
        TCMessage::Header header;
        const uint8_t* const bytes = in.ReadBytes(sizeof header);
        if (!bytes)
            return;
        std::copy_n(bytes, sizeof header, reinterpret_cast<uint8_t*>(&header));
        const uint32_t length = uint32_t(header.length[0] << 16 | header.length[1] << 8 | header.length[2]);
        const uint8_t* const payload = in.ReadBytes(length);
        if (!payload && length)
            return;
        in.ReadU32();

        std::unique_ptr<TCMessage> message(TCMessage::Create(length));
        if (!message)
            return;
        message->header = header;
        message->SetLength(0);
        message->Append(payload, length);
        if (isFirst)
            shift = aggregate.GetTimestamp() - message->GetTimestamp();
        isFirst = false;
        message->SetTimestamp(message->GetTimestamp() + shift);
        message->SetStreamId(aggregate.GetStreamId());
        if (IsStreamMedia(*message)) // what files hold
            listener.OnMessage(std::move(message));
    }
}

bool RtmpLink::ReadStep(Wait wait)
{
    uint8_t buffer[16384];
    const uint32_t silentMs = uint32_t(GetClockMs()) - m_lastByteTime;
    const int count = m_transport.Read(buffer, sizeof buffer,
        wait != Wait::none && silentMs < m_silenceMs ? m_silenceMs - silentMs : 0, wait == Wait::untilWritable);
    if (count < 0)
        return false;
    if (count == 0)
        return WatchSilence();

    m_lastByteTime = uint32_t(GetClockMs());
    m_received += uint32_t(count);
    if (!m_reader.Take(buffer, size_t(count)))
        return false;
    if (m_receiveWindow && m_received - m_receivedAcknowledged >= m_receiveWindow) {
        m_receivedAcknowledged = m_received;
        SendControlNumber(kAcknowledgementMessage, m_received);
    }
    return Flush();
}

bool RtmpLink::WatchSilence()
{
    const uint32_t now = uint32_t(GetClockMs());
    if (now - m_lastByteTime < m_silenceMs)
        return true;
    m_lastByteTime = now;
    SerialStream ping;
    ping.WriteU16(ControlEvent::kPingRequest);
    ping.WriteU32(now);
    return SendUserControl(ping.Data(), uint32_t(ping.Size()));
}

void RtmpLink::OnMessage(std::unique_ptr<TCMessage> message)
{
    SerialStream in(message->Payload(), message->Length());
    const uint32_t number = message->Length() >= 4 ? in.ReadU32() : 0;
    switch (message->Type()) {
    case kAcknowledgementMessage:
        m_sentAcknowledged = number;
        return;
    case kUserControlMessage:
        OnUserControl(std::move(message));
        return;
    case kAcknowledgementWindowMessage:
        m_receiveWindow = number;
        return;
    case kPeerBandwidthMessage:
        if (message->Length() >= 5)
            OnPeerBandwidth(number, in.ReadByte());
        return;
    case kAggregateMessage:
        SplitAggregate(*message, m_listener);
        return;
    case kSetChunkSizeMessage: // the reader obeys this and the next by itself
    case kAbortMessage:
    case kAudioMessage:
    case kVideoMessage:
    case kData3Message:
    case kDataMessage:
    case kSharedObject3Message:
    case kSharedObjectMessage:
    case kCommand3Message:
    case kCommandMessage:
    case kOtherMessage:
    case kStageAudioMessage:
    case kStageVideoMessage:
        break;
    }
    m_listener.OnMessage(std::move(message));
}

void RtmpLink::OnUserControl(std::unique_ptr<TCMessage> message)
{
    SerialStream in(message->Payload(), message->Length());
    if (in.ReadU16() != ControlEvent::kPingRequest) {
        m_listener.OnMessage(std::move(message));
        return;
    }
    SerialStream answer;
    answer.WriteU16(ControlEvent::kPingResponse);
    answer.WriteU32(in.ReadU32());
    if (!in.Failed())
        SendControl(kUserControlMessage, answer.Data(), uint32_t(answer.Size()));
}

void RtmpLink::OnPeerBandwidth(uint32_t window, uint8_t limitType)
{
    enum { kSoft = 1, kDynamic = 2 }; // 0 is hard, as a dynamic one is after a hard one; else that is void
    if (limitType > kDynamic || (limitType == kDynamic && !m_isWindowHard))
        return;
    m_isWindowHard = limitType != kSoft;
    if (limitType == kSoft && m_sendWindow)
        window = std::min(window, m_sendWindow);
    if (window == m_sendWindow)
        return;
    m_sendWindow = window;
    SendControlNumber(kAcknowledgementWindowMessage, window);
}

// --- Sending

bool RtmpLink::IsWindowFull() const
{
    // Signed: a server may count bytes that are not counted here.
    return m_sendWindow && int32_t(m_sent - m_sentAcknowledged) > int64_t(m_sendWindow);
}

bool RtmpLink::SendWire(const std::string& chunks)
{
    m_wire += chunks;
    return Flush();
}

bool RtmpLink::SendUserControl(const void* bytes, uint32_t length)
{
    SendControl(kUserControlMessage, bytes, length);
    return Flush();
}

void RtmpLink::SendControl(TCMessageType type, const void* bytes, uint32_t length)
{
    std::unique_ptr<TCMessage> message(TCMessage::Create(length));
    if (!message || !message->Append(bytes, length))
        return;
    message->header.type = type;
    m_control.Start(std::move(message));
    while (m_control.HasMore())
        m_control.AppendChunk(m_chunkSize, m_wire);
}

void RtmpLink::SendControlNumber(TCMessageType type, uint32_t value)
{
    SerialStream out;
    out.WriteU32(value);
    SendControl(type, out.Data(), uint32_t(out.Size()));
}

bool RtmpLink::Flush()
{
    if (m_wire.empty())
        return true;
    const bool isSent = m_transport.Write(m_wire.data(), uint32_t(m_wire.size()));
    m_sent += uint32_t(m_wire.size());
    m_wire.clear();
    return isSent;
}
