#pragma once

#include "capture/sound/SoundDecoder.h"
#include "codecs/speech/PacketLossConcealer.h"

#include <speex/speex.h>

struct NellyCodec;

// The speech codecs: mono, in packets.

class NellySoundDecoder : public SoundDecoder {
public:
    explicit NellySoundDecoder(CorePlayer* player);
    ~NellySoundDecoder() override;

    int Decode(void* output, int count) override;

protected:
    int Setup(SoundRecord* record, bool reset) override;

private:
    static constexpr int kFrame = 256;

    bool NextFrame(bool decode);

    NellyCodec* m_codec = nullptr;
    int16_t m_samples[kFrame];
    int m_used = kFrame;
    int m_consumed = 0; // bytes of the record's data
};

class SpeexSoundDecoder : public SoundDecoder {
public:
    explicit SpeexSoundDecoder(CorePlayer* player);
    ~SpeexSoundDecoder() override;

    int Decode(void* output, int count) override;
    int Conceal(int16_t* output, int count) override;
    int GetActivity() override;

protected:
    int Setup(SoundRecord* record, bool reset) override;

private:
    static constexpr int kFrame = 320;
    static constexpr int kLeastBits = 20; // fewer are no frame

    bool DecodeFrame(SpeexBits* bits); // null: the frame is lost
    int SkipFrames(int count);

    SpeexBits m_bits;
    void* m_codec;
    int16_t m_samples[kFrame];
    int m_used = kFrame;
};

class G711SoundDecoder : public SoundDecoder {
public:
    using SoundDecoder::SoundDecoder;

    int Decode(void* output, int count) override;
    int Conceal(int16_t* output, int count) override;

protected:
    int Setup(SoundRecord* record, bool reset) override;

private:
    void TakeData();
    void Remember(const int16_t* samples, int count);
    void BeginConcealing();

    static constexpr int kRoom = 1280;
    static constexpr int kRecent = 1280;

    uint8_t m_bytes[kRoom];
    int m_read = 0;
    int m_fill = 0;
    int m_taken = 0; // bytes of the record's data

    // The concealer holds sound back a little, so it joins in only when a packet is lost.
    PacketLossConcealer m_concealer;
    bool m_isConcealing = false;
    int m_frameSize = 0;            // of the last call
    int16_t m_recent[kRecent] = {}; // what was decoded last, the newest at the end
};
