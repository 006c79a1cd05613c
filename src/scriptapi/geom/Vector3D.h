#pragma once

#include "Player/slots/geom.h"
#include "scriptapi/PlayerObjects.h"

// x, y, z and w are variables of the script: vector->slots.x
class Vector3DObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    Vector3DObjectSlots slots;
};
