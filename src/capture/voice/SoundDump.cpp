#include "capture/voice/SoundDump.h"

#include "host/runtime/PlayerTrace.h"

void SoundDump::Write(bool isOn, const int16_t* samples, int frames, int channels, int rate)
{
    if (!isOn) {
        m_file.Reset();
        return;
    }
    if (!m_file) {
        const ZyrelFileString path = MakeDumpFileName(m_files, m_name, "wav");
        if (path.IsEmpty())
            return;
        m_file.Reset(new WavFileWriter(m_files, path));
        m_file->Open(channels, rate, 16);
        PlayerTrace("Sound is recorded: %s\n", m_name);
    }
    m_file->WriteSamples(samples, frames);
}
