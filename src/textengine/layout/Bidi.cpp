// The directions of a paragraph: the bidirectional algorithm of Unicode, without isolates.
// Brackets keep together only in bare text.
// The rules bear the names that it gives them.

#include "textengine/layout/Analysis.h"
#include "textengine/layout/Buffer.h"
#include "textengine/unicode/Characters.h"

#include <algorithm>

namespace {

constexpr int kDeepestLevel = 61;

bool IsRelevant(int32_t c)
{
    return (c >= 0x590 && c <= 0x8ff) || c == 0x200f || (c >= 0x202a && c <= 0x202e) || (c >= 0xfb1d && c <= 0xfdff)
        || (c >= 0xfe70 && c <= 0xfefe) || (c >= 0x10800 && c <= 0x10fff) || (c >= 0x1e800 && c <= 0x1efff);
}

// Gives all of it the paragraph's level. False: some text has another one.
bool SetPlainLevel(tle_buffer& buffer, int start, int end)
{
    constexpr uint32_t kTurnsBack = 1u << kBidiL | 1u << kBidiEN | 1u << kBidiAN | 1u << kBidiLRE | 1u << kBidiRLE
        | 1u << kBidiLRO | 1u << kBidiRLO | 1u << kBidiPDF;
    const uint8_t level = buffer.paragraphLevel;
    const auto turns = [level](int32_t code) {
        return level % 2 ? kTurnsBack >> tle_bidi_class(code) & 1 : uint32_t(IsRelevant(code));
    };
    for (int i = start; i < end; i++) {
        tle_element& element = buffer[i];
        element.level = level;
        if (element.kind == kGroup ? !SetPlainLevel(*element.group, 0, element.group->Count())
                                   : element.IsText() && turns(element.code))
            return false;
    }
    return true;
}

struct Leaf {
    uint8_t type;        // tle_bidi
    uint8_t level = 0;   // of the embedding, then the result
    int8_t bracket = 0;  // its kind; below 0: a closing one
    int32_t closing = 0; // of an opening one: where its partner is
};

uint8_t TypeOf(const tle_element& element)
{
    return uint8_t(element.IsText() ? tle_bidi_class(element.code) : int(kBidiWS));
}

void CollectLeaves(tle_buffer& buffer, int start, int end, tle_array<Leaf>& leaves)
{
    for (int i = start; i < end; i++) {
        tle_element& element = buffer[i];
        if (element.kind == kGroup) {
            element.level = buffer.paragraphLevel;
            CollectLeaves(*element.group, 0, element.group->Count(), leaves);
        } else {
            leaves.Push({ TypeOf(element) });
        }
    }
}

// Answers the leaf behind the range's last one.
const Leaf* TakeLevels(tle_buffer& buffer, int start, int end, const Leaf* leaf)
{
    for (int i = start; i < end; i++) {
        if (buffer[i].kind == kGroup)
            leaf = TakeLevels(*buffer[i].group, 0, buffer[i].group->Count(), leaf);
        else
            buffer[i].level = leaf++->level;
    }
    return leaf;
}

// X1 to X9
class Embeddings {
public:
    explicit Embeddings(int paragraphLevel)
        : m_level(paragraphLevel)
    {
    }

    void Visit(Leaf& leaf)
    {
        const int type = leaf.type;
        switch (type) {
        case kBidiLRE:
        case kBidiLRO:
            Enter(m_level + 2 - m_level % 2, type == kBidiLRO ? int(kBidiL) : kNone);
            break;
        case kBidiRLE:
        case kBidiRLO:
            Enter(m_level + 1 + m_level % 2, type == kBidiRLO ? int(kBidiR) : kNone);
            break;
        case kBidiPDF:
            Leave();
            break;
        default:
            leaf.type = uint8_t(m_override != kNone && type != kBidiBN ? m_override : type);
            leaf.level = uint8_t(m_level);
            return;
        }
        leaf.type = kBidiBN;
        leaf.level = uint8_t(m_level);
    }

private:
    static constexpr int kNone = -1;

