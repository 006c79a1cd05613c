#include "platform/kernel/Files.h"

#include "platform/kernel/Folders.h"
#include "platform/kernel/NamedPipes.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"

#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace {

constexpr int64_t kSecondsFrom1601To1970 = 11644473600;

BOOL Fail(DWORD error)
{
    SetLastError(error);
    return FALSE;
}

FileFacts Describe(const struct statx& status)
{
    FileFacts facts {};
    if (!(status.stx_mode & S_IWUSR))
        facts.attributes |= FILE_ATTRIBUTE_READONLY;
    if (S_ISDIR(status.stx_mode))
        facts.attributes |= FILE_ATTRIBUTE_DIRECTORY;
    if (facts.attributes == 0)
        facts.attributes = FILE_ATTRIBUTE_NORMAL;
    const auto time = [](const statx_timestamp& t) { return ToFileTime(t.tv_sec, t.tv_nsec); };
    // Not every file system keeps the time of creation.
    facts.created = time(status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime);
    facts.accessed = time(status.stx_atime);
    facts.written = time(status.stx_mtime);
    facts.size = S_ISDIR(status.stx_mode) ? 0 : status.stx_size;
    facts.index = status.stx_ino;
    facts.device = DWORD(makedev(status.stx_dev_major, status.stx_dev_minor));
    facts.links = status.stx_nlink;
    return facts;
}

// What an open for writing, a replacement or a deletion of the file would end with;
// 0 when it may go on. The system lets an administrator write to any file.
DWORD WriteRefusal(const struct stat& status)
{
    if (S_ISDIR(status.st_mode) || !(status.st_mode & S_IWUSR))
        return ERROR_ACCESS_DENIED;
    return IsRunningProgram(status) ? ERROR_SHARING_VIOLATION : ERROR_SUCCESS;
}

struct OpenRequest {
    std::string path;
    int access; // O_RDONLY, O_WRONLY, O_RDWR or O_PATH
    bool writes;
    bool acceptsFolders;
    int flags;
    mode_t mode;
};

bool ReadRequest(LPCWSTR path, DWORD access, DWORD flags, OpenRequest& request)
{
    request.path = NativePath(path);
    if (request.path.empty())
        return false;
    const bool reads = access & (GENERIC_READ | FILE_READ_DATA);
    request.writes = access & (GENERIC_WRITE | FILE_WRITE_DATA);
    request.access = request.writes ? (reads ? O_RDWR : O_WRONLY) : reads ? O_RDONLY : O_PATH;
    request.acceptsFolders = flags & FILE_FLAG_BACKUP_SEMANTICS || request.access == O_PATH;
    request.flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK | (flags & FILE_FLAG_WRITE_THROUGH ? O_DSYNC : 0)
        | (flags & FILE_FLAG_OPEN_REPARSE_POINT ? O_NOFOLLOW : 0);
    const bool isProgram
        = request.path.size() > 4 && EqualIgnoringCase(request.path.substr(request.path.size() - 4), ".exe");
    request.mode = isProgram ? 0777 : 0666;
    return true;
}

int FailOpen(DWORD error)
{
    SetLastError(error);
    return -1;
}

// What only exists behind a name (a device, pipe or socket) is never opened: that alone can do things.
bool IsFileOrFolder(const OpenRequest& request, const struct stat& status)
{
    return S_ISREG(status.st_mode) || (S_ISDIR(status.st_mode) && request.acceptsFolders);
}

int OpenExisting(const OpenRequest& request, const struct stat& status, bool empties)
{
    if (!IsFileOrFolder(request, status) || (empties && !request.writes))
        return FailOpen(ERROR_ACCESS_DENIED);
    if (const DWORD error = request.writes ? WriteRefusal(status) : DWORD(ERROR_SUCCESS))
        return FailOpen(error);
    const int file = open(request.path.c_str(), request.access | request.flags);
    if (file < 0)
        return FailOpen(PathError(errno, request.path));
    struct stat opened;
    DWORD error = ERROR_SUCCESS;
    if (fstat(file, &opened) != 0 || !IsFileOrFolder(request, opened))
        error = ERROR_ACCESS_DENIED;
    else if (empties && ftruncate(file, 0) != 0)
        error = FileError(errno);
    if (!error)
        return file;
    close(file);
    return FailOpen(error);
}

