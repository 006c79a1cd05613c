/*
 * Plays a finished line back as events. Next reads the byte codes in order and takes their
 * operands from a second array; a code either changes the registers or tells an event built from
 * them. What an event says depends on the codes before it, so none can be skipped. The walker
 * keeps a reference to the program, which must outlive it.
 */
#include "textengine/layout/LineCode.h"

#include "memory/Address.h"
#include "textengine/font/Font.h"

#include <utility>

// ---- Registers

tle_glyph_flow tle_flow_of(const tle_font* font, uint32_t glyph, int32_t size, int rotation)
{
    tle_status failure = 0;
    const auto scaled = [&](int32_t value) { return tle_scale(value, size, font->head.unitsPerEm); };
    if (rotation == 1 || rotation == 3) {
        const int32_t advance = tle_font_vadvance(&failure, font, glyph);
        const int32_t origin = tle_font_vertical_origin(&failure, font, glyph);
        // Turned by three quarters, the pen comes from the glyph's other end, so the shift is what
        // the origin leaves of the advance. With 1000 and 880 it is 880 for rotation 1 and 120 for
        // rotation 3, before scaling.
        return { scaled(advance), scaled(rotation == 1 ? origin : advance - origin) };
    }
    const int32_t advance = scaled(tle_font_advance(&failure, font, glyph));
    return { advance, rotation == 2 ? advance : 0 };
}

void tle_line_walker::Registers::Move(int32_t by)
{
    penX = tle_add(penX, by);
    // The border between two atoms goes to the middle of the gap: with pen and right at 100, a
    // move of 30 puts the pen at 130 and right at 115. Doubling may pass 32 bits, hence 64.
    right = tle_saturate((int64_t(by) + 2 * int64_t(right)) / 2);
}

void tle_line_walker::Registers::MoveAtom(int32_t by)
{
    penX = tle_add(penX, by);
    right = tle_add(right, by);
    // The left side stays, so the middle goes half as far as the right one: 0, 50, 100 moved by 20
    // become 0, 60, 120.
    middle = tle_saturate((int64_t(by) + 2 * int64_t(middle)) / 2);
}

void tle_line_walker::Registers::EndAtom()
{
    // The next atom begins where this one ends. wordOnRight keeps its value until a code changes
    // it.
    left = middle = right;
    leftIndex = rightIndex;
    wordOnLeft = wordOnRight;
}

int32_t tle_line_walker::Registers::PlaceGlyph(uint32_t glyph)
{
    const tle_glyph_flow flow = tle_flow_of(font, glyph, fontSize, rotation);
    const int32_t x = tle_add(penX, flow.shift);
    const int32_t end = tle_add(penX, flow.advance);
    middle = tle_middle(penX, end);
    penX = right = end;
    // A negative textLength lets the index fall, as right-to-left text needs.
    rightIndex += textLength;
    return x;
}

// ---- Walking

tle_line_walker::tle_line_walker(const tle_line_program& program)
    : m_program(program)
{
}

void tle_line_walker::TellAtom(tle_line_event& event)
{
    const Registers& r = m_registers;
    event = {};
    event.kind = tle_line_event::kAtomEvent;
    event.x = r.left;
    event.middle = r.middle;
    event.right = r.right;
    event.leftIndex = r.leftIndex;
    event.rightIndex = r.rightIndex;
    event.wordOnLeft = r.wordOnLeft;
    event.wordOnRight = r.wordOnRight;
    event.level = r.level;
    // Must follow the copying, since it makes left, middle and right one.
    m_registers.EndAtom();
}

void tle_line_walker::TellGlyph(uint32_t glyph, tle_line_event& event)
{
    Registers& r = m_registers;
    event = {};
    event.kind = tle_line_event::kGlyphEvent;
    event.y = r.penY;
    event.rotation = r.rotation;
    event.color = r.color;
    event.renderSettings = r.renderSettings;
    event.font = r.font;
    event.fontSize = r.fontSize;
    event.glyph = glyph;
    event.x = r.PlaceGlyph(glyph);
}

