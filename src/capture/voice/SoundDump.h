#pragma once

#include "capture/sound/WavFileWriter.h"

// Writes the sound that passes into a WAV file of the user's documents, while a developer looks
// for a fault in it. One thread uses it.
class SoundDump {
public:
    static constexpr int64_t kMostBytes = 100 << 20; // of all together, since the program began

    explicit SoundDump(const char* name)
        : m_name(name)
    {
    }

    // When it is off, the file is completed.
    void Write(bool isOn, const int16_t* samples, int frames, int channels, int rate);

private:
    const char* const m_name;
    PlatformFileSystem m_files;
    OwnedPtr<WavFileWriter> m_file;
};
