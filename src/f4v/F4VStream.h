#pragma once

#include <cstddef>
#include <cstdint>

// The caller's file. A write that can't be done throws, or is lost without a word.
class OrvxF4VIOHandler {
public:
    virtual ~OrvxF4VIOHandler() = default;
    virtual void Open() = 0;
    virtual void Close() = 0;
    virtual size_t Read(void* buffer, size_t count) = 0;
    virtual void Seek(int64_t offset, int origin) = 0; // 0 start, 1 position, 2 end
    virtual int64_t Tell() = 0;                        // -1: unknown
    virtual size_t Write(const void* buffer, size_t count) = 0;
    virtual void SetSize(uint64_t size) = 0;
};

namespace orvx::f4v::impl {

enum WarningCode : int32_t {
    kIrregularData = 3073,
    kMediaRunsPastEnd = 3074,
    kChildRunsPastParent = 3075,
    kWrongEntryCount = 3076,
};

// The file as the boxes see it.
class OrvxF4VStream {
public:
    using WarningCallback = bool (*)(uintptr_t user, int32_t code); // false: stop reading

    explicit OrvxF4VStream(OrvxF4VIOHandler& handler)
        : m_handler(handler)
    {
    }

    void Open() { m_handler.Open(); }
    void Close() { m_handler.Close(); }
    size_t Write(const void* buffer, size_t count) { return m_handler.Write(buffer, count); }
    void WriteAt(uint64_t offset, const void* buffer, size_t count);
    void ReadExact(void* buffer, size_t count); // throws kShortRead
    void Seek(uint64_t offset) { m_handler.Seek(int64_t(offset), 0); }
    uint64_t Tell() { return m_handler.Tell(); }
    uint64_t Length(); // measured anew
    uint64_t CachedLength() const { return m_length; }

    void SetWarningCallback(WarningCallback callback, uintptr_t user);
    void Warn(int32_t code); // throws kStoppedByWarning when the callback asks for it

private:
    OrvxF4VIOHandler& m_handler;
    uint64_t m_length = 0;
    WarningCallback m_warn = nullptr; // null: warnings are ignored
    uintptr_t m_warnUser = 0;
};

} // namespace orvx::f4v::impl
