// The operations of PlatformFileSystem that read and write files at once.

#include "host/runtime/FileReplacement.h"
#include "host/runtime/PlatformFileSystem.h"

uint8_t* PlatformFileSystem::ReadFileContents(const ZyrelFileString& path, uint32_t& size)
{
    constexpr int64_t kLargest = 256 * 1024 * 1024;
    size = 0;
    FileStream* file = OpenRead(path);
    if (!file)
        return nullptr;
    int64_t length = 0;
    uint32_t read = 0;
    uint8_t* bytes = nullptr;
    if (file->GetSize(length) && length <= kLargest)
        bytes = static_cast<uint8_t*>(FixedAlloc(size_t(length) + 2, kMayFail));
    if (bytes && file->Read(bytes, uint32_t(length), read) && read == uint32_t(length)) {
        bytes[length] = bytes[length + 1] = 0;
        size = read;
    } else {
        FixedFree(bytes);
        bytes = nullptr;
    }
    delete file;
    return bytes;
}

bool PlatformFileSystem::ReadFileIntoBuffer(const ZyrelFileString& path, void* buffer, uint32_t count)
{
    FileStream* file = OpenRead(path);
    uint32_t read = 0;
    const bool isWhole = file && file->Read(buffer, count, read) && read == count;
    delete file;
    return isWhole;
}

bool PlatformFileSystem::WriteFileContents(const ZyrelFileString& path, const void* bytes, uint32_t count, int mode)
{
    AppendSink* file = ZyrelFileOpenAppend(path, mode, true);
    const bool written = file && file->Append(bytes, count);
    delete file;
    return written;
}

bool PlatformFileSystem::ReplaceFileContents(const ZyrelFileString& path, const void* bytes, uint32_t count)
{
    FileReplacement file(*this, path);
    return file.Write(bytes, count) && file.WaitForDisk() && file.TakePlace();
}
