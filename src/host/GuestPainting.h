#pragma once

#include <cstdint>

class CorePlayer;
class LeftOut;
class ScriptPlayer;

// A guest whose pictures take seconds would hold the window in every frame, as its scripts could. Once frames have held
// it for so long, one guest after the other is left out of a frame, the newest first. When the others are painted
// quickly then, that guest ends. Main thread.
class GuestPainting {
public:
    explicit GuestPainting(CorePlayer& player)
        : m_player(player)
    {
    }

    // Around the painting of a frame. The first answers how long it may take; 0: as usual.
    uint64_t Begin(LeftOut& guest);
    void End(bool isWhole);
    // Between frames: ends the guest that was found.
    void EndGuest();

    // Tests shorten them.
    static inline uint64_t slowMs = 2000;      // a frame that counts
    static inline uint64_t patienceMs = 30000; // that such frames may take, with little time between them

private:
    ScriptPlayer* GuestAt(int clip) const;

    CorePlayer& m_player;
    uint64_t m_startMs = 0; // of this frame
    uint64_t m_endMs = 0;   // of the one before
    uint64_t m_heldMs = 0;
    int m_next = -1;         // the clips from here on were left out already
    bool m_isSearch = false; // in this frame a guest is left out
    uintptr_t m_found = 0;   // inverted, so that it keeps nothing alive
};