bool tle_line_walker::Next(tle_line_event& event)
{
    // The atom was told by the call before. PlaceGlyph changes middle and right, so its glyph had
    // to wait until they were copied.
    if (m_pendingGlyph >= 0) {
        TellGlyph(uint32_t(std::exchange(m_pendingGlyph, -1)), event);
        return true;
    }
    const auto takeGlyph = [this] {
        m_position += 2;
        // High byte first: 0x01 0x2c is glyph 300.
        return m_program.code[m_position - 2] << 8 | m_program.code[m_position - 1];
    };
    Registers& r = m_registers;
    for (;;) {
        const uint8_t code = m_program.code[m_position++];
        switch (code) {
        case kEnd:
            // Stays on the end code, so that further calls answer false too.
            m_position--;
            return false;
        case kSetTextLength:
            r.textLength = int32_t(Operand());
            break;
        case kWordOnLeft:
        case kWordOnLeft + 1:
            r.wordOnLeft = code == kWordOnLeft;
            break;
        case kWordOnRight:
        case kWordOnRight + 1:
            r.wordOnRight = code == kWordOnRight;
            break;
        case kSetLeft:
            r.left = int32_t(Operand());
            break;
        case kSetLeftIndex:
            r.leftIndex = int(Operand());
            break;
        case kSetMiddle:
            r.middle = int32_t(Operand());
            break;
        case kSetRight:
            r.right = int32_t(Operand());
            break;
        case kSetRightIndex:
            r.rightIndex = int(Operand());
            break;
        case kSetLevel:
            r.level = int(Operand());
            break;
        case kSetFont:
            r.font = FromWord<tle_font>(Operand());
            break;
        case kSetFontSize:
            r.fontSize = int32_t(Operand());
            break;
        case kSetRotation:
            r.rotation = int(Operand());
            break;
        case kSetRenderSettings:
            r.renderSettings = uint16_t(Operand());
            break;
        case kSetColor:
            r.color = Operand();
            break;
        case kMove:
            // Kept with its sign turned, so that kMove + 1 takes the move back: 30 to the right,
            // then 30 to the left. Rises work alike, but kMoveAtom + 1 repeats its step. The
            // negation is unsigned because the lowest number has no positive counterpart.
            r.lastMove = int32_t(0 - Operand());
            r.Move(int32_t(0 - uint32_t(r.lastMove)));
            break;
        case kMove + 1:
            r.Move(r.lastMove);
            break;
        case kMoveAtom:
            r.lastAtomMove = int32_t(Operand());
            r.MoveAtom(r.lastAtomMove);
            break;
        case kMoveAtom + 1:
            r.MoveAtom(r.lastAtomMove);
            break;
        case kRise:
            r.lastRise = int32_t(0 - Operand());
            r.penY = tle_add(r.penY, int32_t(0 - uint32_t(r.lastRise)));
            break;
        case kRise + 1:
            r.penY = tle_add(r.penY, r.lastRise);
            break;
        case kGlyphCode:
            TellGlyph(uint32_t(takeGlyph()), event);
            return true;
        case kGraphicCode:
        case kLineCodeOfGroup:
            event = {};
            event.kind = code == kGraphicCode ? tle_line_event::kGraphicEvent : tle_line_event::kLineEvent;
            event.x = r.penX;
            event.y = r.penY;
            event.rotation = r.rotation;
            event.color = r.color;
            event.renderSettings = r.renderSettings;
            if (code == kGraphicCode)
                event.graphic = Operand();
            else
                event.program = FromWord<tle_line_program>(Operand());
            return true;
        case kAtom:
            TellAtom(event);
            return true;
        case kAtomWithGlyph:
            TellAtom(event);
            m_pendingGlyph = takeGlyph();
            return true;
        default:
            TellAtom(event);
            // One byte tells both the atom and its glyph, which is the code's distance from
            // kAtomWithFirstGlyph.
            m_pendingGlyph = code - kAtomWithFirstGlyph;
            return true;
        }
    }
}

void tle_free_line_program(tle_line_program* program)
{
    if (!program)
        return;
    // The next group is read before its predecessor is freed. Groups within groups make this
    // recurse, and the program goes last because the list hangs on it.
    for (tle_line_program* group = program->groups; group;)
        tle_free_line_program(std::exchange(group, group->next));
    tle_delete(program->allocator, program);
}
