#pragma once

// The character classes of XML 1.0 names, for single UTF-16 units.
namespace XmlChars {

bool isLetter(char16_t unit); // ideographs included
bool isDigit(char16_t unit);
bool isCombiningChar(char16_t unit);
bool isExtender(char16_t unit);

} // namespace XmlChars
