#pragma once

#include "scriptapi/display/DisplayObject.h"

// Stands for a movie whose scripts run in the other machine. It only shows.
class OldMovieObject final : public DisplayObject {
public:
    using DisplayObject::DisplayObject;
};
