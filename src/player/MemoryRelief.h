#pragma once

#include "memory/MemorySites.h"
#include "memory/PageHeap.h"

#include <atomic>

class CorePlayer;
class ScriptPlayer;
class SecurityDomain;

// When memory has run out, movies of other sites than the main one's end, and the player goes on. That happens
// between two entries, since the code that needs the memory may be in the middle of a movie. First goes the one that
// wanted more than its site may have (memory/MemorySites.h), then those of the site that holds most.
class MemoryRelief : public MemoryStatusListener {
public:
    explicit MemoryRelief(CorePlayer& player);
    ~MemoryRelief() override;

    bool BeginEntry(); // the outermost; false: the player must end

    void OnMemoryStatus(int status) override;

private:
    bool IsDue() const;
    bool GoOn();
    void MakeRoom();
    static bool FindSiteOfScript(MemorySite& site);
    void KeepReserve();
    bool FreeReserve();
    bool HasRoom(uint32_t part = 16); // for so large a part of what is in use
    bool IsGuest(const ScriptPlayer* movie) const;
    ScriptPlayer* GuestOf(MemorySite refusedSite) const;
    ScriptPlayer* NextGuest(const SecurityDomain* lastSite) const;
    void End(ScriptPlayer& movie);
    void Empty(ScriptPlayer& movie);
    void ResumeFrames();
    bool EndPlayer();

    CorePlayer& m_player;
    std::atomic<void*> m_reserve { nullptr }; // for the other threads, and for the work here
    std::atomic<bool> m_isReserveTaken { false };
    ScriptPlayer* m_ending = nullptr;
    bool m_isRefused = false;           // the main movie, in this entry
    MemorySite m_refusedSite = nullptr; // a guest's, that was refused memory in this entry
    uintptr_t m_refusedMovie = 0;       // whose code it was, inverted: it keeps nothing alive
    bool m_isAtWork = false;
    double m_lastSpared = -1e9; // ms; nobody ended, since there was memory again
    double m_lastEnded = -1e9;  // ms; a guest: what it held may take a while to go
    double m_nextLook = -1e9;   // ms; whether there is too little room again
};
