#include "platform/desktop/VisualText.h"

#include <algorithm>
#include <string>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/ushape.h>

bool IsSeenAsWritten(std::u16string_view text)
{
    return std::ranges::none_of(
        text, [](char16_t unit) { return (unit >= 0x590 && unit < 0x900) || (unit >= 0xfb1d && unit < 0xfeff); });
}

std::vector<SeenCharacter> ArrangeText(std::u16string_view text)
{
    const int length = int(text.size());
    UErrorCode error = U_ZERO_ERROR;
    std::u16string joined(text);
    u_shapeArabic(text.data(), length, joined.data(), length,
        U_SHAPE_LETTERS_SHAPE | U_SHAPE_TEXT_DIRECTION_LOGICAL | U_SHAPE_LENGTH_FIXED_SPACES_NEAR, &error);
    std::vector<int32_t> order(text.size());
    UBiDi* const bidi = ubidi_open();
    ubidi_setPara(bidi, text.data(), length, 0, nullptr, &error);
    ubidi_getVisualMap(bidi, order.data(), &error);

    std::vector<SeenCharacter> seen;
    for (const int32_t index : order) {
        const size_t at = size_t(index);
        const bool isLead = U16_IS_LEAD(text[at]) && at + 1 < text.size() && U16_IS_TRAIL(text[at + 1]);
        const bool isRest = U16_IS_TRAIL(text[at]) && at > 0 && U16_IS_LEAD(text[at - 1]);
        if (isRest || (joined[at] == u' ' && text[at] != u' '))
            continue;
        const char32_t character = isLead   ? char32_t(U16_GET_SUPPLEMENTARY(text[at], text[at + 1]))
            : u_getCombiningClass(text[at]) ? text[at] // not the form that stands alone
                                            : joined[at];
        seen.push_back(
            { ubidi_getLevelAt(bidi, index) % 2 ? char32_t(u_charMirror(UChar32(character))) : character, at });
    }
    ubidi_close(bidi);
    return seen;
}
