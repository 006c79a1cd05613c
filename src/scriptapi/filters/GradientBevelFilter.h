#pragma once

#include "scriptapi/filters/ShadowFilter.h"

class GradientBevelFilterObject final : public GradientFilterObject<true> {
public:
    using GradientFilterObject::GradientFilterObject;
};
