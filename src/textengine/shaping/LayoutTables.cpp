#include "textengine/shaping/LayoutTables.h"

#include "textengine/font/FontSource.h"

#include <algorithm>
#include <cstring>

// ---- Coverages and classes

// The records of a sorted array; null when it isn't all there, which it records.
static const uint8_t* RecordsOf(
    tle_table_reader* reader, tle_status* status, uint32_t table, uint32_t size, uint32_t& count)
{
    count = tle_read_u16(reader, status, table + 2);
    return tle_read_bytes(reader, status, table + 4, size * count);
}

static uint32_t Word(const uint8_t* data)
{
    return uint32_t(data[0] << 8 | data[1]);
}

// The range with the glyph: its first glyph, its last one and a number. Null: none.
static const uint8_t* FindRange(const uint8_t* ranges, uint32_t count, uint32_t glyph)
{
    uint32_t low = 0;
    while (low < count) {
        const uint32_t middle = (low + count) / 2;
        const uint8_t* const range = ranges + 6 * middle;
        if (glyph < Word(range))
            count = middle;
        else if (glyph > Word(range + 2))
            low = middle + 1;
        else
            return range;
    }
    return nullptr;
}

uint32_t tle_ot_coverage_index(tle_table_reader* reader, tle_status* status, uint32_t glyph, uint32_t coverage)
{
    const uint32_t format = tle_read_u16(reader, status, coverage);
    if (format != 1 && format != 2) {
        tle_fail(status, kTleUnsupported, kAreaLayout, 0x28e);
        return kNoCoverage;
    }
    uint32_t count = 0;
    const uint8_t* const records = RecordsOf(reader, status, coverage, format == 1 ? 2 : 6, count);
    if (!records)
        return kNoCoverage;
    if (format == 2) {
        const uint8_t* const range = FindRange(records, count, glyph);
        return range ? Word(range + 4) + glyph - Word(range) : kNoCoverage;
    }
    uint32_t low = 0;
    while (low < count) {
        const uint32_t middle = (low + count) / 2;
        const uint32_t there = Word(records + 2 * middle);
        if (glyph == there)
            return middle;
        if (glyph < there)
            count = middle;
        else
            low = middle + 1;
    }
    return kNoCoverage;
}

uint32_t tle_ot_class_of(uint32_t classes, tle_table_reader* reader, tle_status* status, uint32_t glyph)
{
    const uint32_t format = tle_read_u16(reader, status, classes);
    if (format == 1) {
        const uint32_t first = tle_read_u16(reader, status, classes + 2);
        const bool isThere = glyph >= first && glyph - first < tle_read_u16(reader, status, classes + 4);
        return isThere ? tle_read_u16(reader, status, classes + 6 + 2 * (glyph - first)) : 0;
    }
    if (format != 2) {
        tle_fail(status, kTleUnsupported, kAreaLayout, 0x2c1);
        return 0;
    }
    uint32_t count = 0;
    const uint8_t* const ranges = RecordsOf(reader, status, classes, 6, count);
    const uint8_t* const range = ranges ? FindRange(ranges, count, glyph) : nullptr;
    return range ? Word(range + 4) : 0;
}

int tle_gdef_ligature_carets(tle_status* status, tle_table_reader* gdef, uint32_t glyph, int32_t* carets, int capacity)
{
    const uint32_t list = tle_read_offset(gdef, status, 0, 8);
    if (!list || tle_read_u16(gdef, status, list + 2) == 0)
        return 0;
    const uint32_t coverage = tle_read_offset(gdef, status, list, 0);
    const uint32_t index = coverage ? tle_ot_coverage_index(gdef, status, glyph, coverage) : kNoCoverage;
    const uint32_t ligature = index != kNoCoverage ? tle_read_offset(gdef, status, list, 4 + 2 * index) : 0;
    if (!ligature)
        return 0;
    const int count = int(tle_read_u16(gdef, status, ligature));
    if (count > capacity)
        return count;
    for (int i = 0; i < count && !*status; i++) {
        const uint32_t caret = tle_read_offset(gdef, status, ligature, uint32_t(2 + 2 * i));
        const uint32_t format = tle_read_u16(gdef, status, caret);
        if (format != 1 && format != 3)
            tle_fail(status, kTleUnsupported, kAreaLayout, 0x8b6);
        carets[i] = tle_read_i16(gdef, status, caret + 2);
    }
    return *status ? -1 : count;
}

