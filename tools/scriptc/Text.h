#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace scriptc {

// Appends a UTF-16 unit or a character as UTF-8. A low surrogate behind a high one
// becomes one character with it; a lone surrogate is three bytes.
void AppendCodePoint(std::string& text, uint32_t codePoint);

// Decodes the character at `pos` and moves behind it; broken bytes count as one each.
uint32_t DecodeUtf8(std::string_view text, size_t& pos);

// Text in quotes, with what can't be printed escaped.
std::string Quote(std::string_view text);

// A number as scripts print it.
std::string FormatNumber(double value);

} // namespace scriptc
