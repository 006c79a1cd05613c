#pragma once

#include "scriptapi/events/PointerEvents.h"

class TouchEventObject : public PointerEventObject {
public:
    using PointerEventObject::PointerEventObject;
};
