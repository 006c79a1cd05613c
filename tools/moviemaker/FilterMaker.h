#pragma once

#include "tools/moviemaker/TagWriter.h"

// A filter list for a placement. Sizes and distances are in pixels, angles in radians.
//
//   placement.filters = FilterMaker().Shadow({ .blur = 6 }).Blur(2, 3).Finish();
class FilterMaker {
public:
    struct Effect {
        uint32_t color = 0xff000000; // ARGB; of bevels: the light
        uint32_t shade = 0xff000000; // of bevels
        double blur = 4;
        double angle = 0.785;
        double distance = 4;
        double strength = 1;
        int passes = 1;
        bool inner = false;
        bool knockout = false;
        bool hidesObject = false;
    };

    FilterMaker& Shadow(const Effect& effect);
    FilterMaker& Glow(const Effect& effect);
    FilterMaker& Bevel(const Effect& effect);
    FilterMaker& Blur(double size, int passes);
    Bytes Finish() const;

private:
    void Add(int id, const Effect& effect, bool hasOffset);

    int m_count = 0;
    TagWriter m_out;
};
