#pragma once

#include "scriptapi/filters/ShadowFilter.h"

class GradientGlowFilterObject final : public GradientFilterObject<false> {
public:
    using GradientFilterObject::GradientFilterObject;
};
