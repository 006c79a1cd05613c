/*
 * Finds what the text engine needs to know of a language, and sorts characters into classes for
 * fallback fonts. Both answers come from constant tables. A locale is a pointer into the first of
 * them, so callers neither own nor free it, and equal pointers mean equal locales.
 * tle_locale_lookup turns a name into such a pointer, tle_locale_parent leads from there to less
 * specific ones, and the others read its fields and accept null.
 */
#include "textengine/layout/Locale.h"

#include "textengine/font/FontSource.h"

#include <algorithm>
#include <iterator>
#include <string_view>

// Flags are bits, so a language could carry both. Here "az" and "tr" have this one.
constexpr uint32_t kTurkic = 2; // 1: written from right to left

// An empty region stands for the language in any region. Both names end with a zero, which leaves
// room for four letters and for three. An entry with a region must come behind that of its bare
// language, because the lookup runs from the end and takes the first match.
struct tle_locale {
    char language[5];
    char region[4];
    uint32_t flags;
    uint32_t tag; // of the language system in fonts
};

// clang-format off
static constexpr tle_locale kLocales[] = { // the first one is the root
    { "", "", 0, tle_tag("dflt") }, { "af", "", 0, tle_tag("AFK ") }, { "am", "", 0, tle_tag("AMH ") },
    { "ar", "", 1, tle_tag("ARA ") }, { "arn", "", 0, tle_tag("MAP ") }, { "as", "", 0, tle_tag("ASM ") },
    { "az", "", 2, tle_tag("AZE ") }, { "ba", "", 0, tle_tag("BSH ") }, { "be", "", 0, tle_tag("BEL ") },
    { "bg", "", 0, tle_tag("BGR ") }, { "bin", "", 0, tle_tag("EDO ") }, { "bn", "", 0, tle_tag("BEN ") },
    { "bo", "", 0, tle_tag("TIB ") }, { "br", "", 0, tle_tag("BRE ") }, { "bs", "", 0, tle_tag("BOS ") },
    { "ca", "", 0, tle_tag("CAT ") }, { "chr", "", 0, tle_tag("CHR ") }, { "co", "", 0, tle_tag("COS ") },
    { "cs", "", 0, tle_tag("CSY ") }, { "cy", "", 0, tle_tag("WEL ") }, { "da", "", 0, tle_tag("DAN ") },
    { "de", "", 0, tle_tag("DEU ") }, { "dsb", "", 0, tle_tag("SOR ") }, { "dv", "", 1, tle_tag("DHV ") },
    { "dz", "", 0, tle_tag("DZN ") }, { "el", "", 0, tle_tag("ELL ") }, { "en", "", 0, tle_tag("ENG ") },
    { "es", "", 0, tle_tag("ESP ") }, { "et", "", 0, tle_tag("ETI ") }, { "eu", "", 0, tle_tag("EUQ ") },
    { "fa", "", 0, tle_tag("FAR ") }, { "fi", "", 0, tle_tag("FIN ") }, { "fil", "", 0, tle_tag("PIL ") },
    { "fo", "", 0, tle_tag("FOS ") }, { "fr", "", 0, tle_tag("FRA ") }, { "fy", "", 0, tle_tag("FRI ") },
    { "ga", "", 0, tle_tag("GAE ") }, { "gd", "", 0, tle_tag("GAE ") }, { "gl", "", 0, tle_tag("GAL ") },
    { "gn", "", 0, tle_tag("GUA ") }, { "gu", "", 0, tle_tag("GUJ ") }, { "ha", "", 0, tle_tag("HAU ") },
    { "haw", "", 0, tle_tag("HAW ") }, { "he", "", 1, tle_tag("IWR ") }, { "hi", "", 0, tle_tag("HIN ") },
    { "hr", "", 0, tle_tag("HRV ") }, { "hsb", "", 0, tle_tag("SOR ") }, { "hu", "", 0, tle_tag("HUN ") },
    { "hy", "", 0, tle_tag("HYE ") }, { "id", "", 0, tle_tag("IND ") }, { "ig", "", 0, tle_tag("IBO ") },
    { "ii", "", 0, tle_tag("MYI ") }, { "is", "", 0, tle_tag("ISL ") }, { "it", "", 0, tle_tag("ITA ") },
    { "iu", "", 0, tle_tag("INU ") }, { "iw", "", 1, tle_tag("IWR ") }, { "ja", "", 0, tle_tag("JAN ") },
    { "ji", "", 0, tle_tag("JII ") }, { "ka", "", 0, tle_tag("KAT ") }, { "kk", "", 0, tle_tag("KAZ ") },
    { "kl", "", 0, tle_tag("GRN ") }, { "km", "", 0, tle_tag("KHM ") }, { "kn", "", 0, tle_tag("KAN ") },
    { "ko", "", 0, tle_tag("KOR ") }, { "kok", "", 0, tle_tag("KOK ") }, { "kr", "", 0, tle_tag("KNR ") },
    { "ks", "", 0, tle_tag("KSH ") }, { "ky", "", 0, tle_tag("KIR ") }, { "la", "", 0, tle_tag("LAT ") },
    { "lb", "", 0, tle_tag("LTZ ") }, { "lo", "", 0, tle_tag("LAO ") }, { "lt", "", 0, tle_tag("LTH ") },
    { "lv", "", 0, tle_tag("LVI ") }, { "mg", "", 0, tle_tag("MLG ") }, { "mi", "", 0, tle_tag("MRI ") },
    { "mk", "", 0, tle_tag("MKD ") }, { "ml", "", 0, tle_tag("MAL ") }, { "mn", "", 0, tle_tag("MNG ") },
    { "mni", "", 0, tle_tag("MNI ") }, { "mo", "", 0, tle_tag("MOL ") }, { "mr", "", 0, tle_tag("MAR ") },
    { "ms", "", 0, tle_tag("MLY ") }, { "mt", "", 0, tle_tag("MTS ") }, { "my", "", 0, tle_tag("BRM ") },
    { "ne", "", 0, tle_tag("NEP ") }, { "nl", "", 0, tle_tag("NLD ") }, { "no", "", 0, tle_tag("NOR ") },
    { "nso", "", 0, tle_tag("SOT ") }, { "oc", "", 0, tle_tag("OCI ") }, { "om", "", 0, tle_tag("ORO ") },
    { "or", "", 0, tle_tag("ORI ") }, { "pa", "", 0, tle_tag("PAN ") }, { "pap", "", 0, tle_tag("PAP ") },
    { "pl", "", 0, tle_tag("PLK ") }, { "ps", "", 0, tle_tag("PAS ") }, { "pt", "", 0, tle_tag("PTG ") },
    { "qu", "", 0, tle_tag("QUB ") }, { "rm", "", 0, tle_tag("RMS ") }, { "ro", "", 0, tle_tag("ROM ") },
    { "ru", "", 0, tle_tag("RUS ") }, { "rw", "", 0, tle_tag("KIN ") }, { "sa", "", 0, tle_tag("SAN ") },
    { "sah", "", 0, tle_tag("YAK ") }, { "sd", "", 0, tle_tag("SND ") }, { "se", "", 0, tle_tag("NSM ") },
    { "si", "", 0, tle_tag("SNH ") }, { "sk", "", 0, tle_tag("SKY ") }, { "sl", "", 0, tle_tag("SLV ") },
    { "sma", "", 0, tle_tag("SSM ") }, { "smj", "", 0, tle_tag("LSM ") }, { "smn", "", 0, tle_tag("ISM ") },
    { "sms", "", 0, tle_tag("SKS ") }, { "so", "", 0, tle_tag("SML ") }, { "sq", "", 0, tle_tag("SQI ") },
    { "sr", "", 0, tle_tag("SRB ") }, { "st", "", 0, tle_tag("SXT ") }, { "sv", "", 0, tle_tag("SVE ") },
    { "sw", "", 0, tle_tag("SWK ") }, { "syr", "", 1, tle_tag("SYR ") }, { "ta", "", 0, tle_tag("TAM ") },
    { "te", "", 0, tle_tag("TEL ") }, { "tg", "", 0, tle_tag("TAJ ") }, { "th", "", 0, tle_tag("THA ") },
    { "ti", "", 0, tle_tag("TGY ") }, { "tk", "", 0, tle_tag("TKM ") }, { "tn", "", 0, tle_tag("TNA ") },
    { "tr", "", 2, tle_tag("TRK ") }, { "ts", "", 0, tle_tag("TSG ") }, { "tt", "", 0, tle_tag("TAT ") },
    { "ug", "", 0, tle_tag("UYG ") }, { "uk", "", 0, tle_tag("UKR ") }, { "ur", "", 1, tle_tag("URD ") },
    { "uz", "", 0, tle_tag("UZB ") }, { "ve", "", 0, tle_tag("VEN ") }, { "vi", "", 0, tle_tag("VIT ") },
    { "wo", "", 0, tle_tag("WLF ") }, { "xh", "", 0, tle_tag("XHS ") }, { "yo", "", 0, tle_tag("YBA ") },
    { "zh", "", 0, tle_tag("ZHS ") }, { "zh", "CN", 0, tle_tag("ZHS ") }, { "zh", "HK", 0, tle_tag("ZHS ") },
    { "zh", "MO", 0, tle_tag("ZHS ") }, { "zh", "TW", 0, tle_tag("ZHT ") }, { "zu", "", 0, tle_tag("ZUL ") },
};

