#pragma once

#include "scriptapi/PlayerObjects.h"

class MP4RecordingParamsClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    int32_t get_progress() { return m_progress; }
    void set_progress(int32_t value);
    int32_t get_errorCode() { return m_errorCode; }
    void set_errorCode(int32_t value); // one that isn't 0 ends the program, where there is a launcher
    int32_t get_duration();
    void set_duration(int32_t value);
    void pauseOfflineRecording();
    void resumeOfflineRecording();
    bool isPaused();
    int32_t totalPausedTime();

private:
    int32_t m_progress = 0;
    int32_t m_errorCode = 0;
};
