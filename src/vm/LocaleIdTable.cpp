/*
 * Translates between locale names and numeric identifiers by searching one constant table, and
 * writes a double as UTF-16 text with a fixed number of decimals. Both searches go from the top
 * row down and stop at the first match, so the order of the rows decides where a name stands
 * twice. They keep no state, and the names handed out are literals that live as long as the
 * program. The number formatting doesn't use the table.
 */
#include "vm/LocaleIdTable.h"

#include "memory/CStrings.h"

#include <algorithm>
#include <cstdio>

namespace {

// A row of the table. As name points to a literal, it can be handed out without a copy, and
// callers must not free it.
struct LocaleId {
    const char* name;
    // Never 0 in a row, which leaves 0 free to mean "unknown". Other sort orders mostly add bits
    // from 16 up to the plain identifier: "de-DE" is 0x407 and "de-DE_phoneb" 0x10407.
    uint32_t lcid;
};

// The first row with a name or an identifier counts. Names with "_" are other sort orders.
// clang-format off
constexpr LocaleId kLocales[] = {
    { "af-ZA", 0x436 }, { "am-ET", 0x45e }, { "ar-AE", 0x3801 }, { "ar-BH", 0x3c01 }, { "ar-DZ", 0x1401 },
    { "ar-EG", 0xc01 }, { "ar-IQ", 0x801 }, { "ar-JO", 0x2c01 }, { "ar-KW", 0x3401 }, { "ar-LB", 0x3001 },
    { "ar-LY", 0x1001 }, { "ar-MA", 0x1801 }, { "ar-OM", 0x2001 }, { "ar-QA", 0x4001 }, { "ar-SA", 0x401 },
    { "ar-SY", 0x2801 }, { "ar-TN", 0x1c01 }, { "ar-YE", 0x2401 }, { "arn-CL", 0x47a }, { "as-IN", 0x44d },
    { "az-Cyrl-AZ", 0x82c }, { "az-Latn-AZ", 0x42c }, { "ba-RU", 0x46d }, { "be-BY", 0x423 }, { "bg-BG", 0x402 },
    { "bn-BD", 0x845 }, { "bn-IN", 0x445 }, { "bo-CN", 0x451 }, { "br-FR", 0x47e }, { "bs-Latn-BA", 0x141a },
    { "bs-Cyrl-BA", 0x201a }, { "ca-ES", 0x403 }, { "co-FR", 0x483 }, { "cs-CZ", 0x405 }, { "cy-GB", 0x452 },
    { "da-DK", 0x406 }, { "de-AT", 0xc07 }, { "de-CH", 0x807 }, { "de-DE", 0x407 }, { "de-LI", 0x1407 },
    { "de-LU", 0x1007 }, { "dsb-DE", 0x82e }, { "dv-MV", 0x465 }, { "el-GR", 0x408 }, { "en-029", 0x2409 },
    { "en-AU", 0xc09 }, { "en-BZ", 0x2809 }, { "en-CA", 0x1009 }, { "en-GB", 0x809 }, { "en-IE", 0x1809 },
    { "en-IN", 0x4009 }, { "en-JM", 0x2009 }, { "en-MY", 0x4409 }, { "en-NZ", 0x1409 }, { "en-PH", 0x3409 },
    { "en-SG", 0x4809 }, { "en-TT", 0x2c09 }, { "en-US", 0x409 }, { "en-ZA", 0x1c09 }, { "en-ZW", 0x3009 },
    { "es-AR", 0x2c0a }, { "es-BO", 0x400a }, { "es-CL", 0x340a }, { "es-CO", 0x240a }, { "es-CR", 0x140a },
    { "es-DO", 0x1c0a }, { "es-EC", 0x300a }, { "es-ES", 0xc0a }, { "es-GT", 0x100a }, { "es-HN", 0x480a },
    { "es-MX", 0x80a }, { "es-NI", 0x4c0a }, { "es-PA", 0x180a }, { "es-PE", 0x280a }, { "es-PR", 0x500a },
    { "es-PY", 0x3c0a }, { "es-SV", 0x440a }, { "es-US", 0x540a }, { "es-UY", 0x380a }, { "es-VE", 0x200a },
    { "et-EE", 0x425 }, { "eu-ES", 0x42d }, { "fa-IR", 0x429 }, { "fi-FI", 0x40b }, { "fil-PH", 0x464 },
    { "fo-FO", 0x438 }, { "fr-BE", 0x80c }, { "fr-CA", 0xc0c }, { "fr-CH", 0x100c }, { "fr-FR", 0x40c },
    { "fr-LU", 0x140c }, { "fr-MC", 0x180c }, { "fy-NL", 0x462 }, { "ga-IE", 0x83c }, { "gl-ES", 0x456 },
    { "gsw-FR", 0x484 }, { "gu-IN", 0x447 }, { "ha-NG", 0x468 }, { "he-IL", 0x40d }, { "hi-IN", 0x439 },
    { "hr-BA", 0x101a }, { "hr-HR", 0x41a }, { "hsb-DE", 0x42e }, { "hu-HU", 0x40e }, { "hy-AM", 0x42b },
    { "id-ID", 0x421 }, { "ig-NG", 0x470 }, { "ii-CN", 0x478 }, { "is-IS", 0x40f }, { "it-CH", 0x810 },
    { "it-IT", 0x410 }, { "iu-CA", 0x45d }, { "iu-CA", 0x85d }, { "ja-JP", 0x411 }, { "ka-GE", 0x437 },
    { "kk-KZ", 0x43f }, { "kl-GL", 0x46f }, { "km-KH", 0x453 }, { "kn-IN", 0x44b }, { "ko-KR", 0x412 },
    { "kok-IN", 0x457 }, { "ky-KG", 0x440 }, { "lb-LU", 0x46e }, { "lo-LA", 0x454 }, { "lt-LT", 0x427 },
    { "lv-LV", 0x426 }, { "mi-NZ", 0x481 }, { "mk-MK", 0x42f }, { "ml-IN", 0x44c }, { "mn-CN", 0x850 },
    { "mn-MN", 0x450 }, { "moh-CA", 0x47c }, { "mr-IN", 0x44e }, { "ms-BN", 0x83e }, { "ms-MY", 0x43e },
    { "mt-MT", 0x43a }, { "nb-NO", 0x414 }, { "ne-NP", 0x461 }, { "nl-BE", 0x813 }, { "nl-NL", 0x413 },
    { "nn-NO", 0x814 }, { "nso-ZA", 0x46c }, { "oc-FR", 0x482 }, { "or-IN", 0x448 }, { "pa-IN", 0x446 },
    { "pl-PL", 0x415 }, { "prs-AF", 0x48c }, { "ps-AF", 0x463 }, { "pt-BR", 0x416 }, { "pt-PT", 0x816 },
    { "qut-GT", 0x486 }, { "quz-BO", 0x46b }, { "quz-EC", 0x86b }, { "quz-PE", 0xc6b }, { "rm-CH", 0x417 },
    { "ro-RO", 0x418 }, { "ru-RU", 0x419 }, { "rw-RW", 0x487 }, { "sa-IN", 0x44f }, { "sah-RU", 0x485 },
    { "se-FI", 0xc3b }, { "se-NO", 0x43b }, { "se-SE", 0x83b }, { "si-LK", 0x45b }, { "sk-SK", 0x41b },
    { "sl-SI", 0x424 }, { "sma-NO", 0x183b }, { "sma-SE", 0x1c3b }, { "smj-NO", 0x103b }, { "smj-SE", 0x143b },
    { "smn-FI", 0x243b }, { "sms-FI", 0x203b }, { "sq-AL", 0x41c }, { "sr-Cyrl-BA", 0x1c1a }, { "sr-Cyrl-CS", 0xc1a },
    { "sr-Latn-BA", 0x181a }, { "sr-Latn-CS", 0x81a }, { "sv-FI", 0x81d }, { "sv-SE", 0x41d }, { "sw-KE", 0x441 },
    { "syr-SY", 0x45a }, { "ta-IN", 0x449 }, { "te-IN", 0x44a }, { "tg-TJ", 0x428 }, { "th-TH", 0x41e },
    { "tk-TM", 0x442 }, { "tn-ZA", 0x432 }, { "tr-TR", 0x41f }, { "tt-RU", 0x444 }, { "tzm-DZ", 0x85f },
    { "ug-CN", 0x480 }, { "uk-UA", 0x422 }, { "ur-PK", 0x420 }, { "uz-Cyrl-UZ", 0x843 }, { "uz-Latn-UZ", 0x443 },
    { "vi-VN", 0x42a }, { "wo-SN", 0x488 }, { "xh-ZA", 0x434 }, { "yo-NG", 0x46a }, { "zh-CN", 0x804 },
    { "zh-HK", 0xc04 }, { "zh-MO", 0x1404 }, { "zh-SG", 0x1004 }, { "zh-TW", 0x404 }, { "zu-ZA", 0x435 },
    { "de-DE_phoneb", 0x10407 }, { "es-ES_tradnl", 0x40a }, { "hu-HU_technl", 0x1040e }, { "ja-JP_radstr", 0x40411 },
    { "ka-GE_modern", 0x10437 }, { "zh-CN_stroke", 0x20804 }, { "zh-MO_stroke", 0x21404 },
    { "zh-SG_stroke", 0x21004 }, { "zh-TW_pronun", 0x30404 }, { "iv-IV", 0x1007f },
};
// clang-format on

} // namespace

