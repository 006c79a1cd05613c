// Lookups that trigger others where a sequence of glyphs stands in its surroundings.

#include "textengine/font/Font.h"
#include "textengine/shaping/Lookups.h"

#include <algorithm>

namespace {

constexpr int kMostPositions = 64;
constexpr int kDeepest = 8;

// How the glyphs of a rule are named, and where.
class Sequence {
public:
    enum class By { glyph, glyphClass, coverage };

    Sequence(tle_lookup_ctx& ctx, By by, uint32_t base, uint32_t list)
        : m_ctx(ctx)
        , m_by(by)
        , m_base(base)
        , m_list(list)
    {
    }

    // base: of coverages the subtable, of classes their definition.
    bool Matches(int entry, int position) const { return MatchesGlyph(entry, m_ctx.Glyph(position)); }
    bool MatchesGlyph(int entry, uint32_t glyph) const
    {
        const uint32_t value = m_ctx.U16(m_list + 2 * uint32_t(entry));
        switch (m_by) {
        case By::glyph:
            return glyph == value;
        case By::glyphClass:
            return (m_base ? m_ctx.ClassOf(m_base, glyph) : 0) == value;
        default:
            return value && m_ctx.CoverageIndex(m_base + value, glyph) != kNoCoverage;
        }
    }

private:
    tle_lookup_ctx& m_ctx;
    By m_by;
    uint32_t m_base;
    uint32_t m_list;
};

struct Rule {
    int before = 0; // counts of glyphs
    int input = 0;
    int behind = 0;
    Sequence beforeGlyphs;
    Sequence inputGlyphs; // from the second on; of coverages from the first
    Sequence behindGlyphs;
    bool testsFirst = false; // the first input glyph too
    uint32_t lookupCount = 0;
    uint32_t lookups = 0;
};

class ContextMatcher {
public:
    explicit ContextMatcher(tle_lookup_ctx& ctx)
        : m_ctx(ctx)
    {
    }

    bool Matches(const Rule& rule)
    {
        if (rule.input > kMostPositions)
            return false;
        m_positions[0] = m_ctx.position;
        if (rule.testsFirst && !rule.inputGlyphs.Matches(0, m_ctx.position))
            return false;
        int own[kMostPositions] = { m_ctx.position }; // without joiners
        int count = 1;
        int joiner = 0; // the last place whose joiner the rule names; 0: none
        for (int i = 1; i < rule.input; i++) {
            const int entry = rule.testsFirst ? i : i - 1;
            const int behind = m_positions[i - 1] + 1;
            if (joiner != behind && m_ctx.HadJoinerBefore(behind)
                && rule.inputGlyphs.MatchesGlyph(entry, m_ctx.JoinerGlyph())) {
                joiner = behind;
                m_positions[i] = m_positions[i - 1];
                continue;
            }
            const int next = m_ctx.NextVisible(behind - 1);
            if (next >= m_ctx.input.end || !rule.inputGlyphs.Matches(entry, next))
                return false;
            m_positions[i] = own[count++] = next;
        }
        return MatchesBefore(rule) && MatchesBehind(rule, m_positions[rule.input - 1])
            && m_ctx.Allows(own, count, joiner);
    }

    tle_lookup_result Apply(const Rule& rule);

private:
    bool MatchesBefore(const Rule& rule)
    {
        const bool isBackwards = rule.testsFirst && rule.before > 1 && m_ctx.font && tle_font_compiler_test(m_ctx.font);
        int position = m_ctx.position;
        for (int i = 0; i < rule.before; i++) {
            do {
                position--;
            } while (position >= m_ctx.context.start && m_ctx.IsSkipped(position));
            if (position < m_ctx.context.start
                || !rule.beforeGlyphs.Matches(isBackwards ? rule.before - 1 - i : i, position))
                return false;
        }
        return true;
    }
    bool MatchesBehind(const Rule& rule, int position)
    {
        for (int i = 0; i < rule.behind; i++) {
            do {
                position++;
            } while (position < m_ctx.context.end && m_ctx.IsSkipped(position));
            if (position >= m_ctx.context.end || !rule.behindGlyphs.Matches(i, position))
                return false;
        }
        return true;
    }

