// The recording of a meeting: what writes it, and its pauses.

#include "config/CoreGlobals.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/TCMessage.h"

#include "memory/MessageNumbers.h"
#include "windows.h"

void CoreGlobals::SetRecorder(RecorderHooks* writer)
{
    LockGuard guard(lock);
    m_recorder = writer;
    if (writer)
        m_hasRecorded = true;
}

int CoreGlobals::GetRecordingTime(int kind)
{
    LockGuard guard(lock);
    return m_recorder ? m_recorder->GetRecordingTime(kind) : 0;
}

static bool IsRecorded(const TCMessage& message)
{
    const int type = message.Type();
    return message.Length() > 0
        && (type == kAudioMessage || type == kVideoMessage || type == kStageAudioMessage || type == kStageVideoMessage);
}

// Under lock, so that no message reaches a writer that has been closed.
void CoreGlobals::RecordMessage(TCMessage* message)
{
    LockGuard guard(lock);
    if (m_recorder && IsRecorded(*message))
        m_recorder->AddMessage(message);
    else
        delete message;
}

void CoreGlobals::PauseRecording()
{
    LockGuard guard(pauseLock);
    if (m_pause.isPaused)
        return;
    m_pause.isPaused = true;
    m_pause.startTick = GetTickCount();
    PlayerTrace("Pausing at %d", int(m_pause.startTick));
}

void CoreGlobals::ResumeRecording()
{
    LockGuard guard(pauseLock);
    if (!m_pause.isPaused)
        return;
    const int pausedMs = int(GetTickCount() - m_pause.startTick);
    m_pause.isPaused = false;
    m_pause.totalMs += pausedMs;
    PlayerTrace("Paused for %d, Total %d", pausedMs, m_pause.totalMs);
}

bool CoreGlobals::IsRecordingPaused()
{
    LockGuard guard(pauseLock);
    return m_pause.isPaused;
}

int CoreGlobals::TotalPausedMs()
{
    LockGuard guard(pauseLock);
    return m_pause.totalMs;
}

void CoreGlobals::RestartPause()
{
    LockGuard guard(pauseLock);
    m_pause.startTick = GetTickCount();
}
