#pragma once

#include "memory/PlainArray.h"

#include <cstdint>

class CharacterDef;

struct KerningPair {
    uint32_t codes; // the first one high
    int32_t adjustment;
};

// Hints of one glyph, packed as GlyphOutline has them.
struct GlyphZones {
    uint32_t a = 0;
    uint32_t b = 0;
    uint32_t c = 0; // 0: none
};

// What text finds out once about a font of a movie, and keeps with it.
struct FontTables : FixedObject {
    static FontTables& Of(CharacterDef& font);
    static void Forget(CharacterDef& font);

    PlainArray<KerningPair> kerning; // by codes
    bool hasKerning = false;         // looked for
    PlainArray<GlyphZones> zones;    // by glyph
    bool hasZones = false;
    uint32_t contentHash = 0; // 0: not known
};
