#include "runtime/PlatformFile.h"

#include "windows.h"

#include <algorithm>
#include <cstring>

PlatformFile::PlatformFile(void* handle, const ZyrelFileString& path)
    : m_handle(handle)
    , m_path(path)
{
}

PlatformFile::~PlatformFile()
{
    CloseHandle(m_handle);
}

// ---- Position

// From the system's own position; kUnset when that can't be had.
bool PlatformFile::MoveTo(int64_t distance, uint32_t origin)
{
    LARGE_INTEGER wanted, reached;
    wanted.QuadPart = distance;
    m_systemPosition = SetFilePointerEx(m_handle, wanted, &reached, origin) ? reached.QuadPart : kUnset;
    return m_systemPosition != kUnset;
}

bool PlatformFile::Tell(int64_t& position)
{
    if (m_systemPosition == kUnset && !MoveTo(0, FILE_CURRENT)) {
        position = -1;
        return false;
    }
    position = m_systemPosition - m_remaining;
    return true;
}

bool PlatformFile::GetSize(int64_t& size)
{
    LARGE_INTEGER found;
    const bool known = GetFileSizeEx(m_handle, &found);
    size = known ? found.QuadPart : 0;
    return known;
}

// Whether the new position lies in the buffer, where no system call is needed.
bool PlatformFile::SeekInBuffer(int64_t offset, SeekOrigin origin, int64_t& position)
{
    int64_t current, size = 0;
    if (m_remaining == 0 || !Tell(current) || (origin == SeekOrigin::end && !GetSize(size)))
        return false;
    const int64_t base = origin == SeekOrigin::current ? current : origin == SeekOrigin::end ? size : 0;
    int64_t target;
    if (__builtin_add_overflow(base, offset, &target))
        return false;
    const int64_t move = target - current;
    if (move < -int64_t(m_consumed) || move >= int64_t(m_remaining))
        return false;
    m_consumed = uint32_t(m_consumed + move);
    m_remaining = uint32_t(m_remaining - move);
    position = target;
    return true;
}

bool PlatformFile::Seek(int64_t offset, SeekOrigin origin, int64_t& position)
{
    static constexpr DWORD kOrigins[] = { FILE_CURRENT, FILE_BEGIN, FILE_END };
    if (SeekInBuffer(offset, origin, position))
        return true;
    int64_t distance = offset;
    const bool fits = origin != SeekOrigin::current || !__builtin_sub_overflow(offset, int64_t(m_remaining), &distance);
    if (fits && MoveTo(distance, kOrigins[int(origin)])) {
        EmptyBuffer();
        position = m_systemPosition;
        return true;
    }
    position = -1;
    return false;
}

// ---- Reading

bool PlatformFile::Read(void* buffer, uint32_t count, uint32_t& countRead)
{
    uint8_t* const out = static_cast<uint8_t*>(buffer);
    countRead = 0;
    for (;;) {
        const uint32_t taken = std::min(m_remaining, count - countRead);
        if (taken > 0)
            memcpy(out + countRead, m_buffer + m_consumed, taken);
        m_consumed += taken;
        m_remaining -= taken;
        countRead += taken;
        const uint32_t wanted = count - countRead;
        if (wanted == 0)
            return true;

        m_systemPosition = kUnset;
        EmptyBuffer();
        const bool isDirect = wanted > kBufferSize;
        DWORD got = 0;
        if (!ReadFile(m_handle, isDirect ? out + countRead : m_buffer, isDirect ? wanted : kBufferSize, &got, nullptr))
            return countRead > 0;
        if (isDirect) {
            countRead += got;
            return true;
        }
        if (got == 0)
            return true;
        m_remaining = got;
    }
}

// ---- Writing

bool PlatformFile::WriteBytes(const void* bytes, uint32_t count)
{
    DWORD written = 0;
    m_systemPosition = kUnset;
    return WriteFile(m_handle, bytes, count, &written, nullptr) && written == count;
}

bool PlatformFile::Write(const void* bytes, uint32_t count)
{
    int64_t position;
    if (!Tell(position))
        return false;
    EmptyBuffer();
    return MoveTo(position, FILE_BEGIN) && WriteBytes(bytes, count);
}

bool PlatformFile::Append(const void* bytes, uint32_t count)
{
    EmptyBuffer();
    return MoveTo(0, FILE_END) && WriteBytes(bytes, count);
}
