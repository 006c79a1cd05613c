#pragma once

#include "f4v/F4VStream.h"
#include "memory/ZyrelFileString.h"
#include "runtime/FileStream.h"

#include <exception>
#include <memory>

class PlatformFileSystem;

// What ends a recording. The launcher of the program knows the numbers.
enum class RecordingError : int {
    cantOpen = 103,
    noAudioTrack = 104,
    noVideoTrack = 105,
    cantWrite = 115,
    cantRead = 116,
    cantSeek = 117,
    audioRefused = 118,
    videoRefused = 119,
};

class RecordingFailure : public std::exception {
public:
    explicit RecordingFailure(RecordingError error)
        : error(error)
    {
    }
    const RecordingError error;
};

// The file of a recording. It is only written; every failure leaves as RecordingFailure.
class Mp4FileStream : public OrvxF4VIOHandler {
public:
    // The folders that files allows hold here too.
    Mp4FileStream(PlatformFileSystem& files, const ZyrelFileString& path);

    void Open() override;
    void Close() override;
    size_t Read(void* /*buffer*/, size_t /*count*/) override { throw RecordingFailure(RecordingError::cantRead); }
    void Seek(int64_t offset, int origin) override;
    int64_t Tell() override { return m_position; }
    size_t Write(const void* buffer, size_t count) override;
    void SetSize(uint64_t size) override;
    void Shorten(); // once it is closed and complete
    void Discard(); // what was written here

private:
    void MoveTo(int64_t position);
    void WriteHere(const void* buffer, size_t count);
    void FillUpTo(int64_t position);

    PlatformFileSystem& m_files;
    const ZyrelFileString m_path;
    std::unique_ptr<OutputStream> m_file;
    bool m_isOurs = false;      // it was begun anew, and lies there
    int64_t m_position = 0;     // where the next byte goes
    int64_t m_filePosition = 0; // where the file stands
    int64_t m_size = 0;
};
