#pragma once

#include <cstdint>

// Text in the code page that a script names, with zeros allowed inside. Pages 1200 and
// 1201 are UTF-16. When a page is not known the system's own is used.
//
// The results come from FixedAlloc and belong to the caller; null when nothing works.

char* WideToCodePage(const char16_t* units, uint32_t count, int codePage, uint32_t& size);
char16_t* CodePageToWide(const char* bytes, uint32_t size, int codePage, uint32_t& count);
