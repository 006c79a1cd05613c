#pragma once

#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "scriptapi/events/Event.h"

class TimerEventObject : public PlayerEventObject {
public:
    using PlayerEventObject::PlayerEventObject;

    void updateAfterEvent() { player()->frames.renderAfterEvent = true; }
};
