#pragma once

#include "player/MovieOwnerHooks.h"

// The owner of a sound that loads for a Sound object. While the sound streams, its channel
// tells the object the position and the end.
class StreamedSoundOwner : public MovieOwnerHooks {
public:
    virtual ScriptObject* GetSoundObject() = 0; // null once nobody needs it
    virtual void OnSoundEnd() = 0;              // it was heard to its end, or stopped
};
