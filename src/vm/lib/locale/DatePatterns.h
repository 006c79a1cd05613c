#pragma once

#include <string>

// Scripts write patterns with the letters of Unicode, the system's calls take pictures with
// letters of their own. Quoted text stays in both.

bool IsDatePattern(std::u16string_view pattern); // no letter without a meaning
// Shortens runs that are too long, and closes an open quotation.
std::u16string NormalizeDatePattern(std::u16string_view pattern, int& status);
std::u16string PatternOfPicture(std::u16string_view picture);

// One piece of a pattern, for one of the two calls. What the system can't write is missing.
struct DatePicture {
    std::u16string picture;
    bool isDate = false;
};
// Takes the next piece away from the pattern.
DatePicture NextPicture(std::u16string_view& pattern, int& status);