// ---- Scripts and features

static uint32_t FindScript(tle_table_reader* reader, tle_status* status, uint32_t tag, bool exactly)
{
    const uint32_t scripts = tle_read_offset(reader, status, 0, 4);
    const uint32_t count = scripts ? tle_read_u16(reader, status, scripts) : 0;
    uint32_t usual = 0;
    for (uint32_t i = 0; i < count && !*status; i++) {
        const uint32_t there = tle_read_u32(reader, status, scripts + 2 + 6 * i);
        if (there == tag)
            return tle_read_offset(reader, status, scripts, 6 + 6 * i);
        if (there == tle_tag("DFLT"))
            usual = tle_read_offset(reader, status, scripts, 6 + 6 * i);
    }
    return exactly ? 0 : usual;
}

bool tle_ot_has_script(tle_table_reader* reader, tle_status* status, uint32_t scriptTag)
{
    return FindScript(reader, status, scriptTag, true) != 0;
}

static uint32_t FindLanguage(tle_table_reader* reader, tle_status* status, uint32_t script, uint32_t tag)
{
    const uint32_t usual = tle_read_offset(reader, status, script, 0);
    const uint32_t count = tag == tle_tag("dflt") ? 0 : tle_read_u16(reader, status, script + 2);
    for (uint32_t i = 0; i < count && !*status; i++) {
        if (tle_read_u32(reader, status, script + 4 + 6 * i) != tag)
            continue;
        const uint32_t language = tle_read_offset(reader, status, script, 8 + 6 * i);
        return language ? language : usual;
    }
    return usual;
}

namespace {

// Takes the lookups of the first feature with each requested tag.
class FeatureCollector {
public:
    FeatureCollector(
        tle_table_reader* reader, tle_status* status, const uint32_t* tags, int count, tle_lookup_list& out)
        : m_reader(reader)
        , m_status(status)
        , m_features(tle_read_offset(reader, status, 0, 6))
        , m_featureCount(m_features ? tle_read_u16(reader, status, m_features) : 0)
        , m_tags(tags)
        , m_count(std::min(count, 64))
        , m_out(out)
    {
    }

    uint32_t FeatureCount() const { return m_featureCount; }
    uint32_t TagOf(uint32_t index) { return tle_read_u32(m_reader, m_status, m_features + 2 + 6 * index); }
    bool HasTag(uint32_t tag) const
    {
        for (int i = 0; i < m_count; i++) {
            if (m_tags[i] == tag && m_found >> i & 1)
                return true;
        }
        return false;
    }

    void Add(uint32_t index)
    {
        if (index >= m_featureCount)
            return;
        const uint32_t tag = TagOf(index);
        for (int i = 0; i < m_count; i++) {
            if (m_tags[i] != tag || tag == 0 || m_found >> i & 1)
                continue;
            const uint32_t feature = tle_read_offset(m_reader, m_status, m_features, 6 + 6 * index);
            const uint32_t lookups = feature ? tle_read_u16(m_reader, m_status, feature + 2) : 0;
            m_found |= uint64_t(1) << i;
            for (uint32_t k = 0; k < lookups && !*m_status; k++)
                m_out.Push({ uint16_t(tle_read_u16(m_reader, m_status, feature + 4 + 2 * k)), uint16_t(i) });
        }
    }

private:
    tle_table_reader* m_reader;
    tle_status* m_status;
    uint32_t m_features;
    uint32_t m_featureCount;
    const uint32_t* m_tags;
    int m_count;
    tle_lookup_list& m_out;
    uint64_t m_found = 0; // requests that were served
};

} // namespace

