#pragma once

#include "Player/slots/geom.h"
#include "scriptapi/PlayerObjects.h"
#include "swf/Geometry.h"

// Multipliers and offsets are variables of the script: colors->slots.redOffset
class ColorTransformObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    ColorTransformData toData() const;

    ColorTransformObjectSlots slots;
};
