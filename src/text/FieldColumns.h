#pragma once

#include "memory/PlainArray.h"

#include <cstdint>

class RichEdit;
struct EditLine;

// Where the characters of a line lie, in device units. Text may be read from the right: then
// what follows in the text isn't what is seen next to it.
class FieldColumns {
public:
    struct Span {
        int32_t left, right;
    };
    static constexpr char16_t kJoiner = 0x200d; // stands for a neighbour that is drawn alone

    explicit FieldColumns(RichEdit& field)
        : m_field(field)
    {
    }

    // ---- In the order of the text

    const PlainArray<int32_t>& Of(int line);
    int32_t CharX(int line, int column);
    // Without alignment; room is what the line has from there on.
    int32_t StartOf(const EditLine& line, int32_t* room = nullptr) const;
    // The first characters from there on that share a format, or one tab: where the pen
    // stands behind each. At least one.
    int MeasureRun(int at, int end, int32_t x, int32_t* ends);

    // ---- By what is seen

    int32_t CaretX(int line, int column);
    int ColumnAtX(int line, int32_t x);
    Span PlaceOf(int line, int from, int to); // of columns of one direction; those behind a line's end have no width
    int DirectionEnd(int line, int from, int to);  // of the columns from there on that share one
    const PlainArray<uint8_t>& LevelsOf(int line); // odd: from the right; empty: all of it from the left
    bool IsBackward(int line, int column);
    bool JoinsAt(int next) const;
    bool HasDirections() const;

    // ---- What is known of them goes

    void Forget() { m_columns.line = -1; }
    void ForgetText(); // all of it
    void TextChanges(const char16_t* added, int count);
    bool MayTurn() const { return m_mayTurn; } // some text may be read from the right

private:
    // The positions of one line's characters, kept until another one is asked for.
    struct Columns {
        int line = -1;
        PlainArray<int32_t> x; // in the order of the text; one more than characters
        // Of lines with text that is read from the right; else empty.
        PlainArray<uint8_t> levels; // odd: from the right
        PlainArray<int32_t> left;   // where each character is seen
    };
    // The directions of one paragraph, likewise.
    struct Directions {
        int start = 0, end = -1;
        PlainArray<uint8_t> levels; // empty: all of it is read from the left
    };

    int32_t NextTab(int at, int32_t x);
    void Align(int line, PlainArray<int32_t>& x, int32_t start, int32_t room);
    const PlainArray<uint8_t>& DirectionsAt(int index);
    void Arrange(const EditLine& line);
    int SeenColumnAt(int line, int32_t x); // in a line with directions

    RichEdit& m_field;
    Columns m_columns;
    Directions m_directions;
    bool m_mayTurn = false;
};
