#pragma once

#include "capture/sound/SoundDecoder.h"
#include "swf/SoundRecord.h"

#include <cstdint>

class CorePlayer;
struct JitterBuffer_;

// Packets of Speex or G.711 that come early, late, twice or never leave here as an even
// flow of samples. They wait packed and are decoded when they are due.
class VoiceJitterBuffer : public FixedObject {
public:
    static constexpr int kMostSamples = 320; // of a frame

    VoiceJitterBuffer(uint32_t soundByte, CorePlayer& player);
    ~VoiceJitterBuffer();
    VoiceJitterBuffer(const VoiceJitterBuffer&) = delete;
    VoiceJitterBuffer& operator=(const VoiceJitterBuffer&) = delete;

    bool IsFor(uint32_t soundByte) const { return (soundByte & 0xf0) == m_format.key; }
    int Rate() const { return m_format.rate; }

    void Put(const uint8_t* data, size_t length, uint32_t timestamp);
    uint32_t WaitingMs() const; // of what came
    void Clear();
    void EndRun() { m_isEnding = true; } // silence follows, so nothing is missing

    // The next samples, mono; 0: silence.
    int NextFrame(int16_t* out);

private:
    int NextPacket(int16_t* out);
    int Conceal(int16_t* out);
    void Tick();

    const SoundFormat m_format;
    const int m_frameMs;
    const int m_frameSamples;
    OwnedPtr<SoundDecoder> m_decoder;
    JitterBuffer_* const m_packets;
    SoundRecord m_record;
    char m_packet[1024]; // that is being decoded

    bool m_isIdle = true; // until the next packet
    bool m_isEnding = false;
    bool m_isOverdue = false; // what is played now: hardly any of it was still due
    int m_waiting = 0;        // packets that came while it was idle
    uint32_t m_oldest = 0;    // the time of the first of them
    uint32_t m_newest = 0;    // that of the last packet
    int m_packetSpan = 40;    // ms
    int m_playedSpan = 0;     // ms of the last packet
    int m_insertedSpan = 0;   // ms that are still to be filled
    int m_missing = 0;        // frames in a row
};
