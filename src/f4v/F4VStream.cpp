/*
 * Adds to the caller's file exact reads, a length measured by seeking to the end and back, and
 * warnings that a callback can turn into an exception.
 */
#include "f4v/F4VStream.h"

#include "f4v/F4VRecords.h"

namespace orvx::f4v::impl {

void OrvxF4VStream::WriteAt(uint64_t offset, const void* buffer, size_t count)
{
    Seek(offset);
    Write(buffer, count);
}

void OrvxF4VStream::ReadExact(void* buffer, size_t count)
{
    if (m_handler.Read(buffer, count) != count)
        throw Exception(kShortRead);
}

uint64_t OrvxF4VStream::Length()
{
    const uint64_t position = Tell();
    m_handler.Seek(0, 2);
    // CachedLength returns this until the next measurement.
    m_length = Tell();
    Seek(position);
    return m_length;
}

void OrvxF4VStream::SetWarningCallback(WarningCallback callback, uintptr_t user)
{
    m_warn = callback;
    m_warnUser = user;
}

void OrvxF4VStream::Warn(int32_t code)
{
    if (m_warn && !m_warn(m_warnUser, code))
        throw Exception(kStoppedByWarning);
}

} // namespace orvx::f4v::impl
