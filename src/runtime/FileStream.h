#pragma once

#include <cstdint>

class ZyrelFileString;

// An open file, seen from three sides. Each is deleted by the code that opened the file; deleting
// one view closes it.

enum class SeekOrigin : int { current = 0, start = 1, end = 2 };

// Reads through a buffer, so the system's own position is usually ahead. A call that
// answers false leaves 0 (of a position: -1) in what it hands out.
class FileStream {
public:
    virtual ~FileStream() = default;

    virtual bool Tell(int64_t& position) = 0;
    virtual bool GetSize(int64_t& size) = 0;
    virtual bool Seek(int64_t offset, SeekOrigin origin, int64_t& position) = 0;
    virtual bool Read(void* buffer, uint32_t count, uint32_t& countRead) = 0; // fewer at the end: true
    virtual const ZyrelFileString& GetPath() const = 0; // code that reports a broken file would call it

    // True when every byte was written.
    virtual bool Write(const void* bytes, uint32_t count) { return WriteAt(bytes, count); }
    virtual bool Flush() { return false; }
    virtual bool WriteAt(const void* bytes, uint32_t count) = 0; // at the position
    virtual bool Append(const void* bytes, uint32_t count) = 0;  // at the end
};

class AppendSink {
public:
    virtual bool Append(const void* bytes, uint32_t count) = 0;
    virtual ~AppendSink() = default;
};

class OutputStream {
public:
    virtual ~OutputStream() = default;
    virtual bool Write(const void* bytes, uint32_t count) = 0;
    virtual bool Seek(int64_t offset, SeekOrigin origin, int64_t& position) = 0;
};
