#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"

class BitmapSurface;
class SParser;

// Each user expands the list with a macro of its own: V(number, name). The numbers up to 7 are
// also those of the records in movies. A new filter needs a class of its name in
// scripts/player/filters/ and scriptapi/filters/; for SL1 and SL2 ScriptObject::kLastFilter and a
// native class (slvm1/FilterNatives.cpp, scripts/setup/setup.sl2).

#define FILTER_TYPES(V)                                                                                                \
    V(0, DropShadow)                                                                                                   \
    V(1, Blur)                                                                                                         \
    V(2, Glow)                                                                                                         \
    V(3, Bevel)                                                                                                        \
    V(4, GradientGlow)                                                                                                 \
    V(5, Convolution)                                                                                                  \
    V(6, ColorMatrix)                                                                                                  \
    V(7, GradientBevel)                                                                                                \
    V(8, DisplacementMap)                                                                                              \
    V(10, Shader)

enum FilterType : int {
#define V(number, name) k##name##Filter = number,
    FILTER_TYPES(V)
#undef V
};

// Device pixels for a unit of a filter's sizes and distances.
struct FilterScale {
    double x = 1;
    double y = 1;
};

// An effect on the pixels of a surface. Colours are straight 0xAARRGGBB.
struct BitmapFilter : FixedObject {
    BitmapFilter() = default;
    BitmapFilter(const BitmapFilter&) { } // a copy is in no list
    BitmapFilter& operator=(const BitmapFilter&) { return *this; }
    virtual ~BitmapFilter() = default;

    virtual int GetType() const = 0;
    virtual BitmapFilter* Clone() const = 0; // null without memory
    virtual bool Equals(const BitmapFilter& other) const = 0;
    const char* GetClassName() const; // of its script class

    // What the result covers when the input is filtered; multiplier times as far.
    virtual IntRect GetFilterRect(
        const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const = 0;

    // Draws the filtered source rectangle. The destination rectangle is what GetFilterRect
    // answers for it; its corner for the whole source is the destination's first pixel.
    // The bounds begin at 0. Source and destination may be one surface. False when the
    // surfaces do not suit, or without memory.
    virtual bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const = 0;
    // The same with the result's place in pixels of the destination, whose first pixel then has
    // nothing to do with how far the filter reaches.
    bool ApplyAt(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination, IntRect place,
        const IntRect& sourceBounds, const FilterScale& scale) const;
    // Whether Apply draws every pixel of its result; others stay as they are.
    virtual bool DrawsAll() const { return false; }

    BitmapFilter* next = nullptr; // in its list
};

// Owns its filters, in the order in which they apply.
class FilterList : public FixedObject {
public:
    FilterList() = default;
    ~FilterList() { Clear(); }
    FilterList(const FilterList&) = delete;
    FilterList& operator=(const FilterList&) = delete;

    void Append(BitmapFilter* filter); // null is ignored
    void Clear();
    void CopyFrom(const FilterList& other);
    bool Equals(const FilterList& other) const;

    // Appends the filters of a placement or button record. Behind the end of the data all
    // values are 0.
    void Read(SParser& reader);
    static void Skip(SParser& reader); // moves past such a list

    // What all of them make of a rectangle, one after the other.
    IntRect GetFilterRect(const IntRect& input, const FilterScale& scale) const;

    BitmapFilter* first = nullptr;
    BitmapFilter* last = nullptr;
    int count = 0;
};

// How far so many passes of a blur reach, in widths of its box.
double BlurPassFactor(int passes);
// The width of a blur's box in device pixels.
double ScaleBlur(double blur, double scale);
