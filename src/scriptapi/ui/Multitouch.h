#pragma once

#include "scriptapi/PlayerObjects.h"

class MultitouchClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    String* get_inputMode();
    void set_inputMode(String* mode);
    bool get_supportsTouchEvents();
    bool get_supportsGestureEvents();
    int32_t get_maxTouchPoints();
    bool get_mapTouchToMouse();
    void set_mapTouchToMouse(bool on);
};
