#pragma once

#include "textengine/cff/HintMap.h"
#include "textengine/cff/PathSink.h"

// How the outlines of a font become those of a request: sizes, turns, hints, and how much
// darker small glyphs are drawn.
struct tle_glyph_setup {
    double scaleX = 0; // pixels a font unit
    double shear = 0;
    double scaleY = 0;
    double rotation[4] = { 1, 0, 0, 1 };
    double originX = 0; // pixels
    double originY = 0;
    double darkenX = 0; // font units
    double darkenY = 0;
    bool isHinted = false;
    bool isReversed = false; // outer contours turn the other way
    tle_blue_zones zones;
};

// Takes the outline of one glyph in font units and hands it on in pixels, each piece moved
// outwards by the darkening and its heights where the hints want them.
class tle_glyph_path {
public:
    tle_glyph_path(const tle_glyph_setup& setup, tle_path_sink& sink);

    void MoveTo(double x, double y);
    void LineTo(double x, double y);
    void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3);
    void Close();

    double X() const { return m_current.x; }
    double Y() const { return m_current.y; }

    tle_stem_list horizontalStems;
    int verticalStems = 0;
    tle_hint_mask mask;

private:
    struct Vector {
        double x = 0;
        double y = 0;

        bool operator==(const Vector&) const = default;
        Vector operator+(Vector other) const { return { x + other.x, y + other.y }; }
        Vector operator-(Vector other) const { return { x - other.x, y - other.y }; }
    };

    // Held back until the next one says where they meet.
    struct Element {
        bool isCurve = false;
        Vector points[4]; // of a line the first two
    };

    Vector OffsetOf(Vector from, Vector to);
    void Add(Element element);
    void Flush(Vector& nextStart, Vector nextEnd, bool closes);
    bool Intersect(Vector a0, Vector a1, Vector b0, Vector b1, Vector& out) const;
    tle_point Place(const tle_hint_map& map, Vector point) const;
    void BuildMap();

    const tle_glyph_setup& m_setup;
    tle_path_sink& m_sink;
    tle_hint_map m_map;
    tle_hint_map m_firstMap; // when the contour began
    tle_hint_map m_initialMap;
    Vector m_current;
    Vector m_start;
    Vector m_offsetStart[2]; // of the contour's first piece
    tle_point m_drawn;       // where the sink is
    Element m_queued;
    bool m_hasQueued = false;
    bool m_movePending = true;
    bool m_isOpen = false;
    bool m_isClosing = false;
};
