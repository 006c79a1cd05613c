#include "media/playback/AppendedBytes.h"

#include <algorithm>
#include <cstring>

static constexpr size_t kTagEnd = 4; // the length of the tag before

void AppendedBytes::Append(const uint8_t* bytes, size_t length)
{
    if (m_state == State::seeking || m_state == State::foreign)
        return;
    m_bytes.erase(m_bytes.begin(), m_bytes.begin() + ptrdiff_t(m_read));
    m_read = 0;
    m_bytes.insert(m_bytes.end(), bytes, bytes + length);
}

bool AppendedBytes::SkipHeader()
{
    constexpr size_t kHeader = 9;
    if (Waiting() < kHeader)
        return false;
    const uint8_t* const header = m_bytes.data() + m_read;
    if (memcmp(header, "FLV", 3) != 0) {
        m_state = State::foreign;
        return false;
    }
    m_hasVideo = header[4] & 1;
    const size_t length = size_t(header[5]) << 24 | size_t(header[6]) << 16 | size_t(header[7]) << 8 | header[8];
    m_skip = std::max(length, kHeader) + kTagEnd;
    m_state = State::tags;
    return true;
}

DecoderPayload AppendedBytes::Next()
{
    if (m_state == State::header && !SkipHeader())
        return nullptr;
    if (m_state != State::tags)
        return nullptr;
    const size_t skipped = std::min(m_skip, Waiting());
    m_read += skipped;
    m_skip -= skipped;
    m_position += int64_t(skipped);
    TCMessage::Header header;
    if (m_skip > 0 || Waiting() < sizeof header)
        return nullptr;
    memcpy(&header, m_bytes.data() + m_read, sizeof header);
    const uint32_t length = uint32_t(header.length[0]) << 16 | uint32_t(header.length[1]) << 8 | header.length[2];
    if (Waiting() - sizeof header < length)
        return nullptr;
    const std::shared_ptr<TCMessage> message(TCMessage::Create(length));
    if (!message)
        return nullptr;
    message->Append(m_bytes.data() + m_read + sizeof header, length);
    message->header = header;
    message->SetStreamId(0);

    // Where there are pictures one can only begin with a whole one.
    m_hasVideo |= IsVideo(*message);
    const StreamTime time = message->GetTimestamp();
    if (!m_hasVideo || IsKeyFrame(*message))
        m_seekPoints.push_back({ time.Seconds(), m_position });
    m_read += sizeof header + length;
    m_position += int64_t(sizeof header + length);
    m_skip = kTagEnd;

    if (!m_isRebased) {
        m_first = time;
        m_firstTime = m_lastTime;
    }
    m_isRebased = true;
    // Another kind's first message may be a little older than the very first.
    m_lastTime = m_first ? uint32_t(std::max<int64_t>(m_firstTime + int64_t(time - *m_first), 0)) : time.Ms();
    message->SetTimestamp(m_lastTime);
    if (IsVideo(*message) && message->Length() > 0)
        m_videoCodec = VideoCodecOf(*message);
    return message;
}

bool AppendedBytes::TakeSeekPoint(SeekPoint& point)
{
    if (m_seekPoints.empty())
        return false;
    point = m_seekPoints.front();
    m_seekPoints.pop_front();
    return true;
}

void AppendedBytes::Reset(bool hasHeader)
{
    m_isRebased &= m_position == 0;
    m_state = hasHeader ? State::header : State::tags;
    m_bytes.clear();
    m_read = m_skip = 0;
    m_position = 0;
}

void AppendedBytes::Seek(int32_t ms)
{
    Reset(true);
    m_state = State::seeking;
    m_lastTime = uint32_t(ms);
    m_isRebased = false;
}

DecoderPayload AppendedBytes::MakeEnd() const
{
    static constexpr uint8_t kEnd[] = { kKeyFrame << 4 | kAvcVideo, kAvcEnd, 0, 0, 0, 0 };
    if (m_videoCodec != kAvcVideo)
        return nullptr;
    const auto message = std::make_shared<TCMessage>(uint32_t(sizeof kEnd));
    message->Append(kEnd, sizeof kEnd);
    message->header.type = kVideoMessage;
    message->SetTimestamp(m_lastTime);
    return message;
}
