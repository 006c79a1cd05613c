#include "memory/HeapText.h"

#include <cstring>

void HeapText::Set(const char16_t* text, int n)
{
    char16_t* copy = nullptr;
    if (n > 0) {
        copy = static_cast<char16_t*>(FixedNewArray(size_t(n) + 1, sizeof(char16_t)));
        memcpy(copy, text, size_t(n) * sizeof(char16_t));
        copy[n] = 0;
    }
    Clear(); // last, since the text may be a part of the old one
    units = copy;
    length = copy ? n : 0;
}

void HeapText::Assign(const HeapText& other)
{
    if (this != &other)
        Set(other.units, other.length);
}

void HeapText::Clear()
{
    FixedFree(units);
    units = nullptr;
    length = 0;
}
