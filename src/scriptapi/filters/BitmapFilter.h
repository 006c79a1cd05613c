#pragma once

#include "raster/filters/BitmapFilter.h"
#include "scriptapi/PlayerObjects.h"

// Every filter object has a record of the engine, which its properties read and write.
//
// Content may extend BitmapFilter itself. Such objects are plain, so natives take filters
// as VMObject and ask Of.
class BitmapFilterObject : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    static BitmapFilterObject* Of(VMObject* object) { return dynamic_cast<BitmapFilterObject*>(object); }
    static BitmapFilterObject* create(MovieToplevel* toplevel, const BitmapFilter& filter); // a copy

    virtual const BitmapFilter& record() const = 0;
    virtual void assign(const BitmapFilter& filter) = 0; // of the same type
    virtual void prepare() { }                           // before the record is used or copied
};

class BitmapFilterClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;
};

// --- For the properties of filters

double ClampTo(double value, double low, double high); // NaN stays
// An alpha from 0 to 1 in the top byte of a colour, and back.
uint32_t WithAlpha(uint32_t argb, double alpha);
inline double AlphaOf(uint32_t argb)
{
    return (argb >> 24) / 255.0;
}
inline uint32_t WithColor(uint32_t argb, uint32_t rgb)
{
    return (argb & 0xff000000) | (rgb & 0xffffff);
}
