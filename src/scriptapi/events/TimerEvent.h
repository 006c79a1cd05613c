#pragma once

#include "player/CorePlayer.h"
#include "scriptapi/events/Event.h"

class TimerEventObject : public PlayerEventObject {
public:
    using PlayerEventObject::PlayerEventObject;

    void updateAfterEvent() { player()->renderAfterEvent = true; }
};
