#pragma once

#include "textengine/engine/Array.h"
#include "textengine/engine/Fixed.h"

#include <cstdint>

struct tle_buffer;
struct tle_font;
struct tle_locale;

// One paragraph while it is analysed, shaped and broken into lines.
//
// It begins with an element for each character, which shaping turns into glyphs, merging
// and splitting them. Inline graphics are single elements, and so are groups, whose content
// is a buffer of its own. Positions are indexes of elements, ranges half open. Each element
// also tells what is true of the place before it; one more at the end tells that of the end.

enum tle_element_kind : uint8_t {
    kCharacter = 0,
    kGlyph = 1,
    kSpaceGlyph = 3, // stands for a special space, whose width it keeps
    kGroup = 4,
    kGraphic = 5,
};

inline bool tle_is_text(tle_element_kind kind)
{
    return kind < kGroup;
}

enum tle_break_state : uint8_t {
    kBreakUnknown = 0,
    kBreakNever = 1,
    kBreakMay = 2,
    kBreakMust = 3,
};

constexpr uint8_t kUsualLigatureLevel = 2;

enum tle_kerning : uint8_t { kKerningOff = 0, kKerningOn = 1, kKerningAuto = 2 };

// Index words: where in the text an element begins, and what begins with it.
enum tle_index_bits : uint32_t {
    kTextIndex = 0x0fffffff,
    kClusterStart = 1u << 29,
    kWordBoundary = 1u << 30,
    kLineCandidate = 1u << 31, // a line may end before it
};

inline int tle_index_of(uint32_t word)
{
    return int(word & kTextIndex);
}

// Numbers of baselines.
enum tle_baseline : uint8_t {
    kIdeographicTop = 0,
    kIdeographicCentre = 1,
    kIdeographicBottom = 2,
    kRoman = 3,
    kAscent = 4,
    kDescent = 5,
    kBaselineCount = 6,
};

// What the format of a character asks of the font's features. One word, so that runs are
// compared quickly.
union tle_style {
    struct {
        uint32_t caseCode : 3; // 1 title, 2 capitals, 3 small ones from capitals, 4 from small letters
        uint32_t title : 1;
        uint32_t digitCase : 2;
        uint32_t digitWidth : 2;
        uint32_t slashedZero : 1;
        uint32_t eastAsianVariant : 4;
        uint32_t kana : 1;
        uint32_t widthVariant : 3;
        uint32_t proportionalKana : 1;
        uint32_t proportionalAlternates : 1;
        uint32_t italic : 1;
    };
    uint32_t word;
};

// Index words of the clusters that were merged into one glyph.
struct tle_components {
    int count;
    uint32_t words[1];
};

// What few elements have.
struct tle_attrs {
    int32_t baselineShift = 0; // up
    uint8_t alignment = kRoman;
    uint8_t dominant = kRoman;
    int32_t trackingLeft = 0; // 1/2048 em
    int32_t trackingRight = 0;
    int32_t baselineOffset = 0;
    int32_t xOffset = 0;
    int32_t yOffset = 0;
    int32_t yAdvance = 0;
    int32_t boxLeft = 0;
    int32_t spaceBefore = 0;
    tle_components* components = nullptr; // owned
    tle_buffer* replaced = nullptr;       // what a hyphenation took out; owned
    int32_t replacementLength = 0;
};

extern const tle_attrs kDefaultAttrs;

// Measures of a group's own line, for those around it.
struct tle_group_box {
    int32_t baselines[kBaselineCount];
    int32_t before; // extents across the line
    int32_t after;
};

struct tle_element {
    int32_t code = ' '; // of the character, or the glyph
    uint32_t index = 0; // tle_index_bits
    tle_element_kind kind = kCharacter;
    uint8_t level = 0;        // of bidirectional text
    uint8_t displayLevel = 0; // on the line
    uint8_t rotation = 0;     // quarter turns; 4: decided later
    uint8_t justifierClass = 0;
    uint8_t script = 127;
    uint8_t shaperValue = 0;
    uint8_t halfWidth = 3; // cut at the end, both, the start, not at all

    // Of the place before the element
    uint8_t ligatureLevel = kUsualLigatureLevel; // 0 none to 4 all
    tle_break_state breakState = kBreakUnknown;
    tle_kerning kerning = kKerningAuto;

    bool zeroAdvance : 1 = false;
    bool isControl : 1 = false;
    bool isFallback : 1 = false; // its font isn't the one asked for
    bool onBaseline : 1 = false;
    bool isAttached : 1 = false; // hangs on the one before
    bool endsLine : 1 = false;
    bool hadJoiner : 1 = false; // before it: shaping took it out, ligatures may still name it

