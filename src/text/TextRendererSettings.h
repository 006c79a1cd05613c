#pragma once

#include "display/CsmTables.h"
#include "textengine/aa/AaGlyphCache.h"

class CharacterDef;
class CoreGlobals;
class CorePlayer;
class ScriptThread;

// What the players of a process share for text with advanced anti-aliasing: the built-in
// tables, the caches of outlines and glyph images, and how glyphs are shown. Kept by
// CoreGlobals until its last release. Main thread.
class TextRendererSettings : public FixedObject {
public:
    enum DisplayMode { kGrey = 0, kStripes = 1 }; // "crt" and "lcd" to scripts
    static constexpr int kNoSwitch = 999;         // ScriptPlayer::antiAliasing: content leaves it to the text

    static TextRendererSettings& Of(CorePlayer& player); // made by the first call
    static void Destroy(CoreGlobals& globals);
    static int UsualMode(); // a DisplayMode, as the screen is

    TextRendererSettings();
    ~TextRendererSettings();
    TextRendererSettings(const TextRendererSettings&) = delete;
    TextRendererSettings& operator=(const TextRendererSettings&) = delete;

    AaContext* Engine() const { return m_engine; }
    AaGlyphCache* EdgeCache() const { return m_edges; }     // null without memory
    AaGlyphCache* BitmapCache() const { return m_bitmaps; } // null without memory
    static uint32_t Now();                                  // the caches' stamps
    // A frame service: lets go what nobody used for a while.
    static bool TrimCaches(CorePlayer& player);

    // Of the movie's own tables, then of the built-in ones; never null.
    const CsmFontEntry* FindFontEntry(ScriptThread* movie, CharacterDef& font) const;
    const CsmFontEntry* FindBuiltIn(const CsmFontEntry& entry) const; // its twin; null: none

    // Fonts that glyphs waiting to be drawn may name: a text can outlive the movie that
    // lent it the font.
    void AddFont(const CharacterDef& font, uint32_t contentHash);
    void ForgetFont(const CharacterDef& font);
    bool HasFont(const CharacterDef* font, uint32_t contentHash) const;

    int displayMode;
    bool autoZones = false; // computes the hints of fonts that have none

private:
    AaContext* m_engine;
    AaGlyphCache* m_edges;
    AaGlyphCache* m_bitmaps;
    CsmTableList m_builtIns;

    struct KnownFont {
        const CharacterDef* font;
        uint32_t contentHash;
    };
    PlainArray<KnownFont> m_fonts;
};

// 1 to 3 for bold, italic and both.
int CsmStyleOf(const CharacterDef& font);

bool IsClearTypeEnabled();
