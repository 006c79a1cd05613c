#pragma once

#include "memory/Locks.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

class FileStream;

// The bytes of a media file, as many as have come so far. One thread may append while
// another reads.
class SourceStore {
public:
    virtual ~SourceStore() = default;

    // All of it or nothing.
    virtual bool Read(int64_t position, void* buffer, uint32_t length) = 0;
    virtual bool Append(const void* /*bytes*/, uint32_t /*length*/) { return false; }

    int64_t Available() const { return m_available; }
    // No more will come.
    bool IsComplete() const { return m_isComplete; }
    void SetComplete() { m_isComplete = true; }
    std::atomic<int64_t> expectedLength = -1; // as the server says; -1: it doesn't

protected:
    std::atomic<int64_t> m_available = 0;
    std::atomic<bool> m_isComplete = false;
};

// A file of this machine, or a temporary one that grows.
class FileStore final : public SourceStore {
public:
    // Takes the file. Null: it couldn't be opened.
    static std::unique_ptr<FileStore> Make(FileStream* file, bool grows);
    bool Read(int64_t position, void* buffer, uint32_t length) override;
    bool Append(const void* bytes, uint32_t length) override;

private:
    explicit FileStore(FileStream* file);

    CriticalSectionLock m_lock;
    const std::unique_ptr<FileStream> m_file;
};

// Memory, for what must not lie on a disk.
class MemoryStore final : public SourceStore {
public:
    ~MemoryStore() override;

    bool Read(int64_t position, void* buffer, uint32_t length) override;
    bool Append(const void* bytes, uint32_t length) override;

private:
    static constexpr int64_t kBlock = 256 << 10;
    static constexpr size_t kMostBlocks = 16384;

    CriticalSectionLock m_lock;
    std::vector<uint8_t*> m_blocks; // from malloc
};
