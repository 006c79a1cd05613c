#include "platform/kernel/FileCopy.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

class Descriptor {
public:
    explicit Descriptor(int number)
        : m_number(number)
    {
    }
    ~Descriptor()
    {
        if (m_number >= 0)
            close(m_number);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    int Number() const { return m_number; }
    bool IsOpen() const { return m_number >= 0; }

private:
    const int m_number;
};

bool WriteAll(int file, const char* data, size_t size)
{
    while (size > 0) {
        const ssize_t count = write(file, data, size);
        if (count <= 0)
            return false;
        data += count;
        size -= size_t(count);
    }
    return true;
}

int CopyBytes(int from, int to)
{
    // The file system may share the blocks or copy them by itself.
    ssize_t count;
    while ((count = copy_file_range(from, nullptr, to, nullptr, size_t(1) << 30, 0)) > 0) { }
    if (count == 0 && lseek(from, 0, SEEK_CUR) > 0)
        return 0;
    // Not between these two, or not a real file (one of /proc has no length).
    char buffer[65536];
    while ((count = read(from, buffer, sizeof buffer)) > 0) {
        if (!WriteAll(to, buffer, size_t(count)))
            return errno;
    }
    return count < 0 ? errno : 0;
}

} // namespace

int CopyFileContent(const std::string& from, const std::string& to, CopyFlags flags)
{
    const Descriptor source(open(from.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK));
    struct stat status;
    if (!source.IsOpen() || fstat(source.Number(), &status) != 0)
        return errno;
    if (!S_ISREG(status.st_mode))
        return EACCES;

    // Somebody else may have put a link there since the place was chosen.
    const int create = O_CREAT | O_NOFOLLOW | (flags & CopyFlags::New ? O_EXCL : 0);
    const Descriptor target(open(to.c_str(), O_WRONLY | O_CLOEXEC | O_NOCTTY | O_NONBLOCK | create, 0600));
    struct stat existing;
    if (!target.IsOpen() || fstat(target.Number(), &existing) != 0)
        return errno;
    if (!S_ISREG(existing.st_mode))
        return EACCES;
    if (existing.st_dev == status.st_dev && existing.st_ino == status.st_ino)
        return EBUSY; // emptying the target would lose the content

    int error = ftruncate(target.Number(), 0) == 0 ? CopyBytes(source.Number(), target.Number()) : errno;
    if (error == 0 && fchmod(target.Number(), status.st_mode & 0777) != 0)
        error = errno;
    const timespec times[] = { status.st_atim, status.st_mtim };
    futimens(target.Number(), times);
    if (error == 0 && flags & CopyFlags::Flush && fsync(target.Number()) != 0)
        error = errno;
    if (error != 0)
        unlink(to.c_str());
    return error;
}
