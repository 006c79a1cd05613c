#include "textengine/layout/EastAsian.h"

#include "textengine/unicode/Characters.h"

#include <algorithm>
#include <iterator>
#include <string_view>

// ---- Classes

namespace {

struct Signs {
    uint8_t number;
    bool onlyHorizontal;
    const char16_t* characters;
};

constexpr Signs kSigns[] = {
    { 5, false, u"\u300c\u300e\ufe41\ufe43" }, // opening corners
    { 6, false, u"\uff08\uff5f\ufe35" },       // opening parentheses
    { 7, false,
        u"\u2018\u201c\u3008\u300a\u3010\u3014\u3016\u3018\u301a\u301d\uff3b\uff5b\ufe17\ufe37\ufe39\ufe3b\ufe3d"
        u"\ufe3f\ufe47" },
    { 8, false, u"\u300d\u300f\ufe42\ufe44" }, // closing corners
    { 9, false, u"\uff09\uff60\ufe36" },
    { 10, false,
        u"\u2019\u201d\u3009\u300b\u3011\u3015\u3017\u3019\u301b\u301e\u301f\uff3d\uff5d\ufe18\ufe38\ufe3a\ufe3c"
        u"\ufe3e\ufe40\ufe48" },
    { 11, false, u"\u3001" }, // comma
    { 12, false, u"\uff0c" },
    { 13, false, u"\u3002" }, // full stop
    { 14, false, u"\uff0e" },
    { 15, false, u"\u2010" }, // hyphen
    { 16, false, u"\u30a0" },
    { 17, false, u"\u301c" }, // wave dash
    { 18, true, u"\uff1a\uff1b" },
    { 19, false, u"\u30fb" }, // middle dot
    { 20, false, u"\uff01\uff1f" },
    { 21, false, u"\u2014\u2015\u2025\u2026\u22ef" },                   // dashes and leaders
    { 22, false, u"\u00a3\uff04\uffe1\uffe5" },                         // before numbers
    { 23, false, u"\u00a2\u00b0\u2030\u2032\u2033\u2103\uff05\uffe0" }, // behind numbers
    { kIdeographicSpace, false, u"\u3000" },
    { 25, false, u"\u3005\u303b\u309d\u309e\u30fd\u30fe" }, // the character again
    { 26, false, u"\u30fc" },                               // the vowel longer
    { 27, false,                                            // small kana
        u"\u3041\u3043\u3045\u3047\u3049\u3063\u3083\u3085\u3087\u308e\u3095\u3096\u30a1\u30a3\u30a5\u30a7\u30a9"
        u"\u30c3\u30e3\u30e5\u30e7\u30ee\u30f5\u30f6" },
};

struct Range {
    int32_t first;
    int32_t last;
    uint8_t number;
    bool onlyHorizontal;
};

constexpr Range kRanges[] = {
    { '0', '9', 36, true },
    { 0x0021, 0x10ff, kWestern, true },
    { 0x1e00, 0x1fff, kWestern, true },
    { 0x2012, 0x2013, kWestern, true },
    { 0x2c60, 0x2c7f, kWestern, true },
    { 0x3042, 0x3094, 28, false }, // hiragana
    { 0x30a2, 0x30fa, 29, false }, // katakana
    { 0x31f0, 0x31ff, 27, false },
    { 0xa720, 0xa7ff, kWestern, true },
    { 0xff10, 0xff19, 31, false },
};

struct BracketKind {
    char16_t character;
    uint8_t horizontal;
    uint8_t vertical;
};

// clang-format off
constexpr BracketKind kBrackets[] = {
    { 0x2010, 1, 1 }, { 0x2018, 0, 0 }, { 0x2019, 2, 2 }, { 0x201c, 0, 0 }, { 0x201d, 2, 2 }, { 0x3001, 2, 2 },
    { 0x3002, 2, 2 }, { 0x3008, 0, 0 }, { 0x3009, 2, 2 }, { 0x300a, 0, 0 }, { 0x300b, 2, 2 }, { 0x300c, 0, 0 },
    { 0x300d, 2, 2 }, { 0x300e, 0, 0 }, { 0x300f, 2, 2 }, { 0x3010, 0, 0 }, { 0x3011, 2, 2 }, { 0x3014, 0, 0 },
    { 0x3015, 2, 2 }, { 0x3016, 0, 0 }, { 0x3017, 2, 2 }, { 0x3018, 0, 0 }, { 0x3019, 2, 2 }, { 0x301a, 0, 0 },
    { 0x301b, 2, 2 }, { 0x301d, 0, 0 }, { 0x301e, 2, 2 }, { 0x301f, 2, 2 }, { 0x30fb, 1, 1 }, { 0xfe17, 3, 0 },
    { 0xfe18, 3, 2 }, { 0xfe35, 3, 0 }, { 0xfe36, 3, 2 }, { 0xfe37, 3, 0 }, { 0xfe38, 3, 2 }, { 0xfe39, 3, 0 },
    { 0xfe3a, 3, 2 }, { 0xfe3b, 3, 0 }, { 0xfe3c, 3, 2 }, { 0xfe3d, 3, 0 }, { 0xfe3e, 3, 2 }, { 0xfe3f, 3, 0 },
    { 0xfe40, 3, 2 }, { 0xfe41, 3, 0 }, { 0xfe42, 3, 2 }, { 0xfe43, 3, 0 }, { 0xfe44, 3, 2 }, { 0xfe47, 3, 0 },
    { 0xfe48, 3, 2 }, { 0xff08, 0, 0 }, { 0xff09, 2, 2 }, { 0xff0c, 2, 2 }, { 0xff0e, 2, 2 }, { 0xff1a, 1, 3 },
    { 0xff1b, 1, 3 }, { 0xff3b, 0, 0 }, { 0xff3d, 2, 2 }, { 0xff5b, 0, 0 }, { 0xff5d, 2, 2 }, { 0xff5f, 0, 0 },
    { 0xff60, 2, 2 },
};

// By class: the row and column of a pair
constexpr uint8_t kColumns[] = {
    0, 0, 0, 0, 2, 3, 3, 3, 4, 4, 4, 5, 5, 6, 6, 7, 12, 13, 8, 7, 9, 10, 11, 12, 13, 14, 14, 14, 2, 2, 2, 15, 0, 0, 0, 0, 1, 1, 16, 0,
};

// The high half says what stands behind the row's class, the low half what stands before
// the column's; 0 is nothing.
constexpr uint8_t kPairs[17][17] = {
    { 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00 },
    { 0x00, 0x00, 0x03, 0x07, 0x00, 0x00, 0x00, 0x04, 0x04, 0x30, 0x00, 0x30, 0x10, 0x00, 0x03, 0x03, 0x00 },
    { 0x00, 0x30, 0x10, 0x07, 0x10, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x10, 0x10, 0x00 },
    { 0x00, 0x00, 0x10, 0x00, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x00, 0x10, 0x00 },
    { 0x00, 0x70, 0x70, 0x70, 0x00, 0x00, 0x00, 0x04, 0x04, 0x70, 0x70, 0x70, 0x70, 0x00, 0x70, 0x70, 0x00 },
    { 0x00, 0x60, 0x60, 0x06, 0x00, 0x00, 0x00, 0x00, 0x00, 0x60, 0x60, 0x60, 0x60, 0x00, 0x60, 0x60, 0x00 },
    { 0x00, 0x50, 0x50, 0x05, 0x00, 0x00, 0x00, 0x00, 0x00, 0x50, 0x50, 0x50, 0x50, 0x50, 0x50, 0x50, 0x00 },
    { 0x00, 0x40, 0x40, 0x40, 0x40, 0x40, 0x40, 0x04, 0x04, 0x40, 0x40, 0x40, 0x40, 0x40, 0x40, 0x40, 0x00 },
    { 0x00, 0x40, 0x40, 0x40, 0x40, 0x00, 0x00, 0x04, 0x04, 0x40, 0x40, 0x40, 0x40, 0x40, 0x40, 0x40, 0x00 },
    { 0x00, 0x30, 0x10, 0x40, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x00, 0x10, 0x00 },
    { 0x00, 0x00, 0x10, 0x07, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x00, 0x10, 0x10, 0x00, 0x10, 0x10, 0x00 },
    { 0x00, 0x00, 0x10, 0x07, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x10, 0x10, 0x00 },
    { 0x00, 0x30, 0x10, 0x07, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x10, 0x10, 0x00 },
    { 0x00, 0x00, 0x10, 0x00, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x00, 0x10, 0x00 },
    { 0x00, 0x30, 0x10, 0x07, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x10, 0x10, 0x00 },
    { 0x00, 0x20, 0x10, 0x07, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x10, 0x10, 0x10, 0x00, 0x10, 0x10, 0x00 },
    { 0x00, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x20 },
};
// clang-format on

constexpr tle_spacing kSpacings[] = {
    { 0, 0, 0, 2048, 0, 0 },
    { 0, 0, 0, 1024, 0, 0 },
    { 0, 256, 512, 1024, 0, 0 },
    { 1, 0, 512, 512, 1, 1 },
    { 0, 0, 1024, 1024, 0, 0 },
    { 2, 0, 1024, 1024, 2, 2 },
    { 3, 0, 1024, 1024, 3, 3 },
};

} // namespace

