/*
 * Declares the path sink that writes a glyph into a tle_glyph_outline owned by the caller: the
 * virtual calls of tle_path_sink come in, and Add puts them out in the form m_type asks for.
 */
#pragma once

#include "textengine/cff/PathSink.h"
#include "textengine/cff/Renderer.h"

#include <initializer_list>

// Writes an outline down, with its curves in the form that was asked for.
class tle_outline_builder final : public tle_path_sink {
public:
    tle_outline_builder(tle_glyph_outline& out, tle_outline_type type, tle_status* status)
        : m_out(out)
        , m_type(type)
        , m_status(status)
    {
    }

    void Move(tle_point to) override;
    void Line(tle_point from, tle_point to) override;
    void Cubic(tle_point from, tle_point control1, tle_point control2, tle_point to) override;
    void Quadratic(tle_point control, tle_point to) { Add(kOutlineCurve, { control, to }); }

private:
    void Add(tle_outline_verb verb, std::initializer_list<tle_point> points);
    void AddQuadratics(tle_point p0, tle_point p1, tle_point p2, tle_point p3);

    // Appended to and never cleared here, so a second drawing needs it cleared by the caller
    // first.
    tle_glyph_outline& m_out;
    tle_outline_type m_type;
    tle_status* m_status;
};
