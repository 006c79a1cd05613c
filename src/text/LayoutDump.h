#pragma once

#include "memory/CharString.h"
#include "textengine/engine/Fixed.h"

struct tle_font;
struct tle_font_set;
struct tle_line_program;

// A point that lies dx, dy further on a line that is turned.
struct LayoutPoint {
    int32_t x = 0; // 1/2048 pixel, y upwards
    int32_t y = 0;
};
LayoutPoint RotatePoint(LayoutPoint origin, int rotation, int32_t dx, int32_t dy);

// Writes laid-out lines as XML, for scripts that look at what became of their text.
class LayoutDumpWriter {
public:
    // Which child of the line shows a graphic; -1: none.
    using ChildIndexOf = int (*)(void* user, uint32_t graphic);

    LayoutDumpWriter(const tle_font_set* fonts, ChildIndexOf childIndexOf, void* user, int indent = 0)
        : m_fonts(fonts)
        , m_childIndexOf(childIndexOf)
        , m_user(user)
        , m_indent(indent)
    {
    }

    // ascent and descent upwards.
    void DumpLine(const tle_line_program& line, int32_t ascent, int32_t descent, int rotation);
    const CharString& Text() const { return m_text; }

private:
    void Indent(const char* text);
    void Coordinate(const char* name, int32_t value);
    void Flag(const char* name, bool value) { m_text.AppendFormat(" %s='%c'", name, value ? 'y' : 'n'); }
    void Turned(int rotation);
    void Placed(int32_t dx, int32_t dy);
    void FontAttributes(const tle_font& font);
    void Elements(const tle_line_program& line);
    void Clusters(const tle_line_program& line);

    const tle_font_set* m_fonts;
    ChildIndexOf m_childIndexOf;
    void* m_user;
    int m_indent;
    int m_rotation = 0;
    LayoutPoint m_origin;
    CharString m_text;
};
