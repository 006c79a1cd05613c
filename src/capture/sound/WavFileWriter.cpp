#include "capture/sound/WavFileWriter.h"

#include "memory/CharString.h"

#include <windows.h>

static constexpr uint32_t kHeaderBytes = 44;

bool WavFileWriter::WriteHeader()
{
    struct Header {
        char riff[4] = { 'R', 'I', 'F', 'F' };
        uint32_t riffBytes;
        char wave[8] = { 'W', 'A', 'V', 'E', 'f', 'm', 't', ' ' };
        uint32_t formatBytes = 16;
        uint16_t pcm = 1;
        uint16_t channels;
        uint32_t rate;
        uint32_t byteRate;
        uint16_t frameBytes;
        uint16_t bits;
        char data[4] = { 'd', 'a', 't', 'a' };
        uint32_t dataBytes;
    } header;
    static_assert(sizeof header == kHeaderBytes);
    header.riffBytes = m_dataBytes + kHeaderBytes - 8;
    header.channels = uint16_t(m_channels);
    header.rate = m_rate;
    header.byteRate = m_rate * uint32_t(FrameBytes());
    header.frameBytes = uint16_t(FrameBytes());
    header.bits = uint16_t(m_bits);
    header.dataBytes = m_dataBytes;
    return m_file->Write(&header, sizeof header);
}

int WavFileWriter::Open(int channels, int rate, int bits)
{
    m_channels = channels;
    m_rate = uint32_t(rate);
    m_bits = bits;
    m_dataBytes = 0;
    m_file.Reset(m_files.OpenWrite(m_path, PlatformFileSystem::kCreateForOwner, false));
    return m_file && WriteHeader() ? 0 : -1;
}

void WavFileWriter::SetSampleRate(int rate)
{
    if (m_file)
        m_rate = uint32_t(rate);
}

int WavFileWriter::WriteSamples(const void* samples, int frames)
{
    const uint32_t bytes = uint32_t(frames * FrameBytes());
    if (!m_file || m_dataBytes + uint64_t(bytes) > UINT32_MAX - kHeaderBytes || !m_file->Write(samples, bytes))
        return -1;
    m_dataBytes += bytes;
    return 0;
}

int WavFileWriter::Close()
{
    if (!m_file)
        return -1;
    int64_t position;
    const bool isWhole = m_file->Seek(0, SeekOrigin::start, position) && WriteHeader();
    m_file.Reset();
    return isWhole ? 0 : -1;
}

ZyrelFileString MakeDumpFileName(PlatformFileSystem& files, const char* name, const char* extension)
{
    SYSTEMTIME now;
    GetSystemTime(&now);
    CharString file;
    file.AppendFormat("%s-%d-%2-%2-%2-%2-%2.%s", name, now.wYear, now.wMonth, now.wDay, now.wHour, now.wMinute,
        now.wSecond, extension);
    ZyrelFileString path;
    if (!files.DocumentsFolder(path))
        return ZyrelFileString();
    CreateDirectoryW(path.GetUTF16(), nullptr); // not everybody has it
    path.AppendPath(file.Text());
    return files.FileExists(path) ? ZyrelFileString() : path;
}
