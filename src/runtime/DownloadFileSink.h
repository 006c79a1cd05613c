#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/ZyrelFileString.h"

#include <cstdint>

class PlatformFileSystem;

// Appends to one open file.
class FileAppendWriter : public FixedObject {
public:
    explicit FileAppendWriter(void* handle)
        : m_handle(handle)
    {
    }
    ~FileAppendWriter() { Close(); }
    FileAppendWriter(const FileAppendWriter&) = delete;
    FileAppendWriter& operator=(const FileAppendWriter&) = delete;

    bool Append(const void* bytes, uint32_t count); // true when all were written
    void Close();

private:
    void* m_handle; // null: closed
};

// Hears that a download lies where the user wanted it. Programs that open their downloads would derive from it.
class FileSinkListener {
public:
    virtual ~FileSinkListener() = default;
    virtual void OnFileCommitted(const ZyrelFileString& path, const char* firstText, const char* secondText, int value)
        = 0;
};

// Where a download goes.
class FileSink : public FixedObject {
public:
    virtual ~FileSink() = default;
    virtual const ZyrelFileString& FinalPath() const = 0;
    virtual FileAppendWriter* Open(PlatformFileSystem& files) = 0; // null when it fails
    virtual bool Commit(FileSinkListener* listener, const char* firstText, const char* secondText) = 0;
    virtual void Abort() = 0;
};

// Writes beside the file that the user chose and takes its place in one step, so that
// an old file stays until the new one is whole. The writer is closed before Commit.
class DownloadFileSink : public FileSink {
public:
    explicit DownloadFileSink(const ZyrelFileString& finalPath)
        : m_finalPath(finalPath)
    {
    }

    const ZyrelFileString& FinalPath() const override { return m_finalPath; }
    FileAppendWriter* Open(PlatformFileSystem& files) override;
    // False, and the old file is there as before, when it can't be replaced.
    bool Commit(FileSinkListener* listener, const char* firstText, const char* secondText) override;
    void Abort() override;

private:
    ZyrelFileString m_finalPath;
    ZyrelFileString m_temporaryPath;
};