// -1 with the last error set.
int OpenFile(const OpenRequest& request, DWORD disposition)
{
    const bool creates = disposition == CREATE_NEW || disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS;
    struct stat status;
    if (creates && stat(request.path.c_str(), &status) != 0 && errno == ENOENT) {
        // Its facts alone need no right to the content, but making a file does.
        const int access = request.access == O_PATH ? O_RDONLY : request.access;
        const mode_t mode = IsForUserAlone(request.path) ? request.mode & 0700 : request.mode;
        const int file = open(request.path.c_str(), access | request.flags | O_CREAT | O_EXCL, mode);
        if (file >= 0) {
            SetLastError(ERROR_SUCCESS);
            return file;
        }
        if (errno != EEXIST) // else another thread or program was faster
            return FailOpen(PathError(errno, request.path));
    }
    if (stat(request.path.c_str(), &status) != 0)
        return FailOpen(PathError(errno, request.path));
    if (disposition == CREATE_NEW)
        return FailOpen(ERROR_FILE_EXISTS);
    const int file = OpenExisting(request, status, disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING);
    if (file >= 0)
        SetLastError(creates ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    return file;
}

BOOL FillAttributeData(const FileFacts& facts, WIN32_FILE_ATTRIBUTE_DATA& data)
{
    data = { facts.attributes, facts.created, facts.accessed, facts.written, DWORD(facts.size >> 32),
        DWORD(facts.size) };
    return TRUE;
}

} // namespace

bool IsRunningProgram(const struct stat& status)
{
    struct stat program;
    return stat("/proc/self/exe", &program) == 0 && program.st_dev == status.st_dev && program.st_ino == status.st_ino;
}

static bool HasName(int file)
{
    struct stat status;
    return fstat(file, &status) == 0 && status.st_nlink > 0;
}

FileObject::FileObject(int descriptor)
    : HandleObject(kKind)
    , m_descriptor(descriptor)
    , m_hasName(HasName(descriptor))
{
}

FileObject::~FileObject()
{
    close(m_descriptor);
}

bool FileObject::IsLost() const
{
    return m_hasName && !HasName(m_descriptor);
}

FILETIME ToFileTime(int64_t seconds, uint32_t nanoseconds)
{
    const uint64_t time = uint64_t(seconds + kSecondsFrom1601To1970) * 10'000'000 + nanoseconds / 100;
    return { DWORD(time), DWORD(time >> 32) };
}

bool GetFileFacts(int folderDescriptor, const char* name, FileFacts& facts)
{
    constexpr unsigned kWanted = STATX_BASIC_STATS | STATX_BTIME;
    struct statx status;
    const int emptyPath = *name ? 0 : AT_EMPTY_PATH;
    if (statx(folderDescriptor, name, emptyPath, kWanted, &status) != 0
        && (errno != ENOENT || statx(folderDescriptor, name, AT_SYMLINK_NOFOLLOW, kWanted, &status) != 0))
        return false;
    facts = Describe(status);
    return true;
}

bool GetFileFacts(const std::string& nativePath, FileFacts& facts)
{
    return GetFileFacts(AT_FDCWD, nativePath.c_str(), facts);
}

