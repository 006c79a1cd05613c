#pragma once

#include "scriptapi/PlayerObjects.h"

class ByteArrayObject;
class SoundTransformObject;

// All sounds of the player at once.
class SoundMixerClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    void stopAll();
    bool areSoundsInaccessible();
    void computeSpectrum(ByteArrayObject* output, bool asFrequencies, int32_t stretch);
    int32_t get_bufferTime();
    void set_bufferTime(int32_t ms);
    SoundTransformObject* get_soundTransform();
    void set_soundTransform(SoundTransformObject* value);
};
