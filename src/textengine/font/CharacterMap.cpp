#include "textengine/font/CharacterMap.h"

#include <algorithm>

tle_cmap_record tle_cmap_find(tle_table_reader* cmap, tle_status* status, uint32_t platform, uint32_t encoding)
{
    const uint32_t version = tle_read_u16(cmap, status, 0);
    const uint32_t count = tle_read_u16(cmap, status, 2);
    if (version != 0 || count == 0) {
        tle_fail(status, kTleMalformed, kAreaCmap, 0x48);
        return {};
    }
    tle_cmap_record found = {};
    for (uint32_t i = 0; i < count && !*status; i++) {
        const uint32_t record = 4 + 8 * i;
        if (tle_read_u16(cmap, status, record) != platform || tle_read_u16(cmap, status, record + 2) != encoding)
            continue;
        found = { platform, encoding, tle_read_u32(cmap, status, record + 4), 0 };
        found.format = tle_read_u16(cmap, status, found.offset);
    }
    return *status ? tle_cmap_record() : found;
}

// ---- One mapping

uint32_t tle_cmap_subtable::Read16(uint32_t offset) const
{
    return uint64_t(offset) + 2 <= m_span.length ? uint32_t(m_span.data[offset] << 8 | m_span.data[offset + 1]) : 0;
}

uint32_t tle_cmap_subtable::Read32(uint32_t offset) const
{
    return Read16(offset) << 16 | Read16(offset + 2);
}

bool tle_cmap_subtable::Open(tle_table_reader* cmap, tle_status* status, const tle_cmap_record& record)
{
    uint32_t length = 0;
    switch (record.format) {
    case 0:
    case 2:
    case 4:
    case 6:
        length = tle_read_u16(cmap, status, record.offset + 2);
        break;
    case 8:
    case 10:
    case 12:
        length = tle_read_u32(cmap, status, record.offset + 4);
        break;
    default:
        tle_fail(status, kTleUnsupported, kAreaCmap, 0x239);
    }
    if (length == 0 || *status)
        return false;
    tle_get_span(cmap, status, record.offset, length, m_span);
    if (m_span.length < length) {
        tle_fail(status, kTlePastEnd, kAreaCmap, 0x243);
        tle_release_span(m_span);
        return false;
    }
    m_format = int(record.format);
    // No more segments or groups than there is room for.
    const auto roomFor
        = [length](uint32_t start, uint32_t size) { return length > start ? (length - start) / size : 0; };
    switch (m_format) {
    case 4:
        m_count = std::min(Read16(6) / 2, roomFor(16, 8));
        break;
    case 6:
        m_first = Read16(6);
        m_count = Read16(8);
        break;
    case 8:
        m_count = std::min(Read32(8204), roomFor(8208, 12));
        break;
    case 10:
        m_first = Read32(12);
        m_count = Read32(16);
        break;
    case 12:
        m_count = std::min(Read32(12), roomFor(16, 12));
        break;
    }
    if (m_format != 4 && m_format != 12)
        return true;
    for (uint32_t i = 0; i < m_count; i++) {
        const uint32_t start = m_format == 4 ? Read16(16 + 2 * m_count + 2 * i) : Read32(16 + 12 * i);
        if (start >= 256)
            break;
        m_lowEnd[1] = i + 1;
        if (start < 128)
            m_lowEnd[0] = i + 1;
    }
    return true;
}

// The segment or group that may hold the character: the last one that begins at or before
// it.
uint32_t tle_cmap_subtable::FindSegment(int32_t character) const
{
    uint32_t low = character < 128 ? 0 : m_lowEnd[character < 256 ? 0 : 1];
    uint32_t high = character < 128 ? m_lowEnd[0] : character < 256 ? m_lowEnd[1] : m_count;
    while (low < high) {
        const uint32_t middle = (low + high) / 2;
        const uint32_t start = m_format == 4 ? Read16(16 + 2 * m_count + 2 * middle) : Read32(16 + 12 * middle);
        if (start <= uint32_t(character))
            low = middle + 1;
        else
            high = middle;
    }
    return low; // one behind it
}

// Bytes in pairs: the high one names a subheader.
uint32_t tle_cmap_subtable::LookUpBytes(int32_t character) const
{
    const uint32_t low = uint32_t(character) & 0xff;
    const uint32_t high = uint32_t(character) >> 8;
    if (high > 0xff)
        return 0;
    const bool isSingle = high == 0 && Read16(6 + 2 * low) == 0;
    const uint32_t header = 518 + Read16(6 + 2 * (isSingle ? low : high));
    const uint32_t first = Read16(header);
    if (low < first || low >= first + Read16(header + 2))
        return 0;
    const uint32_t glyph = Read16(header + 6 + Read16(header + 6) + 2 * (low - first));
    return glyph ? (glyph + Read16(header + 4)) & 0xffff : 0;
}

