#pragma once

#include "textengine/cff/PathSink.h"
#include "textengine/engine/Array.h"

// Turns an outline into the exact share of each pixel that lies inside it. Where contours
// lie over each other, non-zero winding counts as inside once.
class tle_scan_converter final : public tle_path_sink {
public:
    tle_scan_converter(tle_allocator* allocator, tle_status* status)
        : m_lines(allocator, status)
        , m_allocator(allocator)
        , m_status(status)
    {
    }

    void Move(tle_point to) override;
    void Line(tle_point from, tle_point to) override;
    void Cubic(tle_point from, tle_point control1, tle_point control2, tle_point to) override;

    struct Box {
        int left = 0;
        int bottom = 0;
        int right = 0;
        int top = 0;
    };
    bool GetBox(Box& out); // whole pixels; false when it is empty or too large
    // A byte a pixel, the lowest row first.
    void Render(const Box& box, uint8_t* pixels);

private:
    struct Edge {
        tle_point low;
        tle_point high;
        int turn; // 1 upwards, -1 downwards
    };

    tle_array<Edge> m_lines;
    tle_allocator* m_allocator;
    tle_status* m_status;
};