    tle_lookup_ctx& m_ctx;
    int m_positions[kMostPositions]; // of a joiner, which was removed: that before it
};

tle_lookup_result ContextMatcher::Apply(const Rule& rule)
{
    tle_lookup_result result = { true, m_positions[rule.input - 1] + 1, 0 };
    if (m_ctx.depth >= kDeepest)
        return result;
    tle_lookup_ctx nested = m_ctx;
    nested.depth++;
    nested.input = { m_positions[0], result.next };
    for (uint32_t i = 0; i < rule.lookupCount && m_ctx.HasWork(); i++) {
        const uint32_t record = rule.lookups + 4 * i;
        const uint32_t index = m_ctx.U16(record);
        if (index >= uint32_t(rule.input)) {
            tle_fail(m_ctx.status, kTleMalformed, kAreaLayout, 0x5cf);
            break;
        }
        if (index > 0 && m_positions[index] == m_positions[index - 1])
            continue; // a joiner
        nested.position = m_positions[index];
        nested.lookup = m_ctx.cache.Lookup(m_ctx.status, m_ctx.substitutes, m_ctx.U16(record + 2));
        // Lookups before this one may have taken glyphs away.
        if (!nested.lookup || nested.position >= nested.input.end || nested.IsSkipped(nested.position))
            continue;
        const tle_lookup_result inner = tle_ot_apply_lookup(nested);
        if (!inner.applied || inner.delta == 0)
            continue;
        result.next += inner.delta;
        result.delta += inner.delta;
        nested.input.end += inner.delta;
        nested.context.end += inner.delta;
        if (inner.delta > 0 && m_ctx.buffer->status)
            break;
    }
    return result;
}

} // namespace

// ---- Rules by glyphs (format 1) and by classes (format 2)

static tle_lookup_result ApplyRules(tle_lookup_ctx& ctx, int format, bool isChained)
{
    const bool byClass = format == 2;
    const Sequence::By by = byClass ? Sequence::By::glyphClass : Sequence::By::glyph;
    const uint32_t table = ctx.subtable;
    uint32_t sets = 6;
    uint32_t index = ctx.coverageIndex;
    uint32_t classes[3] = {}; // before, input, behind
    if (byClass) {
        for (uint32_t i = 0; i < 3 && isChained; i++)
            classes[i] = ctx.Offset(table, 4 + 2 * i);
        if (!isChained)
            classes[1] = ctx.Offset(table, 4);
        const uint32_t count = isChained ? 10 : 6;
        index = classes[1] ? ctx.ClassOf(classes[1], ctx.Glyph(ctx.position)) : 0;
        if (index >= ctx.U16(table + count))
            return {};
        sets = count + 2;
    }
    const uint32_t set = ctx.Offset(table, sets + 2 * index);
    const uint32_t ruleCount = set ? ctx.U16(set) : 0;
    ContextMatcher matcher(ctx);
    for (uint32_t i = 0; i < ruleCount && ctx.HasWork(); i++) {
        uint32_t at = ctx.Offset(set, 2 + 2 * i);
        if (!at)
            continue;
        int counts[3] = { 0, 0, 0 };
        uint32_t lists[3] = {};
        uint32_t lookupCount = 0;
        if (isChained) {
            for (int part = 0; part < 3; part++) {
                counts[part] = int(ctx.U16(at));
                lists[part] = at + 2;
                at += 2 + 2 * uint32_t(part == 1 ? std::max(counts[1] - 1, 0) : counts[part]);
            }
            lookupCount = ctx.U16(at);
            at += 2;
        } else {
            counts[1] = int(ctx.U16(at));
            lookupCount = ctx.U16(at + 2);
            lists[1] = at + 4;
            at += 4 + 2 * uint32_t(std::max(counts[1] - 1, 0));
        }
        if (counts[1] == 0) {
            tle_fail(ctx.status, kTleMalformed, kAreaLayout, isChained ? 0x686 : 0x639);
            return {};
        }
        const Rule rule = { counts[0], counts[1], counts[2], Sequence(ctx, by, classes[0], lists[0]),
            Sequence(ctx, by, classes[1], lists[1]), Sequence(ctx, by, classes[2], lists[2]), false, lookupCount, at };
        if (matcher.Matches(rule))
            return matcher.Apply(rule);
    }
    return {};
}

// ---- One rule by coverages (format 3)

static tle_lookup_result ApplyCoverages(tle_lookup_ctx& ctx, const tle_context_rule& known)
{
    if (known.counts[1] == 0) {
        tle_fail(ctx.status, kTleMalformed, kAreaLayout, 0x704);
        return {};
    }
    const auto sequence
        = [&](int part) { return Sequence(ctx, Sequence::By::coverage, ctx.subtable, known.lists[part]); };
    const Rule rule = { known.counts[0], known.counts[1], known.counts[2], sequence(0), sequence(1), sequence(2), true,
        known.lookupCount, known.lookups };
    ContextMatcher matcher(ctx);
    return matcher.Matches(rule) ? matcher.Apply(rule) : tle_lookup_result();
}

tle_lookup_result tle_ot_context(tle_lookup_ctx& ctx, const tle_subtable& subtable, bool isChained)
{
    if (subtable.format == 3) {
        const tle_context_rule rule = ctx.cache.tables[ctx.substitutes].rules[subtable.rule];
        return ApplyCoverages(ctx, rule);
    }
    return ApplyRules(ctx, subtable.format, isChained);
}
