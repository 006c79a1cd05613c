#include "tools/scriptc/Text.h"

#include <charconv>
#include <cmath>

namespace scriptc {

uint32_t DecodeUtf8(std::string_view text, size_t& pos)
{
    const uint8_t first = uint8_t(text[pos++]);
    const int more = first >= 0xf0 && first < 0xf8 ? 3 : first >= 0xe0 ? 2 : first >= 0xc0 ? 1 : 0;
    if (first < 0x80 || more == 0 || first >= 0xf8)
        return first < 0x80 ? first : 0xfffd;
    uint32_t codePoint = first & (0x3f >> more);
    for (int i = 0; i < more; i++) {
        if (pos + i >= text.size() || (uint8_t(text[pos + i]) & 0xc0) != 0x80)
            return 0xfffd;
        codePoint = codePoint << 6 | (uint8_t(text[pos + i]) & 0x3f);
    }
    pos += more;
    return codePoint;
}

void AppendCodePoint(std::string& text, uint32_t codePoint)
{
    const auto tail = [&](int shift) { text += char(0x80 | (codePoint >> shift & 0x3f)); };
    if (codePoint >= 0xdc00 && codePoint < 0xe000 && text.size() >= 3) {
        size_t start = text.size() - 3;
        const uint32_t high = DecodeUtf8(text, start);
        if (high >= 0xd800 && high < 0xdc00) {
            text.resize(text.size() - 3);
            codePoint = 0x10000 + ((high - 0xd800) << 10) + (codePoint - 0xdc00);
        }
    }
    if (codePoint < 0x80) {
        text += char(codePoint);
    } else if (codePoint < 0x800) {
        text += char(0xc0 | codePoint >> 6);
        tail(0);
    } else if (codePoint < 0x10000) {
        text += char(0xe0 | codePoint >> 12);
        tail(6);
        tail(0);
    } else {
        text += char(0xf0 | codePoint >> 18);
        tail(12);
        tail(6);
        tail(0);
    }
}

std::string Quote(std::string_view text)
{
    std::string quoted = "\"";
    for (char c : text) {
        switch (c) {
        case '"':
        case '\\':
            quoted += '\\';
            quoted += c;
            break;
        case '\n':
            quoted += "\\n";
            break;
        case '\r':
            quoted += "\\r";
            break;
        case '\t':
            quoted += "\\t";
            break;
        default:
            if (uint8_t(c) < 0x20 || c == 0x7f) {
                const char digits[] = "0123456789abcdef";
                quoted += { '\\', 'x', digits[uint8_t(c) >> 4], digits[c & 15] };
            } else {
                quoted += c;
            }
        }
    }
    return quoted + "\"";
}

std::string FormatNumber(double value)
{
    if (std::isnan(value))
        return "NaN";
    if (std::isinf(value))
        return value > 0 ? "Infinity" : "-Infinity";
    if (value == 0)
        return "0";
    char text[40];
    const double size = std::fabs(value);
    if (size >= 1e-6 && size < 1e21)
        return std::string(text, std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr);
    std::string number(text, std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr);
    const size_t digits = number.find('e') + 2;
    if (number[digits] == '0') // at least two digits are written
        number.erase(digits, 1);
    return number;
}

} // namespace scriptc
