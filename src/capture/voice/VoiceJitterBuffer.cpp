#include "capture/voice/VoiceJitterBuffer.h"

#include "player/CorePlayer.h"

#include <algorithm>
#include <speex/speex_jitter.h>

VoiceJitterBuffer::VoiceJitterBuffer(uint32_t soundByte, CorePlayer& player)
    : m_format(soundByte)
    , m_frameMs(SoundCodec::Of(soundByte).voiceFrameMs)
    , m_frameSamples(m_format.rate * m_frameMs / 1000)
    , m_decoder(CreateSoundDecoder(m_format.key, &player))
    , m_packets(jitter_buffer_init(m_frameMs))
{
    m_record.format = soundByte;
    if (m_decoder)
        m_decoder->Start(&m_record, SoundFeed::fresh);
}

VoiceJitterBuffer::~VoiceJitterBuffer()
{
    jitter_buffer_destroy(m_packets);
}

void VoiceJitterBuffer::Put(const uint8_t* data, size_t length, uint32_t timestamp)
{
    if (length == 0 || length > sizeof m_packet)
        return;
    constexpr uint32_t kJumpMs = 1000;
    if (m_isEnding && std::min(timestamp - m_newest, m_newest - timestamp) > kJumpMs)
        Clear(); // another microphone speaks, or another person: the rest would be waited for, or this
    if (m_isIdle && m_waiting == 0)
        jitter_buffer_reset(m_packets);
    if (m_waiting == 0)
        m_oldest = timestamp;
    m_newest = timestamp;
    m_isEnding = false;
    m_waiting++;
    JitterBufferPacket packet = {};
    packet.data = const_cast<char*>(reinterpret_cast<const char*>(data)); // it is copied
    packet.len = uint32_t(length);
    packet.timestamp = timestamp;
    packet.span = uint32_t(m_packetSpan);
    jitter_buffer_put(m_packets, &packet);
}

uint32_t VoiceJitterBuffer::WaitingMs() const
{
    if (m_isIdle && m_waiting == 0)
        return 0;
    const uint32_t next = m_isIdle ? m_oldest : uint32_t(jitter_buffer_get_pointer_timestamp(m_packets));
    return uint32_t(std::max(int32_t(m_newest - next), 0));
}

void VoiceJitterBuffer::Clear()
{
    jitter_buffer_reset(m_packets);
    m_isIdle = true;
    m_waiting = m_playedSpan = m_insertedSpan = 0;
}

int VoiceJitterBuffer::Conceal(int16_t* out)
{
    constexpr int kMostFrames = 5; // more than that sounds like a machine
    return m_isEnding || m_missing++ >= kMostFrames ? 0 : m_decoder->Conceal(out, m_frameSamples);
}

int VoiceJitterBuffer::NextFrame(int16_t* out)
{
    // The first packet waits for the second, which may be a little late.
    if (m_isIdle && m_waiting < 2 && !(m_isEnding && m_waiting > 0))
        return 0;
    if (!m_decoder)
        return 0;
    m_isIdle = false;
    const int made = m_decoder->Decode(out, m_frameSamples); // of a packet with several frames
    if (made > 0) {
        m_playedSpan += m_frameMs;
        Tick();
        return made;
    }
    if (m_playedSpan > 0)
        m_packetSpan = m_playedSpan;
    m_playedSpan = 0;
    if (m_insertedSpan > 0) {
        m_insertedSpan -= m_frameMs;
        return Conceal(out);
    }
    return NextPacket(out);
}

int VoiceJitterBuffer::NextPacket(int16_t* out)
{
    JitterBufferPacket packet = {};
    packet.data = m_packet;
    packet.len = sizeof m_packet;
    int made = 0;
    m_isOverdue = false;
    int32_t offset; // where in a late packet it would go on: all of it is played
    switch (jitter_buffer_get(m_packets, &packet, m_frameMs, &offset)) {
    case JITTER_BUFFER_OK:
        m_record.data = reinterpret_cast<const uint8_t*>(m_packet);
        m_record.dataLength = int32_t(packet.len);
        m_decoder->Start(&m_record, SoundFeed::continued);
        made = m_decoder->Decode(out, m_frameSamples);
        m_playedSpan = m_frameMs;
        m_isOverdue = int(packet.span) + offset < m_frameMs;
        m_missing = 0;
        break;
    case JITTER_BUFFER_INSERTION:
        made = Conceal(out);
        m_insertedSpan = int(packet.span) - m_frameMs;
        break;
    default:
        made = Conceal(out);
        if (m_isEnding) {
            m_isIdle = true;
            m_waiting = 0;
        }
    }
    // Time is best stretched or cut where nobody speaks.
    constexpr int kQuiet = 30;
    if (m_decoder->GetActivity() < kQuiet)
        jitter_buffer_update_delay(m_packets, &packet, nullptr);
    Tick();
    return made;
}

// The library takes it for a mistake when more is played of a packet than was still due.
void VoiceJitterBuffer::Tick()
{
    if (!m_isOverdue)
        jitter_buffer_tick(m_packets);
}
