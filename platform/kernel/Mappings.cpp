#include "platform/kernel/Files.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/SharedFile.h"

#include <cerrno>
#include <fcntl.h>
#include <map>
#include <memory>
#include <mutex>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

class MappingObject : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Mapping;

    // Takes the descriptor over.
    MappingObject(int descriptor, bool isWritable)
        : HandleObject(kKind)
        , m_descriptor(descriptor)
        , m_isWritable(isWritable)
    {
    }
    MappingObject(std::unique_ptr<SharedFile> file)
        : HandleObject(kKind)
        , m_file(std::move(file))
        , m_descriptor(m_file->Descriptor())
        , m_isWritable(true)
    {
    }
    ~MappingObject() override
    {
        if (!m_file)
            close(m_descriptor);
    }

    int Descriptor() const { return m_descriptor; }
    bool IsWritable() const { return m_isWritable; }

private:
    const std::unique_ptr<SharedFile> m_file; // of one with a name
    const int m_descriptor;
    const bool m_isWritable;
};

// A view keeps its mapping, and so its name, alive.
struct View {
    size_t size;
    ObjectRef<MappingObject> mapping;
};

struct Views {
    std::mutex lock;
    std::map<const void*, View> byAddress;
};

Views& AllViews()
{
    static Views* views = new Views;
    return *views;
}

HANDLE Fail(DWORD error)
{
    SetLastError(error);
    return nullptr;
}

// The system ends a program that writes to mapped memory for which a full disk has no room, so the room is
// taken before.
int GrowTo(int descriptor, uint64_t size)
{
    return posix_fallocate(descriptor, 0, off_t(size));
}

HANDLE MapFile(HANDLE file, bool isWritable, uint64_t size)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    if (!object)
        return nullptr;
    struct stat status;
    if (fstat(object->Descriptor(), &status) != 0 || (size == 0 && status.st_size == 0))
        return Fail(ERROR_INVALID_PARAMETER);
    if (const int error = isWritable && size > uint64_t(status.st_size) ? GrowTo(object->Descriptor(), size) : 0)
        return Fail(FileError(error));
    const int descriptor = fcntl(object->Descriptor(), F_DUPFD_CLOEXEC, 0);
    return descriptor < 0 ? Fail(FileError(errno)) : AddHandle(new MappingObject(descriptor, isWritable));
}

HANDLE MapMemory(uint64_t size, LPCSTR name)
{
    if (size == 0 || size > uint64_t(1) << 40)
        return Fail(ERROR_INVALID_PARAMETER);
    if (!name) {
        const int descriptor = memfd_create("mapping", MFD_CLOEXEC);
        if (descriptor < 0 || ftruncate(descriptor, off_t(size)) != 0) {
            const DWORD error = FileError(errno);
            if (descriptor >= 0)
                close(descriptor);
            return Fail(error);
        }
        return AddHandle(new MappingObject(descriptor, true));
    }
    auto file = std::make_unique<SharedFile>("mapping-", name);
    if (!file->IsOpen())
        return Fail(ERROR_ACCESS_DENIED);
    const bool isNew = file->IsNew();
    struct stat status;
    // The first opener may have been killed before it gave the memory its size.
    const bool isEmpty = fstat(file->Descriptor(), &status) == 0 && status.st_size == 0;
    if (const int error = isEmpty ? GrowTo(file->Descriptor(), size) : 0)
        return Fail(FileError(error));
    file->Publish();
    const HANDLE handle = AddHandle(new MappingObject(std::move(file)));
    if (handle)
        SetLastError(isNew ? ERROR_SUCCESS : ERROR_ALREADY_EXISTS);
    return handle;
}

} // namespace

HANDLE WINAPI CreateFileMappingA(
    HANDLE file, LPSECURITY_ATTRIBUTES, DWORD protect, DWORD sizeHigh, DWORD sizeLow, LPCSTR name)
{
    const uint64_t size = uint64_t(sizeHigh) << 32 | sizeLow;
    SetLastError(ERROR_SUCCESS);
    return file == INVALID_HANDLE_VALUE ? MapMemory(size, name) : MapFile(file, protect == PAGE_READWRITE, size);
}

HANDLE WINAPI OpenFileMappingA(DWORD, BOOL, LPCSTR name)
{
    auto file = std::make_unique<SharedFile>("mapping-", name, SharedFile::Open::Existing);
    if (!file->IsOpen())
        return Fail(ERROR_FILE_NOT_FOUND);
    return AddHandle(new MappingObject(std::move(file)));
}

LPVOID WINAPI MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size)
{
    const ObjectRef<MappingObject> object = FindObject<MappingObject>(mapping);
    struct stat status;
    if (!object)
        return nullptr;
    const uint64_t offset = uint64_t(offsetHigh) << 32 | offsetLow;
    const bool writes = access & FILE_MAP_WRITE;
    // Memory behind the end of the file could be touched only once.
    if (fstat(object->Descriptor(), &status) != 0 || offset % 0x10000 != 0 || offset >= uint64_t(status.st_size)
        || size > uint64_t(status.st_size) - offset)
        return Fail(ERROR_INVALID_PARAMETER);
    if (writes && !object->IsWritable())
        return Fail(ERROR_ACCESS_DENIED);
    if (size == 0)
        size = size_t(status.st_size) - offset;
    void* address = mmap(
        nullptr, size, writes ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED, object->Descriptor(), off_t(offset));
    if (address == MAP_FAILED)
        return Fail(FileError(errno));
    Views& views = AllViews();
    std::lock_guard hold(views.lock);
    views.byAddress[address] = { size, object };
    return address;
}

BOOL WINAPI UnmapViewOfFile(LPCVOID address)
{
    Views& views = AllViews();
    View view;
    {
        std::lock_guard hold(views.lock);
        const auto found = views.byAddress.find(address);
        if (found == views.byAddress.end()) {
            SetLastError(ERROR_INVALID_ADDRESS);
            return FALSE;
        }
        view = std::move(found->second);
        views.byAddress.erase(found);
    }
    munmap(const_cast<void*>(address), view.size);
    return TRUE;
}
