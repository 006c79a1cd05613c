#pragma once

class CharacterDef;
struct tle_glyph_bitmap;
struct tle_glyph_outline;

// What CharacterDef::LoadGlyphOutline and LoadHintedGlyph loaded last; null for fonts that
// the text engine doesn't know.
const tle_glyph_outline* LoadedOutline(const CharacterDef& character);
const tle_glyph_bitmap* LoadedPicture(const CharacterDef& character);
