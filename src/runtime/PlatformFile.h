#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/ZyrelFileString.h"
#include "runtime/FileStream.h"

#include <cstdint>

// An open file behind its three interfaces.
//
// Reading goes through a buffer of 16 KB: the position that callers see is the system's
// less the bytes that are still unread in it. Whatever writes empties it first.
class PlatformFile final : public FixedObject, public FileStream, public AppendSink, public OutputStream {
public:
    PlatformFile(void* handle, const ZyrelFileString& path);
    ~PlatformFile() override;

    bool Tell(int64_t& position) override;
    bool GetSize(int64_t& size) override;
    bool Seek(int64_t offset, SeekOrigin origin, int64_t& position) override;
    bool Read(void* buffer, uint32_t count, uint32_t& countRead) override;
    const ZyrelFileString& GetPath() const override { return m_path; }
    bool Write(const void* bytes, uint32_t count) override;
    bool WriteAt(const void* bytes, uint32_t count) override { return Write(bytes, count); }
    bool Append(const void* bytes, uint32_t count) override;

private:
    static constexpr uint32_t kBufferSize = 16384;
    static constexpr int64_t kUnset = -1;

    bool SeekInBuffer(int64_t offset, SeekOrigin origin, int64_t& position);
    bool MoveTo(int64_t distance, uint32_t origin);
    bool WriteBytes(const void* bytes, uint32_t count);
    void EmptyBuffer() { m_consumed = m_remaining = 0; }

    void* const m_handle;
    const ZyrelFileString m_path;
    int64_t m_systemPosition = kUnset;
    uint32_t m_consumed = 0;  // of the buffer; the index of the next unread byte
    uint32_t m_remaining = 0; // unread bytes in it
    uint8_t m_buffer[kBufferSize];
};
