#pragma once

#include "scriptapi/PlayerObjects.h"

class RectangleObject;
struct ScreenRecord;

class ScreenClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    VMObject* _find(RectangleObject* rect); // that show a part of it; null: all
    VMObject* _findMain();

private:
    VMObject* describe(const ScreenRecord* screens, int count);
};
