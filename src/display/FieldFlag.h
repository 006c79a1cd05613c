#pragma once

#include <cstdint>

// What a text field is like: bits of EditTextHooks::GetFlags(). The low 16 are those of its definition in a movie.
namespace FieldFlag {
enum Bit : uint32_t {
    kHasFont = 0x1,
    kHasMaxLength = 0x2,
    kHasTextColor = 0x4,
    kReadOnly = 0x8,
    kPassword = 0x10,
    kMultiline = 0x20,
    kWordWrap = 0x40,
    kHasText = 0x80,
    kUseOutlines = 0x100, // embedded fonts
    kHtml = 0x200,
    kWasStatic = 0x400, // in the tool that made the movie
    kBorder = 0x800,
    kNoSelect = 0x1000,
    kHasLayout = 0x2000,
    kAutoSize = 0x4000,
    kHasFontClass = 0x8000,
    kNoCaret = 0x10000,
    kNoText = 0x20000, // only the box is drawn
    kHScrollByScript = 0x80000,
    kRichClipboard = 0x100000,
    kBackground = 0x200000,
};
}
