#include "textengine/font/MetricTables.h"

#include "textengine/font/FontSource.h"

#include <algorithm>

void tle_head_read(tle_table_reader* head, tle_status* status, tle_head& out)
{
    if (tle_read_u16(head, status, 0) != 1) {
        tle_fail(status, kTleMalformed, kAreaHead, 0x2b);
        return;
    }
    out.flags = tle_read_u16(head, status, 16);
    out.unitsPerEm = int32_t(tle_read_u16(head, status, 18));
    out.xMin = tle_read_i16(head, status, 36);
    out.yMin = tle_read_i16(head, status, 38);
    out.xMax = tle_read_i16(head, status, 40);
    out.yMax = tle_read_i16(head, status, 42);
    out.macStyle = tle_read_u16(head, status, 44);
    out.longOffsets = tle_read_u16(head, status, 50) != 0;
}

// ---- Lines and advances

bool tle_hhea_check(tle_table_reader* hhea, tle_status* status)
{
    if (!hhea) {
        tle_fail(status, kTleBadArgument, kAreaHhea, 0x1a);
        return false;
    }
    const bool isKnown = tle_read_u16(hhea, status, 0) == 1;
    if (!isKnown)
        tle_fail(status, kTleMalformed, kAreaHhea, 0x21);
    return isKnown;
}

uint32_t tle_hhea_long_metrics(tle_table_reader* hhea, tle_status* status)
{
    return tle_hhea_check(hhea, status) ? tle_read_u16(hhea, status, 34) : 0;
}

tle_line_metrics tle_hhea_line_metrics(tle_table_reader* hhea, tle_status* status)
{
    if (!tle_hhea_check(hhea, status))
        return {};
    return { tle_read_i16(hhea, status, 4), tle_read_i16(hhea, status, 6), tle_read_i16(hhea, status, 8) };
}

void tle_hmtx::Open(tle_table_reader* table, tle_status* status, uint32_t longMetrics)
{
    tle_status failure = 0;
    const uint32_t last = longMetrics ? tle_read_u16(table, &failure, 4 * (longMetrics - 1)) : 0;
    tle_set_error(status, failure);
    if (failure || longMetrics == 0)
        return;
    reader = table;
    longCount = longMetrics;
    lastAdvance = last;
}

int32_t tle_hmtx::Bearing(tle_status* status, uint32_t glyph) const
{
    return glyph < longCount ? tle_read_i16(reader, status, 4 * glyph + 2)
                             : tle_read_i16(reader, status, 4 * longCount + 2 * (glyph - longCount));
}

// ---- 'OS/2' and 'post'

int32_t tle_os2_weight(tle_table_reader* os2, tle_status* status)
{
    return int32_t(tle_read_u16(os2, status, 4));
}

tle_line_metrics tle_os2_typo_metrics(tle_table_reader* os2, tle_status* status)
{
    return { tle_read_i16(os2, status, 68), tle_read_i16(os2, status, 70), tle_read_i16(os2, status, 72) };
}

static tle_offsets ReadOffsets(tle_table_reader* os2, tle_status* status, uint32_t at)
{
    return { tle_read_i16(os2, status, at), tle_read_i16(os2, status, at + 2), tle_read_i16(os2, status, at + 4),
        tle_read_i16(os2, status, at + 6) };
}

tle_offsets tle_os2_subscript(tle_table_reader* os2, tle_status* status)
{
    return ReadOffsets(os2, status, 10);
}
tle_offsets tle_os2_superscript(tle_table_reader* os2, tle_status* status)
{
    return ReadOffsets(os2, status, 18);
}

tle_stroke tle_os2_strikeout(tle_table_reader* os2, tle_status* status)
{
    return { tle_read_i16(os2, status, 26), tle_read_i16(os2, status, 28) };
}

uint32_t tle_os2_contrast(tle_table_reader* os2, tle_status* status)
{
    return tle_read_u8(os2, status, 36);
}

int32_t tle_os2_x_height(tle_table_reader* os2, tle_status* status)
{
    constexpr uint32_t kFirstVersion = 2, kLength = 96;
    const bool isThere = os2->tableLength >= kLength && tle_read_u16(os2, status, 0) >= kFirstVersion;
    return isThere ? tle_read_i16(os2, status, 86) : 0;
}

tle_stroke tle_post_underline(tle_table_reader* post, tle_status* status)
{
    return { tle_read_i16(post, status, 10), tle_read_i16(post, status, 8) };
}

// ---- Single glyphs