    uint16_t renderSettings = 0;
    uint16_t componentIndex = 0; // of a mark: which part of the ligature it belongs to
    uint16_t componentCount = 1;
    tle_style style = { .word = 0 };
    uint32_t color = 0xff000000;
    int32_t xAdvance = 0;
    int32_t boxRight = 0;
    int32_t fontSize = kTleOne;
    int32_t spaceAfter = 0;
    tle_attrs* own = nullptr; // null: kDefaultAttrs
    union {
        const tle_locale* locale = nullptr;
        tle_buffer* group;
        tle_box* graphic;
    };
    union {
        tle_font* font = nullptr;
        tle_group_box* groupBox;
    };

    const tle_attrs& Attrs() const { return own ? *own : kDefaultAttrs; }
    bool IsText() const { return tle_is_text(kind); }
};

struct tle_buffer {
    tle_status status; // of every step; the caller tests it
    tle_allocator* allocator;
    uint8_t paragraphLevel;
    bool hasTracking;
    int depth;        // of the groups in it
    int replacements; // hyphenations that can be taken back

    int Count() const { return m_count; }
    tle_element& operator[](int index) { return m_elements[index < m_gap ? index : index + m_gapLength]; }
    const tle_element& operator[](int index) const { return m_elements[index < m_gap ? index : index + m_gapLength]; }

    // Edits are cheap where the last one was.
    tle_element* Insert(int index, int count); // plain elements; null without memory
    void Erase(int index, int count);          // what they own is left to the caller

private:
    friend tle_buffer* tle_create_buffer(tle_allocator*, tle_status*, int);
    friend void tle_free_buffer(tle_buffer*);
    friend class tle_boundary_index;

    void MoveGap(int index);
    bool MakeGap(int length);

    tle_element* m_elements;
    int m_count; // without the one at the end
    int m_capacity;
    int m_gap;
    int m_gapLength;
    tle_array<uint32_t> m_boundaries; // index words, once they were asked for
};

tle_buffer* tle_create_buffer(tle_allocator* allocator, tle_status* status, int paragraphLevel);
void tle_free_buffer(tle_buffer* buffer); // with all it owns; null is ignored
inline tle_status tle_get_error(const tle_buffer* buffer)
{
    return buffer->status;
}

// ---- Filling

// Nothing when the text is malformed. textIndex: of its first unit.
void tle_buffer_append_text(tle_buffer* buffer, const char16_t* text, int start, int end, int textIndex);
void tle_buffer_make_group(tle_buffer* buffer, int start, int end);
void tle_buffer_set_graphic(tle_buffer* buffer, int index, const tle_box& box); // makes it one
void tle_buffer_set_group_box(tle_buffer* buffer, int index, const tle_group_box& box);

// The attributes of one element, to write to; null without memory.
tle_attrs* tle_buffer_own_attrs(tle_buffer* buffer, int index);
// Writes a field of them, when it changes.
template <class T> void tle_buffer_set(tle_buffer* buffer, int index, T tle_attrs::*field, T value)
{
    if ((*buffer)[index].Attrs().*field == value)
        return;
    if (tle_attrs* attrs = tle_buffer_own_attrs(buffer, index))
        attrs->*field = value;
}

// ---- Editing, by shaping and line building

// The element becomes several characters.
void tle_buffer_expand(tle_buffer* buffer, int index, const int32_t* codes, int count);
void tle_buffer_merge(tle_buffer* buffer, int start, int end, int32_t glyph);
void tle_buffer_merge_list(tle_buffer* buffer, const int* indices, int count, int32_t glyph); // ascending
void tle_buffer_remove(tle_buffer* buffer, int index);
void tle_buffer_move(tle_buffer* buffer, int from, int to); // what tells of places stays there

// Puts characters of a source buffer, which loses them, in place of a range, until they
// are taken back. Both answer by how much the count changed.
int tle_buffer_hyphenate(tle_buffer* buffer, int start, int end, tle_buffer* source, int sourceStart, int sourceEnd);
int tle_buffer_unhyphenate(tle_buffer* buffer, int index, bool all);

// ---- Questions

int tle_buffer_cluster_end(const tle_buffer* buffer, int index, int end);

// The nearest place behind or before a text index where a cluster or a word begins; -1:
// none.
int tle_buffer_next_boundary(tle_buffer* buffer, int textIndex, bool words);
int tle_buffer_previous_boundary(tle_buffer* buffer, int textIndex, bool words);