// The one descriptor that the program has gives a new file to its owner alone.
HANDLE WINAPI CreateFileW(
    LPCWSTR path, DWORD access, DWORD, LPSECURITY_ATTRIBUTES security, DWORD disposition, DWORD flags, HANDLE)
{
    OpenRequest request;
    if (IsPipeName(View(path)))
        return OpenPipe(View(path));
    if (disposition < CREATE_NEW || disposition > TRUNCATE_EXISTING) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return INVALID_HANDLE_VALUE;
    }
    if (!ReadRequest(path, access, flags, request))
        return INVALID_HANDLE_VALUE;
    if (security && security->lpSecurityDescriptor)
        request.mode = 0600;
    const int file = OpenFile(request, disposition);
    if (file < 0)
        return INVALID_HANDLE_VALUE;
    if (flags & FILE_FLAG_DELETE_ON_CLOSE)
        unlink(request.path.c_str());
    const HANDLE handle = AddHandle(new FileObject(file));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

HANDLE WINAPI CreateFileA(LPCSTR path, DWORD access, DWORD share, LPSECURITY_ATTRIBUTES security, DWORD disposition,
    DWORD flags, HANDLE templateFile)
{
    return CreateFileW(ToUtf16(path).c_str(), access, share, security, disposition, flags, templateFile);
}

BOOL WINAPI ReadFile(HANDLE file, LPVOID buffer, DWORD size, LPDWORD sizeRead, OVERLAPPED*)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    DWORD done = 0;
    ssize_t count = 0;
    while (object && done < size) {
        count = read(object->Descriptor(), static_cast<char*>(buffer) + done, size - done);
        if (count <= 0)
            break;
        done += DWORD(count);
    }
    if (sizeRead)
        *sizeRead = done;
    if (!object)
        return FALSE;
    return count < 0 && done == 0 ? Fail(FileError(errno)) : TRUE;
}

BOOL WINAPI WriteFile(HANDLE file, LPCVOID buffer, DWORD size, LPDWORD sizeWritten, OVERLAPPED*)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    DWORD done = 0;
    ssize_t count = 0;
    const bool isLost = object && object->IsLost(); // nobody would ever find what is written
    while (object && !isLost && done < size) {
        count = write(object->Descriptor(), static_cast<const char*>(buffer) + done, size - done);
        if (count <= 0)
            break;
        done += DWORD(count);
    }
    if (sizeWritten)
        *sizeWritten = done;
    if (!object)
        return FALSE;
    if (isLost)
        return Fail(ERROR_FILE_NOT_FOUND);
    return done < size ? Fail(FileError(errno)) : TRUE;
}

BOOL WINAPI SetFilePointerEx(HANDLE file, LARGE_INTEGER distance, PLARGE_INTEGER position, DWORD origin)
{
    static_assert(FILE_BEGIN == SEEK_SET && FILE_CURRENT == SEEK_CUR && FILE_END == SEEK_END);
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    if (!object)
        return FALSE;
    if (origin > FILE_END)
        return Fail(ERROR_INVALID_PARAMETER);
    const off_t result = lseek(object->Descriptor(), distance.QuadPart, int(origin));
    if (result < 0)
        return Fail(errno == EINVAL ? ERROR_NEGATIVE_SEEK : FileError(errno));
    if (position)
        position->QuadPart = result;
    return TRUE;
}

DWORD WINAPI SetFilePointer(HANDLE file, LONG distance, PLONG distanceHigh, DWORD origin)
{
    LARGE_INTEGER wanted;
    wanted.QuadPart = distance;
    if (distanceHigh)
        wanted.QuadPart = int64_t(uint64_t(DWORD(*distanceHigh)) << 32 | DWORD(distance));
    LARGE_INTEGER position;
    if (!SetFilePointerEx(file, wanted, &position, origin))
        return INVALID_SET_FILE_POINTER;
    if (distanceHigh)
        *distanceHigh = position.HighPart;
    SetLastError(ERROR_SUCCESS); // the low word may look like a failure
    return position.LowPart;
}

BOOL WINAPI GetFileSizeEx(HANDLE file, PLARGE_INTEGER size)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    FileFacts facts;
    if (!object)
        return FALSE;
    if (!GetFileFacts(object->Descriptor(), "", facts))
        return Fail(FileError(errno));
    size->QuadPart = LONGLONG(facts.size);
    return TRUE;
}

