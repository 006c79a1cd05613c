#pragma once

#include "capture/sound/SoundDecoder.h"
#include "codecs/BitReader.h"

// Differences of 2 to 5 bits, in packets of 4096 samples that begin with a whole one.
class AdpcmSoundDecoder : public SoundDecoder {
public:
    using SoundDecoder::SoundDecoder;

    int Decode(void* output, int count) override;

protected:
    int Setup(SoundRecord* record, bool reset) override;

private:
    static constexpr int kPacketSamples = 4096;

    struct Channel {
        int sample;
        int index; // in the table of steps
    };

    int64_t PacketBits() const { return int64_t(m_codeBits) * (kPacketSamples - 1) + 22; } // of one channel
    void SkipTo(int64_t frame);
    bool DecodeFrame();
    void ReadCode(Channel& channel);

    BitReader m_reader { nullptr, 0, BitReader::kZeros };
    int m_channelCount = 1;
    int m_codeBits = 0;  // 0: there are no data
    int64_t m_frame = 0; // the next one
    Channel m_channels[2] = {};
};
