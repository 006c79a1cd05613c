#include "platform/kernel/SmallFile.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

bool WriteAll(int file, const std::string& content)
{
    for (size_t done = 0; done < content.size();) {
        const ssize_t count = write(file, content.data() + done, content.size() - done);
        if (count <= 0)
            return false;
        done += size_t(count);
    }
    return true;
}

} // namespace

std::optional<std::string> ReadSmallFile(const std::string& nativePath)
{
    const int file = open(nativePath.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY);
    if (file < 0)
        return errno == ENOENT || errno == ENOTDIR ? std::optional<std::string>("") : std::nullopt;
    struct stat status;
    std::string content;
    ssize_t count = -1;
    if (fstat(file, &status) == 0 && S_ISREG(status.st_mode)) {
        // Files of /proc say that they are empty, so each is read to its end.
        char buffer[16384];
        while ((count = read(file, buffer, sizeof buffer)) > 0 && content.size() <= kLargestSmallFile)
            content.append(buffer, size_t(count));
    }
    close(file);
    return count == 0 ? std::optional(std::move(content)) : std::nullopt;
}

bool ReplaceSmallFile(const std::string& nativePath, const std::string& content)
{
    std::string temporary = nativePath + ".XXXXXX";
    const int file = mkostemp(temporary.data(), O_CLOEXEC);
    if (file < 0)
        return false;
    // Its content must be on the disk before its name is, or a power cut leaves an empty file.
    const bool written = WriteAll(file, content) && fdatasync(file) == 0;
    close(file);
    if (written && rename(temporary.c_str(), nativePath.c_str()) == 0)
        return true;
    unlink(temporary.c_str());
    return false;
}
