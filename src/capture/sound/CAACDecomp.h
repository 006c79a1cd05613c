#pragma once

#include "capture/sound/SoundDecoder.h"
#include "capture/sound/SoundResampler.h"
#include "codecs/aac/AacDecoder.h"
#include "runtime/ByteBuffer.h"

// AAC in the packets of streams: a type byte, then a configuration (0) or one access unit
// (1). Each Start feeds a packet; Decode gives stereo at 44100 Hz.
class CAACDecomp : public SoundDecoder {
public:
    explicit CAACDecomp(CorePlayer* player);
    ~CAACDecomp() override;

    // The record's sample count becomes what the packet gives. Configurations answer
    // their seek count, which is left out, or an AacResult.
    int Start(SoundRecord* record, SoundFeed kind, bool scanLength = false) override;
    int Decode(void* output, int count) override;
    bool Describe(CharString* text) override;

private:
    static constexpr int kMaxFrames = 16;
    static constexpr int kRoom = 0x60000; // bytes of decoded sound

    void Clear();
    int Configure(SoundRecord& record);
    int DecodePacket(const uint8_t* data, int length);
    int ProduceSamples(int16_t* output, int count);

    AacDecoder m_decoder;
    bool m_isConfigured = false;
    bool m_hasInfo = false;
    int m_channels = 1;
    int m_profile = 0;
    int m_sampleRate = 44100;
    ByteBuffer m_configuration; // the packet
    AacPcmBuffer m_pcm;
    AacFrameRecord m_frames[kMaxFrames] = {}; // in m_pcm, oldest first
    int m_frameCount = 0;
    int64_t m_skip = 0; // output frames
    int m_filterRate = 0;
    SoundResampler m_resampler;
};
