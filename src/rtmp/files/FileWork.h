#pragma once

#include "memory/CharString.h"
#include "memory/ZyrelFileString.h"
#include "runtime/ByteBuffer.h"

#include <atomic>
#include <memory>

// Something that is done with a file while the player goes on. The main thread looks at
// it in each tick, and may forget it at any time.
class FileWork {
public:
    virtual ~FileWork() = default;
    virtual void Cancel() { m_isCancelled = true; }

    bool HasBegun() const { return m_hasBegun; }
    int64_t Done() const { return m_done; } // bytes
    int64_t Total() const { return m_total; }
    bool HasEnded() const { return m_hasEnded; }

    bool outlastsMovie = false; // what the user hands in or saves gets there whole

    // To be read once it has ended
    bool hasSucceeded = false;
    bool isRefused = false; // the server's site doesn't want it
    int httpStatus = 0;     // 0: no server has answered
    CharString answer;      // of the server to an upload
    CharString ledTo;       // by the server, to where the answer comes from; empty: not elsewhere
    CharString failure;     // what scripts are told of it; empty: the address
    CharString newPath;     // of the file from then on; empty: it stays
    ByteBuffer bytes;       // that were read, or are to be written

protected:
    std::atomic<bool> m_isCancelled { false };
    std::atomic<bool> m_hasBegun { false };
    std::atomic<bool> m_hasEnded { false };
    std::atomic<int64_t> m_done { 0 };
    std::atomic<int64_t> m_total { 0 };
};

// Work for a thread of its own. The thread keeps what it uses, and ends by itself soon
// after it was cancelled.
class FileThreadWork : public FileWork {
public:
    static void Start(const std::shared_ptr<FileThreadWork>& work);

protected:
    virtual bool Run() = 0; // on the thread; true: all went well
};

class FileLoad final : public FileThreadWork {
public:
    explicit FileLoad(const ZyrelFileString& path)
        : m_path(path)
    {
    }

private:
    bool Run() override;

    const ZyrelFileString m_path;
};

// Puts the bytes in the place of the file in one step.
class FileSave final : public FileThreadWork {
public:
    explicit FileSave(const ZyrelFileString& path)
        : m_path(path)
    {
    }

private:
    bool Run() override;

    const ZyrelFileString m_path;
};
