#pragma once

#include "scriptapi/PlayerObjects.h"

class VXCommandClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    void _vxcommand(String* command, String* arguments);
};
