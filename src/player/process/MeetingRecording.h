#pragma once

#include "memory/Locks.h"

#include <atomic>
#include <cstdint>

// Writes the running meeting into a file.
class RecorderHooks {
public:
    virtual ~RecorderHooks() = default;
    virtual int GetRecordingTime() = 0; // ms, without pauses. One thread at a time
    virtual bool IsActive() = 0;
    virtual void Stop(int reason) = 0;
};

// The recording of a meeting: what writes it, and its pauses. Any thread.
class MeetingRecording {
public:
    void SetRecorder(RecorderHooks* writer); // null unregisters
    RecorderHooks* Recorder() const { return m_recorder; }
    bool HasBegun() const { return m_hasBegun; } // once a writer has registered
    int GetTime();
    void Pause();
    void Resume();
    bool IsPaused();
    int TotalPausedMs();
    void RestartPause(); // the pause under way counts from now on

    // Set by scripts
    int durationSeconds = 0;
    int width = 0; // of the captured region of the screen
    int height = 0;

private:
    CriticalSectionLock m_lock;
    RecorderHooks* m_recorder = nullptr;
    std::atomic<bool> m_hasBegun { false };
    bool m_isPaused = false;
    uint32_t m_pauseStart = 0; // a tick
    int m_totalPausedMs = 0;
};
