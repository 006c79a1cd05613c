// The directions of a paragraph: the bidirectional algorithm of Unicode, without isolates.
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

bool HasRelevant(const tle_buffer& buffer, int start, int end)
{
    for (int i = start; i < end; i++) {
        const tle_element& element = buffer[i];
        if (element.kind == kGroup ? HasRelevant(*element.group, 0, element.group->Count())
                                   : element.IsText() && IsRelevant(element.code))
            return true;
    }
    return false;
}

struct Leaf {
    tle_element* element;
    uint8_t type;  // tle_bidi
    uint8_t level; // of the embedding, then the result
};

void CollectLeaves(tle_buffer& buffer, int start, int end, tle_array<Leaf>& leaves)
{
    for (int i = start; i < end; i++) {
        tle_element& element = buffer[i];
        if (element.kind == kGroup) {
            element.level = buffer.paragraphLevel;
            CollectLeaves(*element.group, 0, element.group->Count(), leaves);
        } else {
            leaves.Push({ &element, kBidiWS, 0 });
        }
    }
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
        const bool isText = leaf.element->IsText();
        const int type = isText ? tle_bidi_class(leaf.element->code) : int(kBidiWS);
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
        ResolveWeak();
        ResolveSeparators();
        ResolveTerminators();
        ResolveNumbers();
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

void SetLevel(tle_buffer& buffer, int start, int end, int level)
{
    for (int i = start; i < end; i++) {
        buffer[i].level = uint8_t(level);
        if (buffer[i].kind == kGroup)
            SetLevel(*buffer[i].group, 0, buffer[i].group->Count(), level);
    }
}

} // namespace

void tle_resolve_bidi(tle_buffer* buffer, int start, int end)
{
    const int paragraph = buffer->paragraphLevel;
    if (paragraph == 0 && !HasRelevant(*buffer, start, end)) {
        SetLevel(*buffer, start, end, 0);
        return;
    }
    tle_status failure = 0;
    tle_array<Leaf> leaves(buffer->allocator, &failure);
    CollectLeaves(*buffer, start, end, leaves);
    if (failure) {
        tle_fail(&buffer->status, kTleNoMemory, kAreaAnalysis, 580);
        return;
    }
    Embeddings embeddings(paragraph);
    for (Leaf& leaf : leaves)
        embeddings.Visit(leaf);

    // X10: what isn't seen parts no runs.
    const int count = leaves.Count();
    const Leaf* const seen
        = std::find_if(leaves.begin(), leaves.end(), [](const Leaf& leaf) { return leaf.type != kBidiBN; });
    int levelBefore = seen != leaves.end() ? seen->level : paragraph;
    for (Leaf& leaf : leaves) {
        if (leaf.type == kBidiBN)
            leaf.level = uint8_t(levelBefore);
        levelBefore = leaf.level;
    }
    levelBefore = paragraph;
    for (int i = 0; i < count;) {
        const int level = leaves[i].level;
        int runEnd = i;
        while (runEnd < count && leaves[runEnd].level == level)
            runEnd++;
        const int levelBehind = runEnd < count ? leaves[runEnd].level : paragraph;
        RunRules(leaves.Data(), i, runEnd, DirectionOf(std::max(level, levelBefore)),
            DirectionOf(std::max(level, levelBehind)))
            .Resolve();
        levelBefore = level;
        i = runEnd;
    }
    int previous = paragraph;
    for (Leaf& leaf : leaves) {
        const int level = leaf.type == kBidiS ? paragraph
            : leaf.type == kBidiBN            ? previous
                                              : ImplicitLevel(leaf.level, leaf.type);
        leaf.element->level = uint8_t(level);
        previous = level;
    }
}
