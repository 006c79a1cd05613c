#pragma once

#include "capture/sound/SoundDecoder.h"
#include "memory/Locks.h"

// Samples that a script makes while they play: a second of 16-bit stereo at 44100 Hz. The
// main thread writes, the playback thread reads.
class ScriptSoundSource : public SoundDecoder {
public:
    explicit ScriptSoundSource(CorePlayer* player);
    ~ScriptSoundSource() override { FixedFree(m_frames); }

    int Start(SoundRecord* record, SoundFeed kind, bool scanLength = false) override;
    int Decode(void* output, int count) override;
    int GetStatus() override; // kEnded once all has been read
    int GetAvailableSamples() override;
    ScriptSoundSource* AsScriptSource() override { return this; }

    // Pairs of floats, full scale 1. Frames beyond the room push the oldest out.
    void Write(const float* pairs, int frames);
    // Whether the script is to be asked: before the device, which holds so many frames,
    // could run dry.
    bool WantsMore(int deviceFrames);
    int64_t Position(); // frames written since the start
    void SetEnded();    // what is there still plays

private:
    static constexpr int kRoom = 44100;

    CriticalSectionLock m_lock;
    int16_t* m_frames;
    int m_read = 0;
    int m_count = 0;
    int m_largestBlock = 0;
    int64_t m_written = 0;
    bool m_isEnded = false;
};
