#pragma once

#include "scriptapi/PlayerObjects.h"

class ActionGeneratorClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    void doKey(String* type, int32_t keyCode);
    void doMouse(String* type, double x, double y, int32_t lines);
};
