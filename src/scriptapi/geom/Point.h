#pragma once

#include "Player/slots/geom.h"
#include "scriptapi/PlayerObjects.h"

// x and y are variables of the script: point->slots.x
class PointObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    PointObjectSlots slots;
};
