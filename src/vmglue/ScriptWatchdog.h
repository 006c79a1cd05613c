#pragma once

#include "host/runtime/PlatformThread.h"
#include "memory/Locks.h"

class ScriptVmHost;

// Interrupts script that runs for too long. Only the outermost entry into script starts
// the clock, see ScriptWatchdogScope. The thread reads the times under the lock and asks
// the machine for an interrupt; everything else happens on the main thread.
class ScriptWatchdog : public FixedObject {
public:
    explicit ScriptWatchdog(ScriptVmHost& host);
    ~ScriptWatchdog();

    bool Arm(); // false when the clock runs already
    void Disarm();
    void Pause(); // while a dialog is open, say
    void Resume();
    // The deadline passed: a first time the script gets another one, and true.
    bool TakeTimeout();
    bool HasTimedOut() const { return m_timeoutReported; } // since the clock started

private:
    void Run();
    void SetDeadline();

    ScriptVmHost& m_host;
    PlatformThread m_thread;
    PlatformEvent m_wake;
    CriticalSectionLock m_lock;
    uint32_t m_deadlineMs = 0;
    uint32_t m_pauseStartMs = 0;
    bool m_isArmed = false;
    bool m_isPaused = false;
    bool m_timeoutReported = false;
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
