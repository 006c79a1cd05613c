#pragma once

#include <cstddef>
#include <cstdint>

// A font with one glyph, a crossed box, that stands for every character.
extern const uint8_t kBuiltinFont[];
extern const size_t kBuiltinFontSize;
