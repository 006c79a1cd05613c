#pragma once

#include "scriptapi/PlayerObjects.h"

class CapabilitiesClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    Atom read(String* name);
    String* get_touchscreenType();
};