int tle_hdmx_width(tle_table_reader* hdmx, uint32_t glyph, uint32_t pixelsPerEm)
{
    tle_status failure = 0;
    const int32_t count = tle_read_i16(hdmx, &failure, 2);
    const uint32_t size = tle_read_u32(hdmx, &failure, 4);
    if (tle_read_u16(hdmx, &failure, 0) != 0 || failure || size < 2 || glyph >= size - 2 || size > hdmx->tableLength)
        return -1;
    int32_t low = 0;
    int32_t high = count;
    while (low < high && !failure) {
        const int32_t middle = (low + high) / 2;
        const uint32_t record = 8 + size * uint32_t(middle);
        const uint32_t pixels = tle_read_u8(hdmx, &failure, record);
        if (pixels == pixelsPerEm) {
            const uint32_t width = tle_read_u8(hdmx, &failure, record + 2 + glyph);
            return failure ? -1 : int(width);
        }
        if (pixels < pixelsPerEm)
            low = middle + 1;
        else
            high = middle;
    }
    return -1;
}

int32_t tle_vorg_origin(tle_table_reader* vorg, tle_status* status, uint32_t glyph)
{
    if (!vorg) {
        tle_fail(status, kTleBadArgument, kAreaVorg, 0x25);
        return 0;
    }
    if (tle_read_u16(vorg, status, 0) != 1)
        tle_fail(status, kTleMalformed, kAreaVorg, 0x2e);
    uint32_t low = 0;
    uint32_t high = tle_read_u16(vorg, status, 6);
    while (low < high && !*status) {
        const uint32_t middle = (low + high) / 2;
        const uint32_t there = tle_read_u16(vorg, status, 8 + 4 * middle);
        if (there == glyph)
            return tle_read_i16(vorg, status, 10 + 4 * middle);
        if (there < glyph)
            low = middle + 1;
        else
            high = middle;
    }
    return tle_read_i16(vorg, status, 4);
}

tle_glyph_bounds tle_glyf_bbox(
    tle_table_reader* loca, tle_table_reader* glyf, tle_status* status, bool longOffsets, uint32_t glyph)
{
    const auto offsetOf = [&](uint32_t index) {
        return longOffsets ? tle_read_u32(loca, status, 4 * index) : 2 * tle_read_u16(loca, status, 2 * index);
    };
    const uint32_t start = offsetOf(glyph);
    if (start == offsetOf(glyph + 1))
        return {};
    return { tle_read_i16(glyf, status, start + 2), tle_read_i16(glyf, status, start + 4),
        tle_read_i16(glyf, status, start + 6), tle_read_i16(glyf, status, start + 8) };
}

// ---- 'BASE'

// The record of a script, else of 'DFLT', which also stands for the first one.
static uint32_t FindBaseScript(tle_table_reader* base, tle_status* status, uint32_t scripts, uint32_t tag)
{
    const uint32_t count = tle_read_u16(base, status, scripts);
    uint32_t found = 0;
    for (uint32_t i = 0; i < count && !*status; i++) {
        const uint32_t record = scripts + 2 + 6 * i;
        const uint32_t there = tle_read_u32(base, status, record);
        if (there == tag || tag == tle_tag("DFLT"))
            return tle_read_offset(base, status, scripts, record + 4 - scripts);
        if (there == tle_tag("DFLT"))
            found = tle_read_offset(base, status, scripts, record + 4 - scripts);
    }
    return found;
}

bool tle_base_coordinate(
    tle_table_reader* base, tle_status* status, uint32_t scriptTag, uint32_t baselineTag, bool vertical, int32_t& out)
{
    if (!base || tle_read_u16(base, status, 0) != 1) {
        tle_fail(status, base ? kTleMalformed : kTleBadArgument, kAreaBaselines, base ? 0x21 : 0x1a);
        return false;
    }
    const uint32_t axis = tle_read_offset(base, status, 0, vertical ? 6 : 4);
    const uint32_t tags = axis ? tle_read_offset(base, status, axis, 0) : 0;
    const uint32_t scripts = axis ? tle_read_offset(base, status, axis, 2) : 0;
    if (!tags || !scripts)
        return false;
    const uint32_t count = tle_read_u16(base, status, tags);
    uint32_t index = 0;
    while (index < count && !*status && tle_read_u32(base, status, tags + 2 + 4 * index) != baselineTag)
        index++;
    const uint32_t script = index < count ? FindBaseScript(base, status, scripts, scriptTag) : 0;
    const uint32_t values = script ? tle_read_offset(base, status, script, 0) : 0;
    if (!values || *status)
        return false;
    const uint32_t coordinate = tle_read_offset(base, status, values, 4 + 2 * index);
    if (!coordinate) {
        tle_fail(status, kTleMalformed, kAreaBaselines, 0x81);
        return false;
    }
    const uint32_t format = tle_read_u16(base, status, coordinate);
    const bool isKnown = format >= 1 && format <= 3;
    if (!isKnown)
        tle_fail(status, kTleMalformed, kAreaBaselines, 0x4f);
    out = isKnown ? tle_read_i16(base, status, coordinate + 2) : 0;
    return true;
}

