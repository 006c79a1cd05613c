#include "textengine/unicode/Characters.h"

#include "SurrogatePairs.h"

#include <algorithm>

int32_t tle_mirror(int32_t code)
{
    if (tle_bidi_class(code) != kBidiON) // no letter has one
        return code;
    const MirrorPair* const end = kMirrorPairs + kMirrorPairsCount;
    const MirrorPair* const found = std::lower_bound(
        kMirrorPairs, end, code, [](const MirrorPair& pair, int32_t wanted) { return pair.code < wanted; });
    return found != end && found->code == code ? found->mirror : code;
}

// ---- Case

static int32_t MapCase(const CaseRange* ranges, int count, int32_t code)
{
    const CaseRange* const end = ranges + count;
    const CaseRange* const found = std::lower_bound(
        ranges, end, code, [](const CaseRange& range, int32_t wanted) { return range.last < wanted; });
    const bool isMapped = found != end && code >= found->first && (code - found->first) % found->step == 0;
    return isMapped ? code + found->delta : code;
}

int tle_to_upper(int32_t code, bool turkic, int32_t* out)
{
    constexpr int32_t kDottedCapital = 0x130;

    const SpecialUpper* const end = kSpecialUppers + kSpecialUppersCount;
    const SpecialUpper* const special = std::lower_bound(
        kSpecialUppers, end, code, [](const SpecialUpper& entry, int32_t wanted) { return entry.code < wanted; });
    if (special != end && special->code == code) {
        int count = 0;
        for (const uint16_t unit : special->units) {
            if (unit)
                out[count++] = unit;
        }
        return count;
    }
    out[0] = turkic && code == 'i' ? kDottedCapital : MapCase(kUpperRanges, kUpperRangesCount, code);
    return out[0] != code;
}

int tle_to_lower(int32_t code, bool turkic, int32_t* out)
{
    constexpr int32_t kDottedCapital = 0x130, kDotless = 0x131, kDotAbove = 0x307;

    if (code == kDottedCapital) {
        out[0] = 'i';
        out[1] = kDotAbove;
        return turkic ? 1 : 2;
    }
    out[0] = turkic && code == 'I' ? kDotless : MapCase(kLowerRanges, kLowerRangesCount, code);
    return out[0] != code;
}

// ---- Composition

static int32_t ComposePair(int32_t first, int32_t second)
{
    enum : int32_t {
        kL = 0x1100,
        kLEnd = 0x1113,
        kV = 0x1161,
        kVEnd = 0x1176,
        kT = 0x11a7,
        kTEnd = 0x11c3,
        kSyllable = 0xac00,
        kSyllableEnd = 0xd7a4,
        kVowels = 21,
        kTails = 28
    };

    if (first >= kL && first < kLEnd && second >= kV && second < kVEnd)
        return kSyllable + ((first - kL) * kVowels + second - kV) * kTails;
    if (first >= kSyllable && first < kSyllableEnd && (first - kSyllable) % kTails == 0 && second > kT
        && second < kTEnd)
        return first + second - kT;
    const auto less = [](const CompositionPair& a, const CompositionPair& b) {
        return a.first != b.first ? a.first < b.first : a.second < b.second;
    };
    const CompositionPair* const end = kCompositionPairs + kCompositionPairsCount;
    const CompositionPair wanted = { first, second, 0 };
    const CompositionPair* const found = std::lower_bound(kCompositionPairs, end, wanted, less);
    return found != end && !less(wanted, *found) ? found->composed : -1;
}

int32_t tle_compose(const int32_t* codes, int count)
{
    if (count < 2)
        return -1;
    int32_t composed = codes[0];
    for (int i = 1; i < count && composed >= 0; i++)
        composed = ComposePair(composed, codes[i]);
    return composed;
}

// ---- UTF-16

int32_t tle_utf16_next(const char16_t* units, int& position, int end)
{
    const auto isLow = [&](int at) { return at < end && IsSecondHalf(units[at]); };

    if (position >= end)
        return kTextEnd;
    const char16_t unit = units[position++];
    if ((unit & 0xf800) != 0xd800)
        return unit;
    if (unit < 0xdc00 && isLow(position))
        return 0x10000 + ((unit - 0xd800) << 10) + (units[position++] - 0xdc00);
    while (isLow(position))
        position++;
    return kTextMalformed;
}
