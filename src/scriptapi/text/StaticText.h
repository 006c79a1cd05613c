#pragma once

#include "scriptapi/display/Shape.h"

class StaticTextObject final : public PlacedObject<DisplayObject> {
public:
    using PlacedObject::PlacedObject;

    String* get_text();
};
