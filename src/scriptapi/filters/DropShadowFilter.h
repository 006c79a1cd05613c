#pragma once

#include "scriptapi/filters/ShadowFilter.h"

class DropShadowFilterObject final : public ShadowFilterOf<DropShadowFilter, int(kDropShadowFilter)> {
public:
    using ShadowFilterOf::ShadowFilterOf;
};
