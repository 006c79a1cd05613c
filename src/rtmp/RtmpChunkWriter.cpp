#include "rtmp/RtmpChunkWriter.h"

#include <algorithm>

static constexpr uint32_t kExtendedTime = 0xFFFFFF;

static void AppendBig(std::string& wire, uint32_t value, int bytes)
{
    while (bytes--)
        wire += char(value >> bytes * 8);
}

static void AppendBasicHeader(std::string& wire, int format, uint32_t id)
{
    const int top = format << 6;
    if (id < 64) {
        wire += char(top | id);
    } else if (id < 320) {
        wire += char(top);
        wire += char(id - 64);
    } else {
        wire += char(top | 1);
        wire += char(id - 64);
        wire += char((id - 64) >> 8);
    }
}

RtmpChunkWriter::RtmpChunkWriter(uint32_t id)
    : m_id(id)
{
}

void RtmpChunkWriter::Start(std::unique_ptr<TCMessage> message)
{
    m_message = std::move(message);
    m_sent = 0;
}

void RtmpChunkWriter::AppendChunk(uint32_t chunkSize, std::string& wire)
{
    if (!m_message)
        return;
    if (m_sent == 0) {
        AppendHeader(wire);
    } else {
        AppendBasicHeader(wire, 3, m_id);
        if (m_timeField >= kExtendedTime)
            AppendBig(wire, m_timeField, 4);
    }
    const uint32_t count = std::min(chunkSize, m_message->Length() - m_sent);
    if (count)
        wire.append(reinterpret_cast<const char*>(m_message->Payload()) + m_sent, count);
    m_sent += count;
    if (m_sent == m_message->Length())
        m_message.reset();
}

void RtmpChunkWriter::AppendHeader(std::string& wire)
{
    const int format = ChooseFormat();
    const uint32_t timestamp = m_message->GetTimestamp().Ms();
    m_timeField = format == 0 ? timestamp : timestamp - m_lastTimestamp;
    m_lastFormat = format;
    m_lastType = uint8_t(m_message->Type());
    m_lastLength = m_message->Length();
    m_lastStreamId = m_message->GetStreamId();
    m_lastTimestamp = timestamp;

    AppendBasicHeader(wire, format, m_id);
    AppendBig(wire, std::min(m_timeField, kExtendedTime), 3);
    if (format <= 1) {
        AppendBig(wire, m_lastLength, 3);
        wire += char(m_lastType);
    }
    if (format == 0) {
        for (int shift = 0; shift < 32; shift += 8) // the one little-endian number
            wire += char(m_lastStreamId >> shift);
    }
    if (m_timeField >= kExtendedTime)
        AppendBig(wire, m_timeField, 4);
}

// Never 3, a message just like the last: peers disagree on its time after format 0.
int RtmpChunkWriter::ChooseFormat() const
{
    if (m_lastFormat < 0 || m_message->GetStreamId() != m_lastStreamId
        || m_message->GetTimestamp().Ms() < m_lastTimestamp)
        return 0;
    return m_message->Type() == m_lastType && m_message->Length() == m_lastLength ? 2 : 1;
}
