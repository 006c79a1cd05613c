#pragma once

#include "memory/OwnedPtr.h"
#include "memory/ZyrelFileString.h"
#include "runtime/PlatformFileSystem.h"

#include <cstdint>

// Writes samples into a WAV file, to help find faults in the sound. Results are 0 or -1.
class WavFileWriter : public FixedObject {
public:
    WavFileWriter(PlatformFileSystem& files, const ZyrelFileString& path)
        : m_files(files)
        , m_path(path)
    {
    }
    ~WavFileWriter() { Close(); }

    int Open(int channels, int rate, int bits);
    void SetSampleRate(int rate); // the file tells it once it is closed
    int GetSampleRate() const { return m_file ? int(m_rate) : 0; }
    int WriteSamples(const void* samples, int frames);
    int Close(); // completes the header

private:
    int FrameBytes() const { return m_channels * m_bits / 8; }
    bool WriteHeader();

    PlatformFileSystem& m_files;
    const ZyrelFileString m_path;
    OwnedPtr<OutputStream> m_file;
    int m_channels = 1;
    uint32_t m_rate = 0;
    int m_bits = 16;
    uint32_t m_dataBytes = 0;
};

// A new file in the documents folder, named after the time; empty when there is one
// already.
ZyrelFileString MakeDumpFileName(PlatformFileSystem& files, const char* name, const char* extension);
