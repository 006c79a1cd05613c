#include "textengine/shaping/Lookups.h"

#include "textengine/font/Font.h"
#include "textengine/shaping/Shaper.h"
#include "textengine/unicode/Characters.h"

#include <algorithm>

static constexpr int kMostPositions = 64; // of a match; no font needs so many

// One glyph becomes another.
static tle_lookup_result ReplaceGlyph(tle_lookup_ctx& ctx, uint32_t glyph)
{
    ctx.Element(ctx.position).code = int32_t(glyph & 0xffff);
    return { true, ctx.position + 1, 0 };
}

static tle_lookup_result ApplyMultiple(tle_lookup_ctx& ctx)
{
    const uint32_t sequence = ctx.Offset(ctx.subtable, 6 + 2 * ctx.coverageIndex);
    const int count = sequence ? int(ctx.U16(sequence)) : 0;
    if (count == 0) {
        tle_fail(ctx.status, kTleMalformed, kAreaLayout, 0x373);
        return {};
    }
    int32_t glyphs[kMostPositions];
    if (count > kMostPositions || !ctx.Allows(&ctx.position, 1))
        return {};
    for (int i = 0; i < count; i++)
        glyphs[i] = int32_t(ctx.U16(sequence + 2 + 2 * uint32_t(i)));
    tle_buffer_expand(ctx.buffer, ctx.position, glyphs, count);
    if (ctx.buffer->status)
        return {};
    return { true, ctx.position + count, count - 1 };
}

// ---- Ligatures

namespace {

struct Match {
    int positions[kMostPositions];
    int count;
    int joiner; // the last place whose joiner the ligature names; 0: none
};

} // namespace

static bool MatchComponents(tle_lookup_ctx& ctx, uint32_t ligature, Match& match)
{
    const int components = int(ctx.U16(ligature + 2));
    if (components < 1 || components > kMostPositions)
        return false;
    match.positions[0] = ctx.position;
    match.count = 1;
    match.joiner = 0;
    for (int i = 1; i < components; i++) {
        const uint32_t wanted = ctx.U16(ligature + 2 + 2 * uint32_t(i));
        const int behind = match.positions[match.count - 1] + 1;
        if (match.joiner != behind && ctx.HadJoinerBefore(behind) && wanted == ctx.JoinerGlyph()) {
            match.joiner = behind;
            continue;
        }
        const int next = ctx.NextVisible(behind - 1);
        if (next >= ctx.input.end || ctx.Glyph(next) != wanted)
            return false;
        match.positions[match.count++] = next;
    }
    return true;
}

// Tells the marks behind each component which part of the ligature they belong to, and
// answers how many parts there are.
static int NumberMarks(tle_lookup_ctx& ctx, const Match& match, bool isLigature)
{
    int parts = 0;
    for (int i = 0; i < match.count; i++) {
        const int end = i + 1 < match.count ? match.positions[i + 1] : ctx.input.end;
        for (int k = match.positions[i] + 1; k < end && ctx.cache.ClassOf(ctx.status, ctx.Glyph(k)) == kClassMark;
             k++) {
            const int index = isLigature ? parts + ctx.Element(k).componentIndex : 0;
            if (index < 0xffff)
                ctx.Element(k).componentIndex = uint16_t(index);
        }
        parts += ctx.Element(match.positions[i]).componentCount;
    }
    return isLigature ? std::min(parts, 0xffff) : 1;
}

static tle_lookup_result ApplyLigature(tle_lookup_ctx& ctx)
{
    const uint32_t set = ctx.Offset(ctx.subtable, 6 + 2 * ctx.coverageIndex);
    const uint32_t count = set ? ctx.U16(set) : 0;
    for (uint32_t i = 0; i < count && ctx.HasWork(); i++) {
        const uint32_t ligature = ctx.Offset(set, 2 + 2 * i);
        Match match;
        if (!ligature || !MatchComponents(ctx, ligature, match)
            || !ctx.Allows(match.positions, match.count, match.joiner))
            continue;
        if (match.joiner)
            ctx.Element(match.joiner).hadJoiner = false;
        const uint32_t glyph = ctx.U16(ligature);
        const int parts = NumberMarks(ctx, match, ctx.cache.ClassOf(ctx.status, glyph) == kClassLigature);
        tle_buffer_merge_list(ctx.buffer, match.positions, match.count, int32_t(glyph));
        ctx.Element(ctx.position).componentCount = uint16_t(parts);
        const int removed = match.count - 1;
        return { true, match.positions[removed] + 1 - removed, -removed };
    }
    return {};
}

tle_lookup_result tle_gsub_apply(tle_lookup_ctx& ctx, const tle_subtable& subtable)
{
    enum Type { kSingle = 1, kMultiple = 2, kAlternate = 3, kLigature = 4 };

    const uint32_t table = ctx.subtable;
    switch (subtable.format == 1 || subtable.type == kSingle ? subtable.type : 0) {
    case kSingle:
        if (subtable.format > 2 || !ctx.Allows(&ctx.position, 1))
            return {};
        return ReplaceGlyph(ctx,
            subtable.format == 1 ? ctx.Glyph(ctx.position) + ctx.U16(table + 4)
                                 : ctx.U16(table + 6 + 2 * ctx.coverageIndex));
    case kMultiple:
        return ApplyMultiple(ctx);
    case kAlternate: {
        const uint32_t set = ctx.Offset(table, 6 + 2 * ctx.coverageIndex);
        if (!set || ctx.U16(set) == 0 || !ctx.Allows(&ctx.position, 1))
            return {};
        return ReplaceGlyph(ctx, ctx.U16(set + 2));
    }
    case kLigature:
        return ApplyLigature(ctx);
    default:
        tle_fail(ctx.status, kTleUnsupported, kAreaLayout, 0x811);
        return {};
    }
}