void tle_ot_create_lookup_list(tle_layout_cache& cache, tle_status* status, bool substitutes, uint32_t scriptTag,
    uint32_t languageTag, bool verticalFallback, const uint32_t* features, int count, tle_lookup_list& out)
{
    tle_table_reader* const reader = cache.tables[substitutes].reader;
    FeatureCollector collector(reader, status, features, count, out);
    const uint32_t script = FindScript(reader, status, scriptTag, false);
    const uint32_t language = script ? FindLanguage(reader, status, script, languageTag) : 0;
    const uint32_t listed = language ? tle_read_u16(reader, status, language + 4) : 0;
    for (uint32_t i = 0; i < listed && !*status; i++)
        collector.Add(tle_read_u16(reader, status, language + 6 + 2 * i));

    // Many fonts name the feature for vertical text in few of their scripts only.
    const uint32_t vertical = tle_tag("vert");
    if (verticalFallback && std::find(features, features + count, vertical) != features + count
        && !collector.HasTag(vertical)) {
        for (uint32_t i = 0; i < collector.FeatureCount() && !*status; i++) {
            if (collector.TagOf(i) == vertical) {
                collector.Add(i);
                break;
            }
        }
    }
    std::sort(out.begin(), out.end(), [](const tle_lookup_entry& a, const tle_lookup_entry& b) {
        return a.lookup != b.lookup ? a.lookup < b.lookup : a.feature < b.feature;
    });
}

// ---- What is known of lookups

void tle_glyph_digest::AddRange(uint32_t first, uint32_t last)
{
    for (int i = 0; i < 3; i++) {
        const uint32_t from = first >> kShifts[i];
        const uint32_t to = last >> kShifts[i];
        if (to - from >= 63) {
            masks[i] = ~uint64_t(0);
            continue;
        }
        for (uint32_t k = from; k <= to; k++)
            masks[i] |= uint64_t(1) << (k & 63);
    }
}

tle_layout_cache* tle_create_layout_cache(tle_allocator* allocator, tle_status* status, tle_table_reader* gsub,
    tle_table_reader* gpos, tle_table_reader* gdef)
{
    if (*status || (!gsub && !gpos))
        return nullptr;
    auto* cache = tle_new<tle_layout_cache>(allocator, status, kAreaLayout, 0x16e);
    if (!cache)
        return nullptr;
    cache->allocator = allocator;
    cache->gdef = gdef;
    tle_table_reader* const readers[] = { gpos, gsub };
    for (int i = 0; i < 2; i++) {
        cache->tables[i].reader = readers[i];
        cache->tables[i].known.Init(allocator, status);
        cache->tables[i].subtables.Init(allocator, status);
    }
    return cache;
}

void tle_free_layout_cache(tle_layout_cache* cache)
{
    if (!cache)
        return;
    cache->allocator->free(cache->allocator, cache->classes);
    tle_delete(cache->allocator, cache);
}

static void AddCoverage(tle_table_reader* reader, tle_status* status, uint32_t coverage, tle_glyph_digest& digest)
{
    const uint32_t format = tle_read_u16(reader, status, coverage);
    const uint32_t count = tle_read_u16(reader, status, coverage + 2);
    for (uint32_t i = 0; i < count && !*status; i++) {
        if (format == 1) {
            digest.Add(tle_read_u16(reader, status, coverage + 4 + 2 * i));
            continue;
        }
        const uint32_t range = coverage + 4 + 6 * i;
        const uint32_t first = tle_read_u16(reader, status, range);
        digest.AddRange(first, std::max(first, tle_read_u16(reader, status, range + 2)));
    }
}

// Of the glyphs that a match begins with.
static uint32_t FirstCoverage(
    tle_table_reader* reader, tle_status* status, const tle_subtable& subtable, bool substitutes)
{
    const bool isContext = subtable.type == (substitutes ? 5 : 7);
    const bool isChained = subtable.type == (substitutes ? 6 : 8);
    if (subtable.format != 3 || (!isContext && !isChained))
        return tle_read_offset(reader, status, subtable.offset, 2);
    const uint32_t before = isChained ? tle_read_u16(reader, status, subtable.offset + 2) : 0;
    return tle_read_offset(reader, status, subtable.offset, isChained ? 6 + 2 * before : 6);
}