int tle_east_asian_class(int32_t character, bool isVertical, int clusterLength)
{
    if (character == '\t')
        return kTabClass;
    if (character == '\n' || character == '\r' || character == 0x85 || character == 0x2028 || character == 0x2029)
        return kLineEndClass;
    const bool isFixedSpace = character == 0xa0 || character == 0x202f;
    if (character != 0x3000 && (tle_is_white_space(character) || isFixedSpace))
        return clusterLength > 1 ? kWestern : kEastAsianSpace;
    if (character < ' ' || tle_is_default_ignorable(character))
        return kOtherClass;
    for (const Signs& signs : kSigns) {
        if (character <= 0xffff
            && std::u16string_view(signs.characters).find(char16_t(character)) != std::u16string_view::npos)
            return signs.onlyHorizontal && isVertical ? int(kIdeograph) : signs.number;
    }
    for (const Range& range : kRanges) {
        if (character >= range.first && character <= range.last)
            return range.onlyHorizontal && isVertical ? int(kIdeograph) : range.number;
    }
    return kIdeograph;
}

int tle_bracket_kind(int32_t character, bool isVertical)
{
    constexpr int kNone = 3;

    const BracketKind* const found = std::lower_bound(std::begin(kBrackets), std::end(kBrackets), character,
        [](const BracketKind& entry, int32_t wanted) { return entry.character < wanted; });
    if (found == std::end(kBrackets) || found->character != character)
        return kNone;
    return isVertical ? found->vertical : found->horizontal;
}

// ---- Pairs

const tle_spacing* tle_east_asian_spacing(int first, int second, tle_side side)
{
    const int row = kColumns[first];
    const int column = kColumns[second];
    const int number = side == kBehindFirst ? kPairs[row][column] >> 4 : kPairs[column][row] & 15;
    return number ? &kSpacings[number - 1] : nullptr;
}

bool tle_is_kinsoku_pair(int behindEarlier, int beforeLater)
{
    return (behindEarlier >= 5 && behindEarlier <= 7) || (beforeLater >= 5 && beforeLater <= 21)
        || (beforeLater >= 25 && beforeLater <= 27);
}
