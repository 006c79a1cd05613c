#pragma once

#include <string>
#include <string_view>
#include <vector>

// The rules by which a command line is split into arguments: blanks separate,
// double quotes hold together, and backslashes matter only before a quote.
std::vector<std::u16string> SplitCommandLine(std::u16string_view line);

// The argument between quotes, so that splitting gives it back exactly.
std::u16string QuoteArgument(std::u16string_view argument);
