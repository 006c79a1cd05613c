#pragma once

#include "host/runtime/PlatformThread.h"
#include "memory/Locks.h"
#include "memory/TracedPointer.h"

#include <atomic>
#include <vector>

class ScriptPlayer;
class ScriptVmHost;

// Interrupts script that runs for too long. Only the outermost entry into script starts
// the clock, see ScriptWatchdogScope. The thread reads the times under the lock and asks
// the machine for an interrupt; everything else happens on the main thread.
class ScriptWatchdog : public CollectorRoot {
public:
    explicit ScriptWatchdog(ScriptVmHost& host);
    ~ScriptWatchdog() override;

    bool Arm(); // false when the clock runs already
    void Disarm();
    void Pause(); // while a dialog is open, say
    void Resume();
    // The deadline passed; true for the first time. There is always another one: a script
    // that ends may have been called by one that goes on.
    bool TakeTimeout();

    // One clock runs for many scripts, such as all listeners of a frame, so it may stop a quick
    // one. Each says when it begins.
    void BeginScript();
    bool TookTheTime() const; // the one that runs, not those before it
    // Whether code of this movie has taken too long before; from now on it has.
    bool WasLate(ScriptPlayer* movie);
    // Likewise, whether it has held the window for as long as two late scripts, bit by bit with little time between.
    // To be asked at each look.
    bool HoldsTheWindow(ScriptPlayer* movie);

    // Since the clock started:

    bool HasTimedOut() const { return m_timeouts > 0; }
    // A script had to be ended by force. Its callers may finish, but no other script begins,
    // except for those that hear of the error.
    bool HasEnded() const { return m_timeouts > 1; }
    bool IsOver() const { return m_timeouts >= kOver; } // they didn't finish, or the program is to end: everything ends

private:
    static constexpr uint32_t kOver = 3;

    void Run();
    void SetDeadline();

    ScriptVmHost& m_host;
    PlatformThread m_thread;
    PlatformEvent m_wake;
    CriticalSectionLock m_lock;
    uint32_t m_stepMs;
    uint32_t m_guestsMs = 0; // that one script of a guest has
    uint32_t m_deadlineMs = 0;
    uint32_t m_pauseStartMs = 0;
    std::atomic<uint32_t> m_scriptStartMs = 0;
    std::atomic<uint32_t> m_lookMs = 0; // when somebody last looked whose script runs, or it began
    bool m_isArmed = false;
    bool m_isPaused = false;

    // For the main thread only
    uint32_t m_timeouts = 0; // since the clock started
    TracedList<WeakHandle> m_lateMovies;
    TracedList<WeakHandle> m_busyMovies;
    struct Busy {
        double ms = 0; // that it has held the window, less some of the time that it left
        uint32_t seenMs = 0;
    };
    std::vector<Busy> m_busy; // of each of them
};

// Around every way from native code into script, outside of the try frame.
class ScriptWatchdogScope {
public:
    explicit ScriptWatchdogScope(ScriptVmHost* host);
    ~ScriptWatchdogScope();
    ScriptWatchdogScope(const ScriptWatchdogScope&) = delete;
    ScriptWatchdogScope& operator=(const ScriptWatchdogScope&) = delete;

private:
    ScriptVmHost* const m_host; // null: another one armed it
};
