#pragma once

#include "textengine/font/TableReader.h"

// From characters to the glyphs of a font ('cmap').

struct tle_cmap_record {
    uint32_t platform;
    uint32_t encoding;
    uint32_t offset;
    uint32_t format;
};

// The last record with both ids; its offset is 0 when there is none.
tle_cmap_record tle_cmap_find(tle_table_reader* cmap, tle_status* status, uint32_t platform, uint32_t encoding);

// One mapping, ready for looking up.
class tle_cmap_subtable {
public:
    // False for an unknown format (which it records) and for one without data.
    bool Open(tle_table_reader* cmap, tle_status* status, const tle_cmap_record& record);
    void Close() { tle_release_span(m_span); }
    bool IsOpen() const { return m_format >= 0; }

    uint32_t Glyph(tle_status* status, int32_t character) const; // 0: none

private:
    struct Search {
        uint32_t start; // of the numbers
        uint32_t step;  // bytes from one to the next
        uint32_t width; // 2 or 4
    };

    uint32_t Read16(uint32_t offset) const;
    uint32_t Read32(uint32_t offset) const;
    uint32_t FindSegment(int32_t character) const;
    uint32_t LookUpBytes(int32_t character) const;
    uint32_t LookUpSegments(int32_t character) const;
    uint32_t LookUpGroups(int32_t character, uint32_t firstGroup) const;

    tle_span m_span;
    int m_format = -1;
    uint32_t m_count = 0;      // of segments, groups or glyphs
    uint32_t m_first = 0;      // character of a run
    uint32_t m_lowEnd[2] = {}; // behind the segments that begin below 128, and below 256
};

// The glyph that a variation selector gives to a character; 0: none.
uint32_t tle_cmap_uvs_glyph(tle_table_reader* cmap, tle_status* status, const tle_cmap_record& record,
    const tle_cmap_subtable& baseMap, int32_t character, int32_t selector);
