#pragma once

#include "scriptapi/filters/ShadowFilter.h"

class BevelFilterObject final : public ShadowFilterOf<DropShadowFilter, int(kBevelFilter)> {
public:
    using ShadowFilterOf::ShadowFilterOf;
};
