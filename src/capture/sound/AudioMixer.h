#pragma once

#include "capture/sound/MixerChannel.h"
#include "capture/sound/SoundFormat.h"

class CoreGlobals;

// One block of mixed sound, as the device and the stage microphone see it.
struct MixBuffer {
    uint8_t* data;
    int size;  // bytes
    int index; // 0 to 31
};

// The program's one sound output: it keeps the channels that play, and mixes them into
// the buffers of a device.
//
// The main thread lists and removes channels; the playback thread mixes under
// CoreGlobals::soundLock and only marks those that have ended. Operations without a
// comment are for the main thread.
class AudioMixer : public FixedObject {
public:
    static constexpr int kMaxChannels = 64;
    static constexpr int kMaxBuffers = 32;
    static constexpr int kSpectrumFrames = 512;

    explicit AudioMixer(CoreGlobals& globals);
    virtual ~AudioMixer();
    AudioMixer(const AudioMixer&) = delete;
    AudioMixer& operator=(const AudioMixer&) = delete;

    // False when there are too many sounds, or there is nothing to play. At most 32, 8 of them from content below
    // SWF 8; besides, 32 that come over connections.
    bool AddChannel(MixerChannel* channel, int priority);
    // In each tick of a player: removes what has ended, brings volumes and positions up to
    // date and lets scripts make samples.
    void ServiceGeneratedSounds(CorePlayer* player);

    void StopChannel(MixerChannel* channel);
    void StopAll();
    void StopPlayer(CorePlayer* player); // without completion events
    void StopAllAccessible(const SecurityContext* accessor, const CorePlayer* player);
    void StopSoundsOf(const ScriptThread* clip, const char* exportName); // null: all
    void StopChannelsOfSource(const SoundRecord* sound);
    void StopChannelsOfObject(const ScriptThread* movie);
    void SetOwnerOfSource(const SoundRecord* sound, SecurityContext* context); // where its data really come from

    bool HasChannelOfPlayer(const CorePlayer* player) const;
    bool IsSoundPlaying(const SoundRecord* sound) const;
    bool AreSoundsInaccessible(const SecurityContext* accessor) const;
    void DetachDisplayObject(const SObject* node);
    void ReopenForPlayer(const CorePlayer* player); // when the device has closed meanwhile

    uint32_t GetOutputFormat() const { return m_format; }
    bool IsOpen() const { return m_isOpen; }
    int SamplesPerBuffer() const { return m_samplesPerBuffer; } // at 44100 Hz
    int BufferedFrames() const { return m_bufferCount * m_samplesPerBuffer; }
    void Shutdown();

    // The first 512 frames of the last buffer, and the contexts of all content that is heard in it;
    // a null one is unknown. From the first call on they are kept.
    struct Spectrum {
        int16_t samples[2][kSpectrumFrames];
        SecurityContext* owners[kMaxChannels];
        int ownerCount;
    };
    void GetSpectrum(Spectrum& out);

protected:
    // Both are called under the sound lock. Opening starts a playback thread, which calls
    // ServiceBuffers; closing ends it without waiting.
    virtual bool OpenDevice(uint32_t format) = 0;
    virtual void CloseDevice() = 0;
    virtual void WaitUntilClosed() = 0; // without the lock

    // ---- For the playback thread, under the sound lock

    void MixInto(const MixBuffer& buffer);
    void BufferDone(int index, uint32_t timeMs); // it has been played
    // Of the sounds in it, those that the opened movie may access.
    MixBuffer RecordedPart(int index) const
    {
        const int size = m_samplesPerBuffer * FrameBytes();
        return { m_recorded + ptrdiff_t(index) * size, size, index };
    }
    bool IsShortOfData() const; // a sound that a script feeds is late
    // After ten seconds of silence: the device is closed from now on.
    bool CloseWhenIdle();

    CoreGlobals& m_globals;
    int m_bufferCount = 4;

private:
    friend class ChannelPass;

    void MakeRoom();
    bool TryToAdd(MixerChannel* channel, int priority);
    bool StartChannel(MixerChannel* channel);
    bool HasPlace(const MixerChannel& added, int priority) const;
    void ReapStopped();
    void ResumeStreams(const CorePlayer* player);
    void Retire(MixerChannel* channel);
    template <class Condition> void StopWhere(Condition condition);
    int FrameBytes() const { return SoundFormat(m_format).FrameBytes(); }
    void NoteSpectrum(const MixBuffer& buffer);

    MixerChannel* m_channels = nullptr; // in the order of their starts
    std::atomic<bool> m_isOpen { false };
    const uint32_t m_format = SoundFormat::kBest;
    int m_samplesPerBuffer = 2048; // at 44100 Hz
    int m_silentBuffers = 0;       // in a row
    uint8_t* m_scratch[2] = {};    // one channel's block
    int32_t* m_sum = nullptr;      // of all
    uint8_t* m_recorded = nullptr; // see RecordedPart
    bool m_wantsSpectrum = false;
    Spectrum m_spectrum = {};
};
