#pragma once

#include "scriptapi/PlayerObjects.h"

class KeyboardClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    bool get_capsLock();
    bool get_numLock();
    bool isAccessible(); // the last key went to content that the caller may access
};
