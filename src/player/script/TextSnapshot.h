#pragma once

#include "memory/Collector.h"
#include "memory/ScriptString.h"
#include "memory/TracedPointer.h"

#include <cstdint>

class CorePlayer;
class SObject;
class ScriptObject;

// The texts of one sprite as a single string, with selection and search: static texts,
// and from SWF 10 on the fields that were static once.
//
// Timelines replace their nodes; the snapshot then looks for the new ones of the same movie
// where the old ones stood. Ranges include their end and are cut to what is there.
class TextSnapshot : public CollectedObject {
public:
    // Null when the sprite has no timeline or lies too deep, or when a text can't be
    // read. What was selected before no longer is.
    static TextSnapshot* Create(CorePlayer* player, SObject* sprite);
    ~TextSnapshot() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // Lets go of the texts; their selection goes.
    void Release();

    int GetCharCount() const { return m_charCount; }
    int GetRunCount() const { return m_runCount; }

    ScriptStringRef GetText(int from, int to, bool includeLineEndings);
    ScriptStringRef GetSelectedText(bool includeLineEndings);
    int FindText(int start, const ScriptStringRef& wanted, bool caseSensitive); // -1: none

    bool GetSelected(int from, int to); // any of them
    void SetSelected(int from, int to, bool selected);
    void SetSelectColor(uint32_t argb);

    // The character at the point, else the nearest one within the distance; -1 without
    // any. In pixels of the sprite.
    int HitTestTextNearPos(double x, double y, double maxDistance);

    // An array of objects that say how each character is drawn.
    ScriptObject* GetTextRunInfo(int from, int to);

private:
    static constexpr int kMaxLevels = 32;

    struct Run {
        int32_t charCount;
        int32_t depth;
        int32_t tabIndex;
        int32_t kind;
        int32_t node; // in m_nodes
    };

    explicit TextSnapshot(CorePlayer* player);

    bool Init(SObject* sprite);
    bool AddRun(SObject* node);
    void SortRuns();
    bool IsOurs(const SObject* sprite) const;
    SObject* ResolveSprite();
    SObject* ResolveRun(SObject* sprite, const Run& run);
    bool ReadText(SObject* node, int from, int to, const char16_t* separator, ScriptStringRef& out);
    void ClampRange(int& from, int& to) const;
    // Calls visit(node, run, local from, local to, first index) until it answers false.
    template <class Visit> void ForEachRun(int from, int to, Visit visit);

    CorePlayer* m_player;
    TracedPointer<SObject> m_root;    // the sprite's topmost ancestor
    int32_t m_pathDepths[kMaxLevels]; // from there down to the sprite
    int m_pathLength = 0;
    TracedPointer<WeakHandle> m_sprite;
    TracedPointer<WeakHandle> m_movie; // whose sprite it is
    TracedList<WeakHandle> m_nodes;
    Run* m_runs = nullptr;
    int m_runCount = 0;
    int m_charCount = 0;
    ScriptStringRef m_text;
};
