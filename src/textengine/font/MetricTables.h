#pragma once

#include "textengine/engine/Array.h"
#include "textengine/font/TableReader.h"

// The small tables that a font keeps its measures in. Values are font units.

struct tle_head {
    uint32_t flags;
    int32_t unitsPerEm;
    int32_t xMin, yMin, xMax, yMax;
    uint32_t macStyle; // bit 0 bold, bit 1 italic
    bool longOffsets;  // of 'loca'
};

// Nothing is read of another version, which it records.
void tle_head_read(tle_table_reader* head, tle_status* status, tle_head& out);

struct tle_line_metrics {
    int32_t ascent;
    int32_t descent; // below the line: negative
    int32_t lineGap;
};

// Of 'hhea' and 'vhea'.
bool tle_hhea_check(tle_table_reader* hhea, tle_status* status);
uint32_t tle_hhea_long_metrics(tle_table_reader* hhea, tle_status* status);
tle_line_metrics tle_hhea_line_metrics(tle_table_reader* hhea, tle_status* status);

// Advances and side bearings, of 'hmtx' and 'vmtx'.
struct tle_hmtx {
    tle_table_reader* reader = nullptr; // null: there are none
    uint32_t longCount = 0;
    uint32_t lastAdvance = 0;

    void Open(tle_table_reader* table, tle_status* status, uint32_t longMetrics);
    uint32_t Advance(tle_status* status, uint32_t glyph) const
    {
        return glyph < longCount ? tle_read_u16(reader, status, 4 * glyph) : lastAdvance;
    }
    int32_t Bearing(tle_status* status, uint32_t glyph) const;
};

struct tle_offsets { // of small letters above or below the line
    int32_t xSize, ySize, xOffset, yOffset;
};

struct tle_stroke {
    int32_t size;
    int32_t position;
};

int32_t tle_os2_weight(tle_table_reader* os2, tle_status* status);
tle_line_metrics tle_os2_typo_metrics(tle_table_reader* os2, tle_status* status);
tle_offsets tle_os2_subscript(tle_table_reader* os2, tle_status* status);
tle_offsets tle_os2_superscript(tle_table_reader* os2, tle_status* status);
tle_stroke tle_os2_strikeout(tle_table_reader* os2, tle_status* status);
uint32_t tle_os2_contrast(tle_table_reader* os2, tle_status* status);
int32_t tle_os2_x_height(tle_table_reader* os2, tle_status* status); // 0: not said
tle_stroke tle_post_underline(tle_table_reader* post, tle_status* status);

int tle_hdmx_width(tle_table_reader* hdmx, uint32_t glyph, uint32_t pixelsPerEm); // pixels; -1: not said
int32_t tle_vorg_origin(tle_table_reader* vorg, tle_status* status, uint32_t glyph);
bool tle_base_coordinate(
    tle_table_reader* base, tle_status* status, uint32_t scriptTag, uint32_t baselineTag, bool vertical, int32_t& out);

struct tle_glyph_bounds {
    int32_t xMin = 0, yMin = 0, xMax = 0, yMax = 0;
};

tle_glyph_bounds tle_glyf_bbox(
    tle_table_reader* loca, tle_table_reader* glyf, tle_status* status, bool longOffsets, uint32_t glyph);

// The bytes of the first such name in a span of the whole table; null: there is none. A
// broken table sets the failure.
const uint8_t* tle_name_find(const tle_span& names, bool& isBroken, uint32_t platform, uint32_t encoding,
    uint32_t language, uint32_t nameId, uint32_t& length);

// Pairs of glyphs that stand nearer or farther ('kern').
class tle_kern {
public:
    tle_kern(tle_allocator* allocator, tle_status* status)
        : m_subtables(allocator, status)
    {
    }

    bool Open(tle_table_reader* kern, tle_status* status); // false: there is nothing to use
    int32_t Pair(tle_status* status, uint32_t left, uint32_t right) const;

private:
    struct Subtable {
        uint32_t start;
        uint32_t data;
        uint32_t pairs;
        bool isClasses;
    };

    int32_t ClassPair(tle_status* status, const Subtable& table, uint32_t left, uint32_t right) const;

    tle_table_reader* m_reader = nullptr;
    tle_array<Subtable> m_subtables;
};