    struct Frame {
        int level;
        int override;
    };

    void Enter(int level, int override)
    {
        if (level > kDeepestLevel || m_overflow > 0) {
            m_overflow++;
            return;
        }
        m_stack[m_depth++] = { m_level, m_override };
        m_level = level;
        m_override = override;
    }
    void Leave()
    {
        if (m_overflow > 0) {
            m_overflow--;
        } else if (m_depth > 0) {
            m_level = m_stack[--m_depth].level;
            m_override = m_stack[m_depth].override;
        }
    }

    Frame m_stack[kDeepestLevel + 2];
    int m_depth = 0;
    int m_level;
    int m_override = kNone;
    int m_overflow = 0;
};

int DirectionOf(int level)
{
    return level % 2 ? kBidiR : kBidiL;
}

// The rules for one run of a level.
class RunRules {
public:
    RunRules(Leaf* leaves, int start, int end, int before, int behind)
        : m_leaves(leaves)
        , m_start(start)
        , m_end(end)
        , m_before(before)
        , m_behind(behind)
    {
    }

    void Resolve()
    {
        uint32_t types = 0;
        bool hasBrackets = false;
        for (int i = m_start; i < m_end; i++) {
            types |= 1u << Type(i);
            hasBrackets |= m_leaves[i].bracket != 0;
        }
        const auto has = [types](std::initializer_list<int> wanted) {
            return std::ranges::any_of(wanted, [types](int type) { return types >> type & 1; });
        };
        if (has({ kBidiNSM, kBidiAL, kBidiEN }))
            ResolveWeak();
        if (has({ kBidiES, kBidiCS }))
            ResolveSeparators();
        if (has({ kBidiET, kBidiES, kBidiCS }))
            ResolveTerminators();
        if (has({ kBidiEN }))
            ResolveNumbers();
        if (hasBrackets)
            ResolveBrackets();
        if (has({ kBidiB, kBidiS, kBidiWS, kBidiON, kBidiBN, kBidiET, kBidiES, kBidiCS, kBidiNSM }))
            ResolveNeutrals();
    }

private:
    uint8_t& Type(int i) { return m_leaves[i].type; }
    int NextVisible(int i)
    {
        do {
            i++;
        } while (i < m_end && Type(i) == kBidiBN);
        return i;
    }