void tle_layout_cache::ReadLookup(tle_status* status, Table& table, uint32_t index, tle_lookup& out)
{
    const bool substitutes = &table == &tables[1];
    const uint32_t extension = substitutes ? 7 : 9;
    tle_table_reader* const reader = table.reader;
    const uint32_t lookup = tle_read_offset(reader, status, table.lookups, 2 + 2 * index);
    out.isKnown = true;
    out.type = uint16_t(tle_read_u16(reader, status, lookup));
    out.flag = uint16_t(tle_read_u16(reader, status, lookup + 2));
    const uint32_t count = tle_read_u16(reader, status, lookup + 4);
    out.markSet = uint16_t(out.flag & 0x10 ? tle_read_u16(reader, status, lookup + 6 + 2 * count) : 0xffff);
    out.firstSubtable = table.subtables.Count();
    for (uint32_t i = 0; i < count && !*status; i++) {
        tle_subtable subtable = { tle_read_offset(reader, status, lookup, 6 + 2 * i), out.type, 0 };
        subtable.format = uint16_t(tle_read_u16(reader, status, subtable.offset));
        if (subtable.type == extension) {
            if (subtable.format != 1) {
                tle_fail(status, kTleUnsupported, kAreaLayout, 0x811);
                break;
            }
            out.type = subtable.type = uint16_t(tle_read_u16(reader, status, subtable.offset + 2));
            subtable.offset += tle_read_u32(reader, status, subtable.offset + 4);
            subtable.format = uint16_t(tle_read_u16(reader, status, subtable.offset));
        }
        AddCoverage(reader, status, FirstCoverage(reader, status, subtable, substitutes), out.digest);
        if (!table.subtables.Push(subtable))
            break;
    }
    out.subtableCount = table.subtables.Count() - out.firstSubtable;
}

const tle_lookup* tle_layout_cache::Lookup(tle_status* status, bool substitutes, uint32_t index)
{
    Table& table = tables[substitutes];
    if (table.known.Count() == 0) {
        table.lookups = tle_read_offset(table.reader, status, 0, 8);
        const int count = table.lookups ? int(tle_read_u16(table.reader, status, table.lookups)) : 0;
        table.known.Init(allocator, status);
        if (!table.known.Resize(count))
            return nullptr;
        std::fill(table.known.begin(), table.known.end(), tle_lookup());
    }
    if (int(index) >= table.known.Count())
        return nullptr;
    tle_lookup& lookup = table.known[int(index)];
    if (!lookup.isKnown) {
        table.subtables.Init(allocator, status);
        tle_status failure = 0; // a broken lookup leaves the others alone
        ReadLookup(&failure, table, index, lookup);
        tle_set_error(status, failure);
    }
    return &lookup;
}

int tle_layout_cache::ClassOf(tle_status* status, uint32_t glyph)
{
    constexpr size_t kGlyphs = 0x10000;

    if (!gdef)
        return 0;
    if (!classes) {
        classes = static_cast<uint8_t*>(allocator->allocate(allocator, kGlyphs));
        if (!classes) {
            tle_fail(status, kTleNoMemory, kAreaLayout, 0x2de);
            return 0;
        }
        std::memset(classes, 0, kGlyphs);
        tle_status failure = 0;
        const uint32_t table = tle_read_offset(gdef, &failure, 0, 4);
        const uint32_t format = table ? tle_read_u16(gdef, &failure, table) : 0;
        const uint32_t first = tle_read_u16(gdef, &failure, table + 2);
        if (format == 1) {
            const uint32_t count = tle_read_u16(gdef, &failure, table + 4);
            for (uint32_t i = 0; i < count && first + i < kGlyphs && !failure; i++)
                classes[first + i] = uint8_t(tle_read_u16(gdef, &failure, table + 6 + 2 * i));
        } else if (format == 2) {
            for (uint32_t i = 0; i < first && !failure; i++) {
                const uint32_t range = table + 4 + 6 * i;
                const uint32_t from = tle_read_u16(gdef, &failure, range);
                const uint32_t to = tle_read_u16(gdef, &failure, range + 2);
                if (from <= to)
                    std::memset(classes + from, int(tle_read_u16(gdef, &failure, range + 4)), to - from + 1);
            }
        }
    }
    return classes[glyph & 0xffff];
}
