#pragma once

#include "Player/slots/geom.h"
#include "scriptapi/PlayerObjects.h"
#include "swf/Geometry.h"

// a to d, tx and ty are variables of the script: matrix->slots.a
class MatrixObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    // For a place in pixels; the result counts in twips. What isn't a number moves nothing.
    Matrix2D toMatrix2D() const;

    MatrixObjectSlots slots;
};