uint32_t tle_cmap_subtable::LookUpSegments(int32_t character) const
{
    const uint32_t behind = character <= 0xffff ? FindSegment(character) : 0;
    if (behind == 0)
        return 0;
    const uint32_t segment = 2 * (behind - 1);
    const uint32_t size = 2 * m_count;
    if (uint32_t(character) > Read16(14 + segment))
        return 0;
    const uint32_t delta = Read16(16 + 2 * size + segment);
    const uint32_t rangeField = 16 + 3 * size + segment;
    const uint32_t range = Read16(rangeField);
    if (range == 0)
        return (uint32_t(character) + delta) & 0xffff;
    const uint32_t glyph = Read16(rangeField + range + 2 * (uint32_t(character) - Read16(16 + size + segment)));
    return glyph ? (glyph + delta) & 0xffff : 0;
}

uint32_t tle_cmap_subtable::LookUpGroups(int32_t character, uint32_t firstGroup) const
{
    uint32_t low = 0;
    uint32_t high = m_count;
    if (m_format == 12) {
        high = FindSegment(character);
        low = high ? high - 1 : 0;
    }
    while (low < high) {
        const uint32_t middle = (low + high) / 2;
        const uint32_t group = firstGroup + 12 * middle;
        if (uint32_t(character) < Read32(group))
            high = middle;
        else if (uint32_t(character) > Read32(group + 4))
            low = middle + 1;
        else
            return (Read32(group + 8) + uint32_t(character) - Read32(group)) & 0xffff;
    }
    return 0;
}

uint32_t tle_cmap_subtable::Glyph(tle_status* status, int32_t character) const
{
    if (*status || character < 0)
        return 0;
    const uint32_t code = uint32_t(character);
    switch (m_format) {
    case 0:
        return code < 256 && 6 + code < m_span.length ? m_span.data[6 + code] : 0;
    case 2:
        return LookUpBytes(character);
    case 4:
        return LookUpSegments(character);
    case 6:
        return code >= m_first && code - m_first < m_count ? Read16(10 + 2 * (code - m_first)) : 0;
    case 8:
        return LookUpGroups(character, 8208);
    case 10:
        return code >= m_first && code - m_first < m_count && code - m_first < m_span.length
            ? Read16(20 + 2 * (code - m_first))
            : 0;
    case 12:
        return LookUpGroups(character, 16);
    default:
        return 0;
    }
}

// ---- Variation sequences

// Searches records that begin with a character of 24 bits; answers the last one that is not
// above the wanted, or count.
static uint32_t FindCharacter(
    tle_table_reader* cmap, tle_status* status, uint32_t first, uint32_t count, uint32_t size, uint32_t character)
{
    uint32_t low = 0;
    uint32_t high = count;
    while (low < high && !*status) {
        const uint32_t middle = (low + high) / 2;
        if (tle_read_u24(cmap, status, first + size * middle) <= character)
            low = middle + 1;
        else
            high = middle;
    }
    return low ? low - 1 : count;
}

uint32_t tle_cmap_uvs_glyph(tle_table_reader* cmap, tle_status* status, const tle_cmap_record& record,
    const tle_cmap_subtable& baseMap, int32_t character, int32_t selector)
{
    constexpr uint32_t kFormat = 14;
    constexpr uint32_t kSelectors = 260; // there are no more

    if (record.format != kFormat)
        return 0;
    const uint32_t base = record.offset;
    const uint32_t wanted = uint32_t(character);
    const uint32_t count = std::min(tle_read_u32(cmap, status, base + 6), kSelectors);
    for (uint32_t i = 0; i < count && !*status; i++) {
        const uint32_t entry = base + 10 + 11 * i;
        if (tle_read_u24(cmap, status, entry) != uint32_t(selector))
            continue;
        if (const uint32_t usual = tle_read_u32(cmap, status, entry + 3)) {
            const uint32_t ranges = tle_read_u32(cmap, status, base + usual);
            const uint32_t range = FindCharacter(cmap, status, base + usual + 4, ranges, 4, wanted);
            const uint32_t at = base + usual + 4 + 4 * range;
            if (range < ranges && wanted <= tle_read_u24(cmap, status, at) + tle_read_u8(cmap, status, at + 3))
                return baseMap.Glyph(status, character);
        }
        if (const uint32_t special = tle_read_u32(cmap, status, entry + 7)) {
            const uint32_t mappings = tle_read_u32(cmap, status, base + special);
            const uint32_t mapping = FindCharacter(cmap, status, base + special + 4, mappings, 5, wanted);
            const uint32_t at = base + special + 4 + 5 * mapping;
            if (mapping < mappings && tle_read_u24(cmap, status, at) == wanted)
                return *status ? 0 : tle_read_u16(cmap, status, at + 3);
        }
    }
    return 0;
}
