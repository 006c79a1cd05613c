#include "platform/desktop/LayoutKeys.h"

#include "platform/desktop/Keys.h"
#include "winuser.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

constexpr size_t kPunctuation = 15;

// From left to right, row by row. The last two are Japanese and Brazilian keyboards' alone.
constexpr BYTE kPlaces[kPunctuation]
    = { 0x29, 0x0C, 0x0D, 0x1A, 0x1B, 0x27, 0x28, 0x2B, 0x56, 0x32, 0x33, 0x34, 0x35, 0x59, 0x7C };

struct KnownLayout {
    char16_t characters[kPunctuation + 1]; // a space: no such key
    BYTE names[kPunctuation];
};

// The user's is known by what most of its keys type.
constexpr KnownLayout kLayouts[] = {
    { u"`-=[];'\\<m,./  ", // American
        { 0xC0, 0xBD, 0xBB, 0xDB, 0xDD, 0xBA, 0xDE, 0xDC, 0xE2, 'M', 0xBC, 0xBE, 0xBF } },
    { u"`-=[];'#\\m,./  ", // British
        { 0xDF, 0xBD, 0xBB, 0xDB, 0xDD, 0xBA, 0xC0, 0xDE, 0xDC, 'M', 0xBC, 0xBE, 0xBF } },
    { u"^\u00df\u00b4\u00fc+\u00f6\u00e4#<m,.-  ", // German
        { 0xDC, 0xDB, 0xDD, 0xBA, 0xBB, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"\u00a7'^\u00fc\u00a8\u00f6\u00e4$<m,.-  ", // Swiss
        { 0xBF, 0xDB, 0xDD, 0xBA, 0xC0, 0xDE, 0xDC, 0xDF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"\u00b2)=^$m\u00f9*<,;:!  ", // French
        { 0xDE, 0xDB, 0xBB, 0xDD, 0xBA, 'M', 0xC0, 0xDC, 0xE2, 0xBC, 0xBE, 0xBF, 0xDF } },
    { u"\u00b2)-^$m\u00f9\u00b5<,;:=  ", // Belgian
        { 0xDE, 0xDB, 0xBD, 0xDD, 0xBA, 'M', 0xC0, 0xDC, 0xE2, 0xBC, 0xBE, 0xBF, 0xBB } },
    { u"\u00ba'\u00a1`+\u00f1\u00b4\u00e7<m,.-  ", // Spanish
        { 0xDC, 0xDB, 0xDD, 0xBA, 0xBB, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"\\'\u00ec\u00e8+\u00f2\u00e0\u00f9<m,.-  ", // Italian
        { 0xDC, 0xDB, 0xDD, 0xBA, 0xBB, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"\\'\u00ab+\u00b4\u00e7\u00ba~<m,.-  ", // Portuguese
        { 0xDC, 0xDB, 0xDD, 0xBB, 0xBA, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"'-=\u00b4[\u00e7~]\\m,.;/ ", // Brazilian
        { 0xC0, 0xBD, 0xBB, 0xDB, 0xDD, 0xBA, 0xDE, 0xDC, 0xE2, 'M', 0xBC, 0xBE, 0xBF, 0xC1 } },
    { u"\u00a7+\u00b4\u00e5\u00a8\u00f6\u00e4'<m,.-  ", // Swedish and Finnish
        { 0xDC, 0xBB, 0xDB, 0xDD, 0xBA, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"\u00bd+\u00b4\u00e5\u00a8\u00e6\u00f8'<m,.-  ", // Danish
        { 0xDC, 0xBB, 0xDB, 0xDD, 0xBA, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"|+\\\u00e5\u00a8\u00f8\u00e6'<m,.-  ", // Norwegian
        { 0xDC, 0xBB, 0xDB, 0xDD, 0xBA, 0xC0, 0xDE, 0xBF, 0xE2, 'M', 0xBC, 0xBE, 0xBD } },
    { u"\"*-\u011f\u00fc\u015fi,<m\u00f6\u00e7.  ", // Turkish
        { 0xC0, 0xDF, 0xBD, 0xDB, 0xDD, 0xBA, 0xDE, 0xBC, 0xE2, 'M', 0xBF, 0xDC, 0xBE } },
    { u" -^@[;:] m,./\\\\", // Japanese
        { 0, 0xBD, 0xDE, 0xC0, 0xDB, 0xBB, 0xBA, 0xDD, 0, 'M', 0xBC, 0xBE, 0xBF, 0xE2, 0xDC } },
};

using Keys = std::array<PlainKey, kTypingPlaces>;

const KnownLayout* FindLayout(const Keys& keys)
{
    constexpr int kSame = 8; // of those keys, at least
    const KnownLayout* found = nullptr;
    int most = kSame - 1;
    for (const KnownLayout& each : kLayouts) {
        int same = 0;
        for (size_t i = 0; i < kPunctuation; i++)
            same += keys[kPlaces[i]].character == each.characters[i];
        if (same > most) {
            most = same;
            found = &each;
        }
    }
    return found;
}

BYTE NameAmong(const KnownLayout& layout, size_t place)
{
    const auto found = std::ranges::find(kPlaces, place);
    return found == std::end(kPlaces) ? BYTE(0) : layout.names[found - std::begin(kPlaces)];
}

// Not the number pad's.
BYTE NameOf(const UsKey* key)
{
    return key && key->plain && !(key->key >= VK_NUMPAD0 && key->key <= VK_DIVIDE) ? key->key : BYTE(0);
}

BYTE NameByPlace(size_t place)
{
    return NameOf(FindUsKeyByPlace(BYTE(place)));
}

bool IsDigit(BYTE name)
{
    return name >= '0' && name <= '9';
}

} // namespace

BYTE NameByCharacter(char32_t character)
{
    bool isShifted;
    const UsKey* const key = FindUsKeyFor(character < 0x80 ? WCHAR(character) : WCHAR(0), isShifted);
    return isShifted ? BYTE(0) : NameOf(key);
}

std::array<BYTE, kTypingPlaces> NameKeys(const Keys& keys)
{
    const KnownLayout* const layout = FindLayout(keys);
    const bool isLatin = std::ranges::any_of(keys, [](const PlainKey& key) { return key.character == U'a'; });
    std::array<BYTE, kTypingPlaces> names {};
    bool isTaken[256] = {};
    // The surest names first: then no other key gets them.
    const auto name = [&](auto nameOf) {
        for (size_t place = 0; place < kTypingPlaces; place++) {
            const bool isThere = keys[place].character && (NameByPlace(place) || std::ranges::count(kPlaces, place));
            const BYTE found = isThere && !names[place] ? BYTE(nameOf(place)) : BYTE(0);
            if (found && !std::exchange(isTaken[found], true))
                names[place] = found;
        }
    };
    name([&](size_t place) { return layout ? NameAmong(*layout, place) : BYTE(0); });
    name([&](size_t place) { return IsDigit(NameByPlace(place)) ? NameByPlace(place) : BYTE(0); });
    name([&](size_t place) { return keys[place].letter; });
    name([&](size_t place) { return isLatin ? NameByCharacter(keys[place].character) : BYTE(0); });
    name(NameByPlace);
    name([&](size_t) {
        static constexpr BYTE kFree[]
            = { 0xBA, 0xBB, 0xBC, 0xBD, 0xBE, 0xBF, 0xC0, 0xDB, 0xDC, 0xDD, 0xDE, 0xDF, 0xE2 };
        const auto free = std::ranges::find_if(kFree, [&](BYTE each) { return !isTaken[each]; });
        return free == std::end(kFree) ? BYTE(0) : *free;
    });
    return names;
}
