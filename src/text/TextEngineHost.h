#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/Locks.h"
#include "memory/PageHeap.h"
#include "textengine/engine/Engine.h"

#include <atomic>

class CharacterDef;
class CoreGlobals;
class ScriptPlayer;
class Toplevel;
struct tle_font;
struct tle_font_set;
template <class T> class TracedList;

// The text engine isn't made for several threads: a caller that uses it, or what it made, holds
// this lock. No script runs meanwhile, but for one that the holder called itself.
class TextEngineGate final : public AbortableLock {
public:
    explicit TextEngineGate(CoreGlobals& globals)
        : m_globals(globals)
    {
    }

    // Never waits, and refuses the holder too: what it uses must stay.
    template <class Work> void TryRun(Work work)
    {
        if (Take()) {
            work();
            m_owner = 0;
        }
    }

protected:
    void Enter() override;
    void Leave() override;

private:
    bool Take();

    CoreGlobals& m_globals;
    std::atomic<uint32_t> m_owner = 0; // a thread
    int m_depth = 0;
};

// What ties the text engine to the players of a process: memory, the fonts of the system,
// and the records by which the player draws the engine's fonts. Kept by CoreGlobals until
// its last release.
class TextEngineHost final : public FixedObject, public MemoryStatusListener {
public:
    static TextEngineHost& Of(CoreGlobals& globals, Toplevel* errors); // made by the first call
    static void Destroy(CoreGlobals& globals);

    TextEngineGate& Gate() { return m_gate; }
    tle_allocator* Allocator() const;
    tle_engine* Engine() const { return m_engine; }
    tle_font_set* Fonts() const { return m_fonts; }

    // Shows a box for every character; for text whose fonts aren't there.
    tle_font* BuiltinNotdefFont(bool isBold, bool isItalic, Toplevel* errors);

    // The record that draws a font's glyphs.
    static CharacterDef& CharacterOf(tle_font& font);
    // Where the movie that brought the font stands in the list, which grows by it; -1: the font is
    // nobody's. Code that keeps such fonts keeps their movies.
    static int MovieOfFont(TracedList<ScriptPlayer>& movies, const tle_font& font);

    void OnMemoryStatus(int status) override;

private:
    struct Callbacks : tle_host {
        TextEngineHost* owner;
    };

    explicit TextEngineHost(CoreGlobals& globals);
    ~TextEngineHost() override;

    TextEngineGate m_gate;
    Callbacks m_callbacks;
    tle_status m_status = 0; // of its making
    tle_font_set* m_fonts;
    tle_engine* m_engine;
    struct tle_font_source* m_notdefSource = nullptr;
    tle_font* m_notdefFonts[4] = {}; // by their style
};

// Nothing when the status tells of no failure. Without a toplevel the entry is left.
void ThrowTextEngineError(tle_status status, Toplevel* toplevel);