DWORD WINAPI GetFileSize(HANDLE file, LPDWORD sizeHigh)
{
    LARGE_INTEGER size;
    if (!GetFileSizeEx(file, &size))
        return INVALID_FILE_SIZE;
    if (sizeHigh)
        *sizeHigh = DWORD(size.HighPart);
    SetLastError(ERROR_SUCCESS);
    return size.LowPart;
}

BOOL WINAPI SetEndOfFile(HANDLE file)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    if (!object)
        return FALSE;
    const off_t position = lseek(object->Descriptor(), 0, SEEK_CUR);
    return position >= 0 && ftruncate(object->Descriptor(), position) == 0 ? TRUE : Fail(FileError(errno));
}

BOOL WINAPI FlushFileBuffers(HANDLE file)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    if (!object)
        return FALSE;
    return fsync(object->Descriptor()) == 0 ? TRUE : Fail(FileError(errno));
}

BOOL WINAPI GetFileInformationByHandle(HANDLE file, LPBY_HANDLE_FILE_INFORMATION information)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    FileFacts facts;
    if (!object)
        return FALSE;
    if (!GetFileFacts(object->Descriptor(), "", facts))
        return Fail(FileError(errno));
    *information = { facts.attributes, facts.created, facts.accessed, facts.written, facts.device,
        DWORD(facts.size >> 32), DWORD(facts.size), facts.links, DWORD(facts.index >> 32), DWORD(facts.index) };
    return TRUE;
}

DWORD WINAPI GetFinalPathNameByHandleW(HANDLE file, LPWSTR path, DWORD size, DWORD)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    if (!object)
        return 0;
    char target[PATH_MAX];
    const std::string link = "/proc/self/fd/" + std::to_string(object->Descriptor());
    const ssize_t length = readlink(link.c_str(), target, sizeof target);
    if (length < 0) {
        SetLastError(FileError(errno));
        return 0;
    }
    return CopyOut(FromNativePath({ target, size_t(length) }), path, size);
}

DWORD WINAPI GetFileAttributesW(LPCWSTR path)
{
    const std::string native = NativePath(path);
    FileFacts facts;
    if (native.empty())
        return INVALID_FILE_ATTRIBUTES;
    if (GetFileFacts(native, facts))
        return facts.attributes;
    SetLastError(PathError(errno, native));
    return INVALID_FILE_ATTRIBUTES;
}

DWORD WINAPI GetFileAttributesA(LPCSTR path)
{
    return GetFileAttributesW(ToUtf16(path).c_str());
}

BOOL WINAPI GetFileAttributesExW(LPCWSTR path, GET_FILEEX_INFO_LEVELS, LPVOID information)
{
    const std::string native = NativePath(path);
    FileFacts facts;
    if (native.empty())
        return FALSE;
    if (!GetFileFacts(native, facts))
        return Fail(PathError(errno, native));
    return FillAttributeData(facts, *static_cast<WIN32_FILE_ATTRIBUTE_DATA*>(information));
}

BOOL WINAPI SetFileAttributesW(LPCWSTR path, DWORD attributes)
{
    const std::string native = NativePath(path);
    struct stat status;
    if (native.empty())
        return FALSE;
    if (stat(native.c_str(), &status) != 0)
        return Fail(PathError(errno, native));
    // In a read-only folder nothing could be made any more, which is not what is meant.
    if (S_ISDIR(status.st_mode))
        return TRUE;
    constexpr mode_t kWriteBits = S_IWUSR | S_IWGRP | S_IWOTH;
    mode_t mode = status.st_mode & 07777;
    mode = attributes & FILE_ATTRIBUTE_READONLY ? mode & ~kWriteBits : mode | S_IWUSR;
    return chmod(native.c_str(), mode) == 0 ? TRUE : Fail(PathError(errno, native));
}