// A range reaches up to the first character of the next entry, so it has no end of its own. To
// carve a piece out of one, a second entry must return to the old class: 0x700 begins class 7 and
// 0x750 goes back to 6.
struct FallbackRange {
    int32_t first;
    uint8_t fallbackClass;
};

// Must stay sorted by first character, as it is searched by halves. The first entry begins at 0,
// and the last lies just behind the highest code point of Unicode and gives class 0 to whatever is
// above.
static constexpr FallbackRange kFallbackRanges[] = {
    { 0x0, 0 }, { 0x370, 1 }, { 0x400, 2 }, { 0x530, 3 }, { 0x590, 5 }, { 0x600, 6 }, { 0x700, 7 }, { 0x750, 6 },
    { 0x780, 8 }, { 0x7c0, 9 }, { 0x900, 10 }, { 0x980, 11 }, { 0xa00, 12 }, { 0xa80, 13 }, { 0xb00, 14 },
    { 0xb80, 15 }, { 0xc00, 16 }, { 0xc80, 17 }, { 0xd00, 18 }, { 0xd80, 19 }, { 0xe00, 20 }, { 0xe80, 21 },
    { 0xf00, 22 }, { 0x1000, 23 }, { 0x10a0, 4 }, { 0x1100, 24 }, { 0x1200, 25 }, { 0x13a0, 26 }, { 0x1400, 27 },
    { 0x1680, 28 }, { 0x16a0, 29 }, { 0x1700, 30 }, { 0x1720, 31 }, { 0x1740, 32 }, { 0x1760, 33 }, { 0x1780, 34 },
    { 0x1800, 35 }, { 0x1900, 36 }, { 0x1950, 37 }, { 0x1980, 38 }, { 0x19e0, 34 }, { 0x1a00, 39 }, { 0x1b00, 40 },
    { 0x1b80, 41 }, { 0x1c00, 42 }, { 0x1c50, 43 }, { 0x1d00, 0 }, { 0x1f00, 1 }, { 0x2000, 44 }, { 0x2070, 45 },
    { 0x20d0, 46 }, { 0x2100, 45 }, { 0x2190, 46 }, { 0x2200, 47 }, { 0x2300, 46 }, { 0x2440, 48 }, { 0x2460, 60 },
    { 0x2500, 46 }, { 0x27c0, 47 }, { 0x27f0, 46 }, { 0x2800, 49 }, { 0x2900, 46 }, { 0x2980, 47 }, { 0x2b00, 46 },
    { 0x2c00, 50 }, { 0x2c60, 0 }, { 0x2c80, 1 }, { 0x2d00, 4 }, { 0x2d30, 51 }, { 0x2d80, 25 }, { 0x2de0, 2 },
    { 0x2e00, 44 }, { 0x2e80, 52 }, { 0x2f00, 53 }, { 0x2ff0, 54 }, { 0x3000, 55 }, { 0x3040, 56 }, { 0x3100, 57 },
    { 0x3130, 24 }, { 0x3190, 58 }, { 0x31a0, 57 }, { 0x31c0, 59 }, { 0x31f0, 56 }, { 0x3200, 24 }, { 0x3220, 60 },
    { 0x3260, 24 }, { 0x3280, 60 }, { 0x3400, 61 }, { 0x4dc0, 62 }, { 0x4e00, 61 }, { 0xa000, 63 }, { 0xa500, 64 },
    { 0xa640, 2 }, { 0xa700, 65 }, { 0xa720, 0 }, { 0xa800, 66 }, { 0xa840, 67 }, { 0xa880, 68 }, { 0xa900, 69 },
    { 0xa930, 70 }, { 0xaa00, 71 }, { 0xac00, 24 }, { 0xf900, 61 }, { 0xfb00, 0 }, { 0xfb10, 3 }, { 0xfb1d, 5 },
    { 0xfb50, 6 }, { 0xfe10, 72 }, { 0xfe20, 0 }, { 0xfe30, 55 }, { 0xfe70, 6 }, { 0xff00, 55 }, { 0xffa0, 24 },
    { 0xffe0, 55 }, { 0xfff0, 73 }, { 0x10000, 74 }, { 0x10100, 75 }, { 0x10190, 45 }, { 0x101d0, 76 },
    { 0x10280, 77 }, { 0x102a0, 78 }, { 0x10300, 79 }, { 0x10330, 80 }, { 0x10380, 81 }, { 0x103a0, 82 },
    { 0x10400, 83 }, { 0x10450, 84 }, { 0x10480, 85 }, { 0x10800, 86 }, { 0x10900, 87 }, { 0x10920, 88 },
    { 0x10a00, 89 }, { 0x12000, 90 }, { 0x1d000, 91 }, { 0x1d300, 92 }, { 0x1d360, 93 }, { 0x1d400, 47 },
    { 0x1f000, 94 }, { 0x1f030, 95 }, { 0x20000, 96 }, { 0x110000, 0 },
};
// clang-format on

