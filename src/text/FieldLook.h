#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"
#include "text/PlainArray.h"

#include <cstdint>

// How a field looks: enough to tell where two looks differ. It hears of all that a field draws
// (EditTextRenderer), and keeps no more of a line than a digest and how far it reaches. Lengths are those
// of the layout where nothing else is said.
class FieldLook : public FixedObject {
public:
    struct Rows {
        int32_t top = INT32_MAX, bottom = INT32_MIN; // none

        bool IsEmpty() const { return top >= bottom; }
        bool Touches(const Rows& other) const { return top < other.bottom && other.top < bottom; }
        void Add(const Rows& other);
    };

    void BeginLine() { m_lines.Add({}); }
    // To what makes up the line
    void Add(uint64_t value);
    void Add(const char16_t* text, int count);
    void Add(const IntRect& rect); // which it covers
    void Cover(const Rows& rows);

    int LineCount() const { return m_lines.Count(); }
    bool Touches(int line, const Rows& rows) const { return line >= LineCount() || m_lines[line].rows.Touches(rows); }
    int CountIn(const Rows& rows) const;

    // All rows of lines that differ, in stretches from the top down.
    PlainArray<Rows> CompareLines(const FieldLook& other) const;

    Matrix2D place;   // of the field on the device
    Matrix2D layout;  // RichEdit::GetDeviceMatrix: other than the place, it moves with a picture that shows the field
    IntRect frame;    // twips
    IntRect clip;     // of letters
    struct Settings { // for all of it
        uint32_t flags, background, border;
        uint8_t antiAliasType, gridFitType;
        float thickness, sharpness;
        bool operator==(const Settings&) const = default;
    } settings = {};

private:
    struct Line {
        Rows rows;
        uint64_t digest = 0;
    };

    PlainArray<Line> m_lines;
};
