#include "scriptapi/text/StaticText.h"

#include "display/SObject.h"
#include "vm/String.h"

#include <climits>
#include <string>

String* StaticTextObject::get_text()
{
    constexpr int kSeparatesLines = 10;
    char16_t* units = nullptr;
    bool newLineSeen = false;
    const char16_t* const separator = node() && node()->GetSwfVersion() >= kSeparatesLines ? u"\n" : nullptr;
    if (!node() || !node()->GetStaticTextChars(0, INT_MAX, separator, units, newLineSeen))
        return nullptr;
    String* const text = String::createUTF16(core(), units, int(std::char_traits<char16_t>::length(units)));
    FixedFree(units);
    return text;
}
