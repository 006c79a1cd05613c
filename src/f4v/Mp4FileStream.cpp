#include "f4v/Mp4FileStream.h"

#include "f4v/Mp4Shortening.h"
#include "memory/Address.h"
#include "runtime/PlatformFileSystem.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <utility>

Mp4FileStream::Mp4FileStream(PlatformFileSystem& files, const ZyrelFileString& path)
    : m_files(files)
    , m_path(path)
{
}

void Mp4FileStream::Open()
{
    PlayerTrace("FileStream file %s", m_path.GetUTF8());
    PlayerTrace("Trying to open mp4 file %s with the attributes wb", m_path.GetUTF8());
    m_file.reset(m_files.OpenWrite(m_path, PlatformFileSystem::kCreate, true));
    if (!m_file)
        throw RecordingFailure(RecordingError::cantOpen);
    m_isOurs = true;
    PlayerTrace("Successfully opened mp4 file %s (%d))", m_path.GetUTF8(), int(ToWord(m_file.get())));
    m_position = m_filePosition = m_size = 0;
}

// What another program has put in its place stays.
void Mp4FileStream::Close()
{
    m_isOurs &= !m_file || m_file->Write("", 0);
    m_file.reset();
}

void Mp4FileStream::Discard()
{
    Close();
    if (std::exchange(m_isOurs, false))
        m_files.DeleteFilePath(m_path);
}

void Mp4FileStream::Seek(int64_t offset, int origin)
{
    m_position = offset + (origin == 1 ? m_position : origin == 2 ? m_size : 0);
}

size_t Mp4FileStream::Write(const void* buffer, size_t count)
{
    if (!m_file)
        throw RecordingFailure(RecordingError::cantOpen);
    if (m_position > m_size)
        FillUpTo(m_position);
    MoveTo(m_position);
    WriteHere(buffer, count);
    m_position = m_filePosition;
    return count;
}

void Mp4FileStream::MoveTo(int64_t position)
{
    int64_t reached = -1;
    if (position == m_filePosition)
        return;
    if (!m_file->Seek(position, SeekOrigin::start, reached) || reached != position)
        throw RecordingFailure(RecordingError::cantSeek);
    m_filePosition = position;
}

void Mp4FileStream::WriteHere(const void* buffer, size_t count)
{
    if (!m_file->Write(buffer, uint32_t(count))) {
        m_filePosition = -1; // some of it may have been written
        throw RecordingFailure(RecordingError::cantWrite);
    }
    m_filePosition += count;
    m_size = std::max(m_size, m_filePosition);
}

// The tables' room really takes its place on the disk. A hole would leave them without
// any once the disk is full.
void Mp4FileStream::FillUpTo(int64_t position)
{
    static constexpr char kZeros[65536] = {};
    MoveTo(m_size);
    while (m_size < position)
        WriteHere(kZeros, size_t(std::min<int64_t>(sizeof(kZeros), position - m_size)));
}

void Mp4FileStream::SetSize(uint64_t size)
{
    if (int64_t(size) > m_size)
        FillUpTo(int64_t(size));
}

void Mp4FileStream::Shorten()
{
    if (!m_file && m_isOurs)
        ShortenMp4(m_files, m_path);
}