// ---- 'name'

const uint8_t* tle_name_find(const tle_span& names, bool& isBroken, uint32_t platform, uint32_t encoding,
    uint32_t language, uint32_t nameId, uint32_t& length)
{
    constexpr uint32_t kHeader = 6, kRecord = 12;

    const auto word = [&](uint32_t at) { return uint32_t(names.data[at] << 8 | names.data[at + 1]); };
    const uint32_t count = names.length >= kHeader ? word(2) : 0;
    isBroken = names.length < kHeader || names.length < kHeader + kRecord * count;
    for (uint32_t i = 0; i < count && !isBroken; i++) {
        const uint32_t record = kHeader + kRecord * i;
        if (word(record) != platform || word(record + 2) != encoding || word(record + 4) != language
            || word(record + 6) != nameId)
            continue;
        length = word(record + 8);
        const uint32_t start = word(4) + word(record + 10);
        isBroken = start + length > names.length;
        return isBroken ? nullptr : names.data + start;
    }
    return nullptr;
}

// ---- 'kern'

bool tle_kern::Open(tle_table_reader* kern, tle_status* status)
{
    constexpr uint32_t kWideVersion = 0x00010000;
    constexpr uint32_t kMostSubtables = 64; // each pair of letters is looked for in all

    m_reader = kern;
    const uint32_t version = tle_read_u32(kern, status, 0);
    const bool isWide = version == kWideVersion;
    if (!isWide && version > 0xffff) {
        tle_fail(status, kTleMalformed, kAreaKern, 0x4a);
        return false;
    }
    const uint32_t count = std::min(isWide ? tle_read_u32(kern, status, 4) : version, kMostSubtables);
    uint32_t at = isWide ? 8 : 4;
    for (uint32_t i = 0; i < count && !*status && at < kern->tableLength; i++) {
        const uint32_t length = isWide ? tle_read_u32(kern, status, at) : tle_read_u16(kern, status, at + 2);
        const uint32_t coverage = tle_read_u16(kern, status, at + 4);
        // Horizontal, and neither a minimum nor across the line.
        const bool isUsed
            = isWide ? !(coverage & 0xc000) && tle_read_u16(kern, status, at + 6) == 0 : (coverage & 7) == 1;
        const uint32_t format = isWide ? coverage & 0xff : coverage >> 8;
        const uint32_t data = at + (isWide ? 8 : 6);
        if (isUsed && format == 0)
            m_subtables.Push({ at, data + 8, tle_read_u16(kern, status, data), false });
        else if (isUsed && format == 2)
            m_subtables.Push({ at, data, 0, true });
        if (length > kern->tableLength - at || length == 0)
            break;
        at += length;
    }
    return m_subtables.Count() > 0;
}

int32_t tle_kern::ClassPair(tle_status* status, const Subtable& table, uint32_t left, uint32_t right) const
{
    const auto offsetOf = [&](uint32_t field, uint32_t glyph) -> int64_t {
        const uint32_t classes = table.start + tle_read_u16(m_reader, status, table.data + field);
        const uint32_t first = tle_read_u16(m_reader, status, classes);
        if (glyph < first || glyph - first >= tle_read_u16(m_reader, status, classes + 2))
            return -1;
        return tle_read_u16(m_reader, status, classes + 4 + 2 * (glyph - first));
    };
    const int64_t row = offsetOf(2, left);
    const int64_t column = row >= 0 ? offsetOf(4, right) : -1;
    return column >= 0 ? tle_read_i16(m_reader, status, table.start + uint32_t(row + column)) : 0;
}

int32_t tle_kern::Pair(tle_status* status, uint32_t left, uint32_t right) const
{
    const uint32_t wanted = left << 16 | right;
    int32_t sum = 0;
    for (const Subtable& table : m_subtables) {
        if (table.isClasses) {
            sum += ClassPair(status, table, left, right);
            continue;
        }
        uint32_t low = 0;
        uint32_t high = table.pairs;
        while (low < high && !*status) {
            const uint32_t middle = (low + high) / 2;
            const uint32_t pair = tle_read_u32(m_reader, status, table.data + 6 * middle);
            if (pair == wanted) {
                sum += tle_read_i16(m_reader, status, table.data + 6 * middle + 4);
                break;
            }
            if (pair < wanted)
                low = middle + 1;
            else
                high = middle;
        }
    }
    return sum;
}