const tle_locale* tle_locale_lookup(const char* text, int length)
{
    constexpr size_t kScriptLength = 4;

    // A negative length counts as an empty text, which leads to the root.
    std::string_view rest(text, size_t(std::max(length, 0)));
    const auto takeTag = [&rest] {
        // The length is given because the third separator is a zero, at which a plain literal
        // would end. Without a separator the tag takes all that is left.
        const size_t end = std::min(rest.find_first_of(std::string_view("-_\0", 3)), rest.size());
        const std::string_view tag = rest.substr(0, end);
        // A zero ends the name even if length goes further: the rest is dropped, and later calls
        // answer empty tags. Behind a hyphen or underscore the next tag begins.
        const bool hasMore = end < rest.size() && rest[end] != 0;
        rest.remove_prefix(hasMore ? end + 1 : rest.size());
        return tag;
    };
    const std::string_view language = takeTag();
    std::string_view region = takeTag();
    // Four letters in second place are taken for a script and passed over, so "zh-Hant-TW" gives
    // "zh" and "TW".
    if (region.size() == kScriptLength)
        region = takeTag();
    // Anything of another length is no region. The language is still found, as if it stood alone.
    if (region.size() != 2 && region.size() != 3)
        region = {};
    // From the end, so that regions are tried before their bare language: "zh-TW" stops at its own
    // entry, while "zh-SG" passes all four regions and stops at "zh". Upper and lower case differ,
    // so "zh-tw" finds "zh" too. The root at the front isn't compared.
    for (const tle_locale* locale = std::end(kLocales) - 1; locale != kLocales; locale--) {
        if (language == locale->language && (!locale->region[0] || region == locale->region))
            return locale;
    }
    // An unknown or empty language gets the root, so the answer is never null.
    return kLocales;
}

