#pragma once

#include "capture/sound/MixerChannel.h"
#include "scriptapi/events/EventDispatcher.h"

class SoundObject;
class SoundTransformObject;

// One playing sound of a script.
class SoundChannelObject final : public EventDispatcherObject, public SoundOwnerHooks {
public:
    using EventDispatcherObject::EventDispatcherObject;
    ~SoundChannelObject() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // False when the mixer doesn't take it.
    bool start(SoundObject* sound, double startMs, int loops);

    // --- Natives

    double get_position();
    SoundTransformObject* get_soundTransform();
    void set_soundTransform(SoundTransformObject* value);
    double get_leftPeak() { return peak(&MixerChannel::leftPeak); }
    double get_rightPeak() { return peak(&MixerChannel::rightPeak); }
    void stop();

    // --- From the mixer

    void ProduceSamples(MixerChannel& channel) override;
    void OnSoundComplete(MixerChannel& channel) override;

private:
    double peak(std::atomic<int> MixerChannel::*side);
    bool askForSamples(MixerChannel& channel);
    void forgetChannel();

    MixerChannel* m_channel = nullptr; // null: it has stopped
    CountedRef<SoundObject> m_sound;
    SoundTransform m_transform;
    double m_positionMs = 0;
    bool m_isAsking = false; // a handler for samples runs
};
