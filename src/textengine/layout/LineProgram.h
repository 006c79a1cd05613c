#pragma once

#include "textengine/layout/Buffer.h"

// A finished line in few bytes: what is drawn where, from left to right, and its atoms, the
// pieces that a cursor can stand between. It stays good when the paragraph changes. Advances
// aren't stored; walking it asks the fonts again, which must therefore live on.
//
// y grows upwards. Rotations are quarter turns.
struct tle_line_program {
    tle_allocator* allocator;
    tle_group_box metrics; // of the line
    tle_array<uint8_t> code;
    tle_array<uint32_t> operands;
    tle_line_program* groups; // those that it names, linked
    tle_line_program* next;
};

// contentEnd: what comes behind it hangs past the line. Null when memory fails.
tle_line_program* tle_build_line_program(
    tle_buffer* buffer, int start, int contentEnd, int lineEnd, const tle_group_box& metrics);
void tle_free_line_program(tle_line_program* program); // null is ignored

struct tle_line_event {
    enum Kind { kGlyphEvent = 0, kGraphicEvent = 1, kLineEvent = 2, kAtomEvent = 3 };

    Kind kind;
    int32_t x; // of an atom its left side
    int32_t y;
    int rotation;
    uint32_t color;
    uint16_t renderSettings;

    tle_font* font; // of glyphs
    uint32_t glyph;
    int32_t fontSize;
    uint32_t graphic;                // the script layer's number
    const tle_line_program* program; // of a group

    // Of atoms. The text indexes are those of its sides: of right-to-left text the left one
    // is the larger.
    int32_t middle;
    int32_t right;
    int leftIndex;
    int rightIndex;
    bool wordOnLeft; // a word begins or ends there
    bool wordOnRight;
    int level; // of bidirectional text
};

class tle_line_walker {
public:
    explicit tle_line_walker(const tle_line_program& program);
    bool Next(tle_line_event& event); // false at the end

private:
    friend class tle_line_encoder;

    // What both sides know after the same operations.
    struct Registers {
        int32_t penX = 0, penY = 0;
        int32_t lastMove = 0, lastAtomMove = 0, lastRise = 0;
        int32_t textLength = 1; // characters a glyph stands for
        tle_font* font = nullptr;
        int32_t fontSize = 0;
        int rotation = 0;
        uint16_t renderSettings = 0;
        uint32_t color = 0;
        int32_t left = 0, middle = 0, right = 0; // of the atom
        int leftIndex = 0, rightIndex = 0;
        bool wordOnLeft = true, wordOnRight = false;
        int level = 0;

        void Move(int32_t by);
        void MoveAtom(int32_t by);
        void EndAtom();
        int32_t PlaceGlyph(uint32_t glyph); // answers where, and moves on
    };

    uint32_t Operand() { return m_program.operands[m_operand++]; }
    void TellAtom(tle_line_event& event);
    void TellGlyph(uint32_t glyph, tle_line_event& event);

    const tle_line_program& m_program;
    Registers m_registers;
    int m_position = 0;
    int m_operand = 0;
    int32_t m_pendingGlyph = -1; // that begins the atom just told
};
