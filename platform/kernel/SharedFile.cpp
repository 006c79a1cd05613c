#include "platform/kernel/SharedFile.h"

#include "platform/kernel/Folders.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

// Bytes that only locks ever touch, far behind any content.
constexpr off_t kOwnerByte = off_t(1) << 40;
constexpr off_t kOpenersByte = kOwnerByte + 1;

bool Lock(int file, int command, short type, off_t byte)
{
    struct flock lock { };
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = byte;
    lock.l_len = 1;
    return fcntl(file, command, &lock) == 0;
}

// Asks without taking a lock, which others could mistake for an opener's.
bool IsOpenElsewhere(int file)
{
    struct flock lock { };
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    lock.l_start = kOpenersByte;
    lock.l_len = 1;
    return fcntl(file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

// Any name makes a file name.
std::string EncodeName(const std::string& name)
{
    std::string encoded;
    for (const char c : name) {
        char digits[4];
        const bool isPlain = (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z');
        snprintf(digits, sizeof digits, isPlain ? "%c" : "%%%02x", isPlain ? c : static_cast<unsigned char>(c));
        encoded += digits;
    }
    return encoded;
}

} // namespace

SharedFile::SharedFile(const char* kind, const std::string& name, Open wanted)
    : m_path(SharedObjectsFolder() + "/" + kind + EncodeName(name))
{
    while (!TryOpen(wanted))
        close(m_descriptor);
}

// False when the last opener has deleted the file meanwhile.
bool SharedFile::TryOpen(Open wanted)
{
    const int create = wanted == Open::Any ? O_CREAT : 0;
    m_descriptor = open(m_path.c_str(), O_RDWR | create | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (m_descriptor < 0)
        return true;
    if (wanted == Open::Existing && !IsOpenElsewhere(m_descriptor)) {
        close(std::exchange(m_descriptor, -1));
        return true;
    }
    m_isNew = wanted == Open::Any && Lock(m_descriptor, F_OFD_SETLK, F_WRLCK, kOpenersByte)
        && ftruncate(m_descriptor, 0) == 0;
    if (!m_isNew) // waits while the first opener prepares it
        Lock(m_descriptor, F_OFD_SETLKW, F_RDLCK, kOpenersByte);
    return HasItsName();
}

bool SharedFile::HasItsName() const
{
    struct stat opened, named;
    if (stat(m_path.c_str(), &named) != 0)
        return errno != ENOENT;
    return fstat(m_descriptor, &opened) != 0 || opened.st_ino == named.st_ino;
}

// Else there would be a file for each name that anybody ever asked about.
SharedFile::~SharedFile()
{
    if (m_descriptor < 0)
        return;
    if (Lock(m_descriptor, F_OFD_SETLK, F_WRLCK, kOpenersByte) && HasItsName())
        unlink(m_path.c_str());
    close(m_descriptor);
}

void SharedFile::Publish()
{
    Lock(m_descriptor, F_OFD_SETLK, F_RDLCK, kOpenersByte);
}

// Some homes on networks have no locks: there nobody waits for ever.
bool SharedFile::TryOwn()
{
    return Lock(m_descriptor, F_OFD_SETLK, F_WRLCK, kOwnerByte) || (errno != EAGAIN && errno != EACCES);
}

void SharedFile::Disown()
{
    Lock(m_descriptor, F_OFD_SETLK, F_UNLCK, kOwnerByte);
}
