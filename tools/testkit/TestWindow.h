#pragma once

#include "swf/Geometry.h"

#include <cmath>

// The window in which a test shows its stage.
struct TestWindow {
    double zoom = 1;
    int bar = 0; // pixels that it leaves on both sides of the stage

    static TestWindow& Current() // of the running test
    {
        static TestWindow s_current;
        return s_current;
    }

    bool IsAsStage() const { return zoom == 1 && bar == 0; }
    IntRect Around(const IntRect& stage) const // both in pixels
    {
        return { 0, int(stage.Width() * zoom) + 2 * bar, 0, int(stage.Height() * zoom) };
    }
    IntRect ToStage(const IntRect& pixels) const // whatever of it they touch
    {
        const auto down = [this](int edge) { return int(std::floor(edge / zoom)); };
        const auto up = [this](int edge) { return int(std::ceil(edge / zoom)); };
        return { down(pixels.xmin - bar), up(pixels.xmax - bar), down(pixels.ymin), up(pixels.ymax) };
    }
    // The pixel that shows the middle of one of the stage's.
    IntPoint PixelOf(int x, int y) const { return { bar + int((x + 0.5) * zoom), int((y + 0.5) * zoom) }; }
};
