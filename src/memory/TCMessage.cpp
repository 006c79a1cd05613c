#include "memory/TCMessage.h"

#include <algorithm>
#include <cstring>

// --- The header's big-endian fields

static uint32_t Get24(const uint8_t (&bytes)[3])
{
    return uint32_t(bytes[0] << 16 | bytes[1] << 8 | bytes[2]);
}

static void Put24(uint8_t (&bytes)[3], uint32_t value)
{
    bytes[0] = uint8_t(value >> 16);
    bytes[1] = uint8_t(value >> 8);
    bytes[2] = uint8_t(value);
}

uint32_t TCMessage::Length() const
{
    return std::min(Get24(header.length), m_capacity);
}

StreamTime TCMessage::GetTimestamp() const
{
    return StreamTime(Get24(header.timestamp) | uint32_t(header.timestampHigh) << 24);
}

void TCMessage::SetTimestamp(StreamTime time)
{
    Put24(header.timestamp, time.Ms());
    header.timestampHigh = uint8_t(time.Ms() >> 24);
}

uint32_t TCMessage::GetStreamId() const
{
    return Get24(header.streamId);
}

void TCMessage::SetStreamId(uint32_t id)
{
    Put24(header.streamId, id);
}

void TCMessage::SetLength(uint32_t length)
{
    Put24(header.length, std::min(length, m_capacity));
}

int TCMessage::GetMediaKind() const
{
    const MessageKind kind = Kind();
    return kind == MessageKind::audio ? 0 : kind == MessageKind::video ? 1 : kind == MessageKind::other ? 3 : 2;
}

// --- Payload

TCMessage::TCMessage(uint32_t capacity)
{
    if (capacity > kMaxLength)
        AbortTooLarge();
    if (capacity > 0)
        m_payload = static_cast<uint8_t*>(FixedAlloc(capacity));
    m_capacity = capacity;
}

TCMessage* TCMessage::Create(uint32_t capacity)
{
    TCMessage* message = new (kMayFail) TCMessage(0);
    if (message && !message->Reserve(capacity)) {
        delete message;
        return nullptr;
    }
    return message;
}

TCMessage::~TCMessage()
{
    FixedFree(m_payload);
}

TCMessage* TCMessage::Clone() const
{
    TCMessage* copy = Create(Length());
    if (!copy)
        return nullptr;
    copy->Append(m_payload, Length());
    copy->header = header;
    copy->isResetMarker = isResetMarker;
    copy->isGeneratedEndOfSequence = isGeneratedEndOfSequence;
    copy->isBehindMedia = isBehindMedia;
    copy->originalTimestamp = originalTimestamp;
    copy->compositionOffset = compositionOffset;
    return copy;
}

bool TCMessage::Reserve(uint32_t capacity)
{
    if (capacity <= m_capacity)
        return true;
    if (capacity > kMaxLength)
        return false;
    uint8_t* payload = static_cast<uint8_t*>(FixedAlloc(capacity, kMayFail));
    if (!payload)
        return false;
    if (m_payload)
        memcpy(payload, m_payload, m_capacity);
    FixedFree(m_payload);
    m_payload = payload;
    m_capacity = capacity;
    return true;
}

bool TCMessage::Resize(uint32_t length)
{
    if (!Reserve(length))
        return false;
    SetLength(length);
    return true;
}

bool TCMessage::Append(const void* data, uint32_t size)
{
    const uint32_t length = Length();
    if (size > kMaxLength - length)
        return false;
    // Room to spare, so that a message built from many pieces isn't copied for each.
    const uint32_t needed = length + size;
    if (needed > m_capacity && !Reserve(std::min(std::max(needed, m_capacity * 2), kMaxLength)) && !Reserve(needed))
        return false;
    if (size > 0)
        memcpy(m_payload + length, data, size);
    SetLength(needed);
    return true;
}