// Only whole names match: "en" alone has no row and gives 0. The rows are not strictly sorted
// ("bs-Latn-BA" stands before "bs-Cyrl-BA", the sort orders at the end), so a binary search would
// not work on them.
uint32_t LocaleIdTable::lcidFromName(const char* name)
{
    // "iu-CA" stands twice, and the first row wins: the answer is 0x45d, although 0x85d also leads
    // to this name in the other direction. A new row for a name that exists must go below the one
    // that should count.
    for (const LocaleId& locale : kLocales) {
        if (CStringsEqualNoCase(locale.name, name))
            return locale.lcid;
    }
    return 0;
}

// Compares the identifier as a whole, with the bits of the sort order. 0x10407 gives
// "de-DE_phoneb", while 0x20407 has no row and gives "" rather than falling back to "de-DE".
const char* LocaleIdTable::nameFromLcid(uint32_t lcid)
{
    for (const LocaleId& locale : kLocales) {
        if (locale.lcid == lcid)
            return locale.name;
    }
    // Not null, so that callers can use the answer as a C string without a check.
    return "";
}

// Writes narrow text first, since snprintf has no form for char16_t, and then widens it character
// by character. Text that is too long is cut, not rounded: 1.96 with a capacity of 4 gives "1.9"
// and the answer 3, with a capacity of 16 "1.960000000" and 11.
int formatFixed9(char16_t* buffer, int capacity, double value)
{
    // Without room even for the 0 at the end, nothing is written, and the buffer is not touched.
    if (capacity <= 0)
        return 0;
    // Sign, 309 digits, point, nine decimals and the 0 at the end make 321, so snprintf itself
    // never has to cut.
    char text[340]; // the largest double has 309 digits before the point
    // snprintf doesn't count the 0 at the end, and capacity - 1 keeps a place for it. A capacity
    // of 1 gives the length 0 and an empty text.
    const int length = std::min(snprintf(text, sizeof(text), "%.9f", value), capacity - 1);
    std::copy_n(text, length, buffer);
    buffer[length] = 0;
    // The units really written, unlike snprintf, which answers with the length that the full text
    // would need.
    return length;
}
