#pragma once

#include "scriptapi/events/PointerEvents.h"

class GestureEventObject : public PointerEventObject {
public:
    using PointerEventObject::PointerEventObject;
};
