#pragma once

#include "text/PlainArray.h"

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

// From the line upwards and downwards; one may be below 0. In GlyphOutlines.h's units.
struct GlyphReach {
    int16_t above = 0;
    int16_t below = 0;

    static constexpr int16_t kUnknown = INT16_MIN;
};

// What text finds out once about a font of a movie, and keeps with it.
struct FontTables : FixedObject {
    static FontTables& Of(CharacterDef& font);
    static void Forget(CharacterDef& font);

    PlainArray<KerningPair> kerning; // by codes
    bool hasKerning = false;         // looked for
    PlainArray<GlyphZones> zones;    // by glyph
    bool hasZones = false;
    PlainArray<GlyphReach> reach; // by glyph, or empty
    uint32_t contentHash = 0;     // 0: not known
};
