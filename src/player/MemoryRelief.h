#pragma once

#include "memory/PageHeap.h"

#include <atomic>

class CorePlayer;
class ScriptPlayer;
class SecurityDomain;

// When memory has run out, movies of other sites than the main one's end, and the player goes on. That happens
// between two entries, since the code that needs the memory may be in the middle of a movie. All movies share
// one heap and the largest one isn't known, so the one goes first that was refused memory last.
class MemoryRelief : public MemoryStatusListener {
public:
    explicit MemoryRelief(CorePlayer& player);
    ~MemoryRelief() override;

    bool BeginEntry(); // the outermost; false: the player must end

    void OnMemoryStatus(int status) override;

private:
    bool IsDue() const;
    bool GoOn();
    void KeepReserve();
    bool FreeReserve();
    bool HasRoom(uint32_t part = 16); // for so large a part of what is in use
    bool IsGuest(const ScriptPlayer* movie) const;
    ScriptPlayer* NextGuest(const SecurityDomain* lastSite) const;
    void End(ScriptPlayer& movie);
    void Empty(ScriptPlayer& movie);
    void ResumeFrames();
    bool EndPlayer();

    CorePlayer& m_player;
    std::atomic<void*> m_reserve { nullptr }; // for the other threads, and for the work here
    std::atomic<bool> m_isReserveTaken { false };
    ScriptPlayer* m_ending = nullptr;
    uintptr_t m_lastRefused = 0; // the movie whose code it was, inverted: it keeps nothing alive
    bool m_isRefused = false;    // in this entry
    bool m_isGuestRefused = false;
    bool m_isAtWork = false;
    double m_lastSpared = -1e9; // ms; nobody ended, since there was memory again
    double m_lastEnded = -1e9;  // ms; a guest: what it held may take a while to go
};
