#pragma once

#include "SurrogatePairs.h"

#include <cstdint>

// What a reader takes for one character: a letter with its marks, a syllable, a flag, a family.

// Asks about the characters of a text one after the other.
class tle_cluster_rules {
public:
    bool BreaksBefore(int32_t code); // whether one begins with it
    void Reset() { *this = tle_cluster_rules(); }

private:
    static constexpr int kNothing = -1;
    enum Picture : uint8_t { kNone, kShown, kJoining }; // the next one joins it

    bool Decide(int graphemeClass, int script, bool isPicture) const;

    int m_previous = kNothing;
    int m_viramaScript = 0;
    Picture m_picture = kNone;
    bool m_isHalfFlag = false;
};

bool tle_cluster_starts_anew(int32_t code); // what stood before it no longer matters behind it
bool tle_cluster_extends(int32_t code);     // belongs to what stands before it, whatever that is

// Whether a place in UTF-16 text lies within one. unitAt tells the unit at a position.
template <class UnitAt> bool tle_is_in_cluster(int index, int count, const UnitAt& unitAt)
{
    constexpr char16_t kFirstMark = 0x300;
    constexpr int kFarthest = 1024; // units; a text may be one row of flags

    if (index <= 0 || index >= count || (unitAt(index) < kFirstMark && unitAt(index - 1) < kFirstMark))
        return false;
    const auto isPair
        = [&](int at) { return at >= 0 && at + 1 < count && IsFirstHalf(unitAt(at)) && IsSecondHalf(unitAt(at + 1)); };
    const auto codeAt
        = [&](int at) { return isPair(at) ? int32_t(JoinHalves(unitAt(at), unitAt(at + 1))) : int32_t(unitAt(at)); };
    if (isPair(index - 1))
        return true;
    const bool isNearEnough = tle_cluster_extends(codeAt(index));
    int start = index;
    do
        start -= isPair(start - 2) ? 2 : 1;
    while (start > 0 && !isNearEnough && index - start < kFarthest && !tle_cluster_starts_anew(codeAt(start)));
    tle_cluster_rules rules;
    for (int at = start; at < index; at += isPair(at) ? 2 : 1)
        rules.BreaksBefore(codeAt(at));
    return !rules.BreaksBefore(codeAt(index));
}
