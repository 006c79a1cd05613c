#include "host/Projector.h"

#include "runtime/PlatformFileSystem.h"

#include <algorithm>
#include <cstring>

namespace {

struct Trailer {
    static constexpr uint32_t kMagic = 0xfa123456;

    uint32_t magic;
    uint32_t length;

    // Shorter than a header, or longer than the file or any movie: chance made these bytes.
    bool Fits(int64_t start) const
    {
        constexpr uint32_t kLeastMovie = 8;
        return magic == kMagic && length >= kLeastMovie && length <= INT32_MAX && int64_t(length) <= start;
    }
};

bool ReadAt(HANDLE file, int64_t position, void* out, DWORD count, DWORD& read)
{
    LARGE_INTEGER place;
    place.QuadPart = position;
    return SetFilePointerEx(file, place, nullptr, FILE_BEGIN) && ReadFile(file, out, count, &read, nullptr);
}

// Answers where the trailer begins, -1 without one. Bytes may follow it, but not many.
int64_t FindTrailer(HANDLE file, bool atEndOnly, Trailer& trailer)
{
    constexpr int kStep = 1016, kSteps = 20, kBlock = 1024; // blocks overlap by a trailer
    LARGE_INTEGER size;
    DWORD read = 0;
    if (!GetFileSizeEx(file, &size) || size.QuadPart < int64_t(sizeof trailer))
        return -1;
    const int64_t last = size.QuadPart - int64_t(sizeof trailer);
    if (ReadAt(file, last, &trailer, sizeof trailer, read) && read == sizeof trailer && trailer.Fits(last))
        return last;
    for (int i = 1; i <= kSteps && !atEndOnly && int64_t(i) * kStep <= size.QuadPart; i++) {
        uint8_t block[kBlock];
        const int64_t start = size.QuadPart - int64_t(i) * kStep;
        if (!ReadAt(file, start, block, kBlock, read))
            return -1;
        for (int64_t position = 0; position + int64_t(sizeof trailer) <= int64_t(read); position++) {
            memcpy(&trailer, block + position, sizeof trailer);
            if (trailer.Fits(start + position))
                return start + position;
        }
    }
    return -1;
}

bool WriteAll(HANDLE file, const void* bytes, size_t count)
{
    DWORD written = 0;
    return WriteFile(file, bytes, DWORD(count), &written, nullptr) && written == count;
}

// The body is unpacked, whatever its header says.
bool WriteMovie(HANDLE file, const uint8_t* movie, int length)
{
    uint8_t header[8];
    memcpy(header, movie, sizeof header);
    header[0] = 'F';
    memcpy(header + 4, &length, 4);
    const Trailer trailer = { Trailer::kMagic, uint32_t(length) };
    return WriteAll(file, header, sizeof header)
        && WriteAll(file, movie + sizeof header, size_t(length) - sizeof header)
        && WriteAll(file, &trailer, sizeof trailer) && SetEndOfFile(file);
}

} // namespace

ProjectorReader::~ProjectorReader()
{
    if (m_file != INVALID_HANDLE_VALUE)
        CloseHandle(m_file);
}

bool ProjectorReader::Open()
{
    ZyrelFileString program;
    return GetModulePath(nullptr, program) && Open(program.GetUTF16());
}

bool ProjectorReader::Open(const char16_t* program)
{
    m_file = CreateFileW(program, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr);
    if (m_file == INVALID_HANDLE_VALUE)
        return false;
    Trailer trailer;
    const int64_t end = FindTrailer(m_file, false, trailer);
    LARGE_INTEGER start;
    start.QuadPart = end - int64_t(trailer.length);
    if (end < 0 || !SetFilePointerEx(m_file, start, nullptr, FILE_BEGIN))
        return false;
    m_length = m_left = trailer.length;
    return true;
}

int ProjectorReader::Read(uint8_t* out, int count)
{
    DWORD read = 0;
    const DWORD wanted = std::min<DWORD>(DWORD(count), m_left);
    if (wanted == 0 || !ReadFile(m_file, out, wanted, &read, nullptr))
        return 0;
    m_left -= read;
    return int(read);
}

bool WriteProjector(const char* fileName, const uint8_t* movie, int length)
{
    ZyrelFileString program;
    return GetModulePath(nullptr, program)
        && WriteProjector(program.GetUTF16(), ZyrelFileString(fileName).GetUTF16(), movie, length);
}

bool WriteProjector(const char16_t* program, const char16_t* fileName, const uint8_t* movie, int length)
{
    if (!CopyFileW(program, fileName, FALSE))
        return false;
    SetFileAttributesW(fileName, GetFileAttributesW(fileName) & ~DWORD(FILE_ATTRIBUTE_READONLY));
    const HANDLE file = CreateFileW(
        fileName, GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
    bool done = false;
    if (file != INVALID_HANDLE_VALUE) {
        Trailer trailer;
        const int64_t old = FindTrailer(file, true, trailer);
        LARGE_INTEGER end;
        end.QuadPart = old < 0 ? 0 : old - int64_t(trailer.length);
        done = SetFilePointerEx(file, end, nullptr, old < 0 ? FILE_END : FILE_BEGIN) && WriteMovie(file, movie, length);
        CloseHandle(file);
    }
    if (!done)
        DeleteFileW(fileName);
    return done;
}