    void ResolveWeak() // W1 to W3
    {
        int previous = m_before;
        int strong = m_before;
        for (int i = m_start; i < m_end; i++) {
            uint8_t& type = Type(i);
            if (type == kBidiBN)
                continue;
            if (type == kBidiNSM)
                type = uint8_t(previous == kBidiS ? kBidiON : previous); // it parts nothing itself
            previous = type;
            if (type == kBidiL || type == kBidiR || type == kBidiAL)
                strong = type;
            else if (type == kBidiEN && strong == kBidiAL)
                type = kBidiAN;
        }
        for (int i = m_start; i < m_end; i++) {
            if (Type(i) == kBidiAL)
                Type(i) = kBidiR;
        }
    }
    void ResolveSeparators() // W4
    {
        int previous = -1;
        for (int i = m_start; i < m_end; i++) {
            uint8_t& type = Type(i);
            if (type == kBidiBN)
                continue;
            if ((type == kBidiES || type == kBidiCS) && previous >= 0) {
                const int next = NextVisible(i);
                const int around = next < m_end && Type(next) == previous ? previous : -1;
                if (around == kBidiEN || (around == kBidiAN && type == kBidiCS))
                    type = uint8_t(around);
            }
            previous = type;
        }
    }
    void ResolveTerminators() // W5 and W6
    {
        for (int i = m_start; i < m_end; i++) {
            if (Type(i) != kBidiET)
                continue;
            int end = i;
            while (end < m_end && (Type(end) == kBidiET || Type(end) == kBidiBN))
                end++;
            int before = i - 1;
            while (before >= m_start && Type(before) == kBidiBN)
                before--;
            const bool byNumber
                = (before >= m_start && Type(before) == kBidiEN) || (end < m_end && Type(end) == kBidiEN);
            std::for_each(m_leaves + i, m_leaves + end, [=](Leaf& leaf) { leaf.type = byNumber ? kBidiEN : kBidiON; });
            i = end - 1;
        }
        for (int i = m_start; i < m_end; i++) {
            if (Type(i) != kBidiES && Type(i) != kBidiCS)
                continue;
            Type(i) = kBidiON;
            for (int k = i - 1; k >= m_start && Type(k) == kBidiBN; k--)
                Type(k) = kBidiON;
            for (int k = i + 1; k < m_end && Type(k) == kBidiBN; k++)
                Type(k) = kBidiON;
        }
    }
    void ResolveNumbers() // W7
    {
        int strong = m_before;
        for (int i = m_start; i < m_end; i++) {
            if (Type(i) == kBidiL || Type(i) == kBidiR)
                strong = Type(i);
            else if (Type(i) == kBidiEN && strong == kBidiL)
                Type(i) = kBidiL;
        }
    }
    void ResolveBrackets() // N0
    {
        constexpr int kMostOpen = 63;
        int open[kMostOpen];
        int count = 0;
        for (int i = m_start; i < m_end; i++) {
            const int bracket = Type(i) == kBidiON ? m_leaves[i].bracket : 0;
            if (bracket > 0) {
                if (count == kMostOpen)
                    return;
                open[count++] = i;
                continue;
            }
            for (int k = count; bracket < 0 && k-- > 0;) {
                if (m_leaves[open[k]].bracket == -bracket) {
                    m_leaves[open[k]].closing = i;
                    count = k;
                    break;
                }
            }
        }
        int before = m_before;
        for (int i = m_start; i < m_end; i++) {
            if (m_leaves[i].closing)
                ResolvePair(i, m_leaves[i].closing, before);
            if (const int side = SideOf(Type(i)); side >= 0)
                before = side;
        }
    }
    // Both go with the text around, when some of it is inside, else with what stands before.
    void ResolvePair(int opening, int closing, int before)
    {
        const int around = DirectionOf(m_leaves[opening].level);
        bool hasOther = false;
        for (int i = opening + 1; i < closing; i++) {
            const int side = SideOf(Type(i));
            if (side == around) {
                Type(opening) = Type(closing) = uint8_t(around);
                return;
            }
            hasOther |= side >= 0;
        }
        if (hasOther)
            Type(opening) = Type(closing) = uint8_t(before);
    }
    static int SideOf(int type) // -1: none
    {
        return type == kBidiL ? int(kBidiL) : type == kBidiR || type == kBidiEN || type == kBidiAN ? int(kBidiR) : -1;
    }
    void ResolveNeutrals() // N1 and N2
    {
        const auto isNeutral = [this](int i) {
            const int type = Type(i);
            return type == kBidiB || type == kBidiS || type == kBidiWS || type == kBidiON || type == kBidiBN;
        };
        const auto sideOf = [](int type) { return type == kBidiL ? kBidiL : kBidiR; };
        for (int i = m_start; i < m_end; i++) {
            if (!isNeutral(i))
                continue;
            int end = i;
            bool hasSeen = false; // others than BN, which take the level before them
            for (; end < m_end && isNeutral(end); end++)
                hasSeen |= Type(end) != kBidiBN;
            const int before = i > m_start ? sideOf(Type(i - 1)) : m_before;
            const int behind = end < m_end ? sideOf(Type(end)) : m_behind;
            for (int k = i; k < end && hasSeen; k++) {
                if (Type(k) != kBidiBN && Type(k) != kBidiS)
                    Type(k) = uint8_t(before == behind ? before : DirectionOf(m_leaves[k].level));
            }
            i = end - 1;
        }
    }