const tle_locale* tle_locale_parent(const tle_locale* locale)
{
    // The root is known by its address, so the locale must point into the table. Null ends the
    // chain.
    if (!locale || locale == kLocales)
        return nullptr;
    // The language alone can't match an entry with a region, so a locale doesn't become its own
    // parent. From "zh" with "TW" the way leads to "zh", then to the root, then to null.
    return locale->region[0] ? tle_locale_lookup(locale->language, int(std::string_view(locale->language).size()))
                             : kLocales;
}

uint32_t tle_locale_ot_tag(const tle_locale* locale)
{
    // Null is treated like the root and gets its tag.
    return locale ? locale->tag : kLocales[0].tag;
}

bool tle_locale_is_turkic(const tle_locale* locale)
{
    return locale && locale->flags & kTurkic;
}

bool tle_locale_has_language(const tle_locale* locale, const char* language)
{
    // The region doesn't matter, but the spelling does: "he" and "iw" are entries of their own,
    // and neither answers to the other's name.
    return locale && std::string_view(locale->language) == language;
}

int tle_fallback_class(int32_t character)
{
    // Finds the first range that begins behind the character; the one before it holds the
    // character. For 0x410 that is the range from 0x530, so the answer is the class of 0x400,
    // which is 2.
    const FallbackRange* const behind = std::upper_bound(std::begin(kFallbackRanges), std::end(kFallbackRanges),
        character, [](int32_t wanted, const FallbackRange& range) { return wanted < range.first; });
    // Before the first range there are only negative numbers, and these have nothing to step back
    // to.
    return behind != kFallbackRanges ? (behind - 1)->fallbackClass : 0;
}
