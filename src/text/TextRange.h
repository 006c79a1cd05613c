#pragma once

#include <algorithm>

// Characters of a field's text. A selection goes from where it began to the caret, so its end may come first.
struct TextRange {
    int start = 0, end = 0;

    int First() const { return std::min(start, end); }
    int Last() const { return std::max(start, end); }
    bool IsEmpty() const { return start == end; }
};
