#include "scriptapi/filters/BitmapFilter.h"

BitmapFilterObject* BitmapFilterObject::create(MovieToplevel* toplevel, const BitmapFilter& filter)
{
    const auto classOf = [&]() -> ClassClosure* {
        switch (filter.GetType()) {
#define V(number, name)                                                                                                \
    case number:                                                                                                       \
        return toplevel->playerClass<#name "Filter">();
            FILTER_TYPES(V)
#undef V
        }
        return nullptr;
    };
    ClassClosure* const cls = classOf();
    BitmapFilterObject* const object = cls ? Of(Construct(cls)) : nullptr;
    if (object)
        object->assign(filter);
    return object;
}

double ClampTo(double value, double low, double high)
{
    return value < low ? low : value > high ? high : value;
}

uint32_t WithAlpha(uint32_t argb, double alpha)
{
    return (argb & 0xffffff) | uint32_t(TruncateToInt(ClampTo(alpha, 0, 1) * 255)) << 24;
}
