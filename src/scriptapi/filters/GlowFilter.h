#pragma once

#include "scriptapi/filters/ShadowFilter.h"

class GlowFilterObject final : public ShadowFilterOf<DropShadowFilter, int(kGlowFilter)> {
public:
    using ShadowFilterOf::ShadowFilterOf;
};
