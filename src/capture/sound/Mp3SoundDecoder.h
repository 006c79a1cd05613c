#pragma once

#include "capture/sound/SoundDecoder.h"
#include "capture/sound/SoundResampler.h"
#include "codecs/mp3/Mp3Decoder.h"
#include "codecs/mp3/Mp3FrameFinder.h"

// MP3 sound, brought to the rate and channels that the record names.
class Mp3SoundDecoder : public SoundDecoder {
public:
    explicit Mp3SoundDecoder(CorePlayer* player);
    ~Mp3SoundDecoder() override;

    int Start(SoundRecord* record, SoundFeed kind, bool scanLength = false) override;
    void Reload(SoundRecord* record) override { Start(record, SoundFeed::fresh); }
    int Decode(void* output, int count) override;
    int GetStatus() override { return m_codec ? 0 : kFailed; }

private:
    static constexpr int kMaxFrame = 1152 * 2; // samples

    int64_t SkipFrames(int64_t frames);
    bool DecodeFrame();
    bool Feed();
    void FindSyncAgain();
    int Deliver(int16_t* output, int count);

    Mp3Decoder* m_codec = nullptr; // null: it has failed for good
    SoundResampler m_resampler;
    double m_streamRate = 44100;
    int m_streamChannels = 2;
    int m_length = 0;   // of the data
    int m_consumed = 0; // bytes of them that the codec has, or that are no sound
    Mp3FrameFinder m_finder;
    int m_lastFrame = 0; // where the last one began that the codec got
    int m_frameLeft = 0; // bytes of it that are still to come
    int64_t m_skip = 0;  // frames to leave out first
    bool m_isFresh = true;
    int m_ready = 0; // decoded samples that wait in m_samples
    int m_used = 0;  // of them
    int16_t m_samples[kMaxFrame];
};
