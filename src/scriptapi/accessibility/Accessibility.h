#pragma once

#include "scriptapi/PlayerObjects.h"

class DisplayObject;

class AccessibilityClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    bool get_active(); // a screen reader listens
    void updateProperties();
    void sendEvent(DisplayObject* source, uint32_t childId, uint32_t eventType, bool inessential);
};