    Leaf* m_leaves;
    int m_start;
    int m_end;
    int m_before; // directions around the run
    int m_behind;
};

// I1 and I2
int ImplicitLevel(int level, int type)
{
    if (level % 2)
        return level + (type == kBidiL || type == kBidiEN || type == kBidiAN);
    return level + (type == kBidiR ? 1 : type == kBidiAN || type == kBidiEN ? 2 : 0);
}

int8_t BracketOf(int32_t code)
{
    constexpr char kBrackets[] = "()[]{}";
    for (int i = 0; kBrackets[i]; i++) {
        if (kBrackets[i] == code)
            return int8_t(i % 2 ? -(i / 2 + 1) : i / 2 + 1);
    }
    return 0;
}

void ResolveLevels(Leaf* leaves, int count, int paragraph)
{
    Leaf* const end = leaves + count;
    Embeddings embeddings(paragraph);
    for (Leaf* leaf = leaves; leaf < end; leaf++)
        embeddings.Visit(*leaf);

    // X10: what isn't seen parts no runs.
    const Leaf* const seen = std::find_if(leaves, end, [](const Leaf& leaf) { return leaf.type != kBidiBN; });
    int levelBefore = seen != end ? seen->level : paragraph;
    for (Leaf* leaf = leaves; leaf < end; leaf++) {
        if (leaf->type == kBidiBN)
            leaf->level = uint8_t(levelBefore);
        levelBefore = leaf->level;
    }
    levelBefore = paragraph;
    for (int i = 0; i < count;) {
        const int level = leaves[i].level;
        int runEnd = i;
        while (runEnd < count && leaves[runEnd].level == level)
            runEnd++;
        const int levelBehind = runEnd < count ? leaves[runEnd].level : paragraph;
        RunRules(
            leaves, i, runEnd, DirectionOf(std::max(level, levelBefore)), DirectionOf(std::max(level, levelBehind)))
            .Resolve();
        levelBefore = level;
        i = runEnd;
    }
    int previous = paragraph;
    for (Leaf* leaf = leaves; leaf < end; leaf++) {
        const int level = leaf->type == kBidiS ? paragraph
            : leaf->type == kBidiBN            ? previous
                                               : ImplicitLevel(leaf->level, leaf->type);
        leaf->level = uint8_t(level);
        previous = level;
    }
}

} // namespace

void tle_resolve_bidi(tle_buffer* buffer, int start, int end)
{
    const int paragraph = buffer->paragraphLevel;
    if (SetPlainLevel(*buffer, start, end))
        return;
    tle_status failure = 0;
    tle_array<Leaf> leaves(buffer->allocator, &failure);
    CollectLeaves(*buffer, start, end, leaves);
    if (failure) {
        tle_fail(&buffer->status, kTleNoMemory, kAreaAnalysis, 580);
        return;
    }
    ResolveLevels(leaves.Data(), leaves.Count(), paragraph);
    TakeLevels(*buffer, start, end, leaves.Data());
}

bool tle_may_turn(char16_t unit)
{
    return IsRelevant(unit) || (unit & 0xf800) == 0xd800; // half of a character that may
}

bool tle_find_levels(tle_allocator* allocator, const char16_t* text, int count, uint8_t* levels)
{
    if (std::none_of(text, text + count, tle_may_turn))
        return false;
    tle_status failure = 0;
    tle_array<Leaf> leaves(allocator, &failure);
    bool isRelevant = false;
    for (int i = 0; i < count && !failure;) {
        const int32_t code = tle_utf16_next(text, i, count);
        isRelevant |= IsRelevant(code);
        leaves.Push({ uint8_t(tle_bidi_class(code)), 0, BracketOf(code) });
        while (leaves.Count() < i && !failure) // the other half goes with the first
            leaves.Push({ kBidiBN });
    }
    if (!isRelevant || failure)
        return false;
    ResolveLevels(leaves.Data(), count, 0);

    // L1: separators, and the spaces before them and at the end, lie on the paragraph's level.
    bool isEmpty = true;
    for (int i = count; i-- > 0;) {
        const int type = tle_bidi_class(text[i]);
        isEmpty = type == kBidiS || type == kBidiB || (isEmpty && (type == kBidiWS || type == kBidiBN));
        levels[i] = isEmpty ? 0 : leaves[i].level;
    }
    return true;
}
