#include "runtime/DownloadFileSink.h"

#include "runtime/PlatformFileSystem.h"
#include "runtime/SystemTables.h"

#include "windows.h"

#include <utility>

bool FileAppendWriter::Append(const void* bytes, uint32_t count)
{
    LARGE_INTEGER end = {};
    DWORD written = 0;
    return m_handle && SetFilePointerEx(m_handle, end, nullptr, FILE_END)
        && WriteFile(m_handle, bytes, count, &written, nullptr) && written == count;
}

void FileAppendWriter::Close()
{
    if (m_handle)
        CloseHandle(std::exchange(m_handle, nullptr));
}

FileAppendWriter* DownloadFileSink::Open(PlatformFileSystem& files)
{
    constexpr int kNames = 10000;
    ZyrelFileString folder = m_finalPath;
    const bool hasFolder = folder.SplitPath();
    for (int i = 0; i < kNames; i++) {
        CharString name;
        name.Format("ZyrelTmp%d.tmp", i);
        ZyrelFileString path = hasFolder ? folder : ZyrelFileString(name.Text());
        if (hasFolder)
            path.AppendPath(name.Text());
        const HANDLE file = files.paths.system->OpenFile(
            LongPathForm(path).Text(), GENERIC_WRITE, FILE_SHARE_READ, CREATE_NEW, FILE_FLAG_RANDOM_ACCESS);
        if (file != INVALID_HANDLE_VALUE) {
            m_temporaryPath = path;
            return new FileAppendWriter(file);
        }
        if (GetLastError() != ERROR_FILE_EXISTS)
            return nullptr;
    }
    return nullptr;
}

// Some disks say only now that they are full.
static bool FlushToDisk(const ZyrelFileString& path)
{
    const HANDLE file = CreateFileW(LongPathForm(path).Text(), GENERIC_WRITE, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
        FILE_ATTRIBUTE_NORMAL, nullptr);
    const bool isFlushed = file != INVALID_HANDLE_VALUE && FlushFileBuffers(file);
    if (file != INVALID_HANDLE_VALUE)
        CloseHandle(file);
    return isFlushed;
}

bool DownloadFileSink::Commit(FileSinkListener* listener, const char* firstText, const char* secondText)
{
    m_finalPath.RemoveTrailingChar('.');
    if (m_temporaryPath.IsEmpty() || !FlushToDisk(m_temporaryPath)
        || !MoveFileExW(
            LongPathForm(m_temporaryPath).Text(), LongPathForm(m_finalPath).Text(), MOVEFILE_REPLACE_EXISTING)) {
        Abort();
        return false;
    }
    m_temporaryPath.SetEmpty();
    if (listener)
        listener->OnFileCommitted(m_finalPath, firstText ? firstText : "", secondText ? secondText : "", 1);
    return true;
}

void DownloadFileSink::Abort()
{
    if (!m_temporaryPath.IsEmpty())
        DeleteFileW(LongPathForm(m_temporaryPath).Text());
    m_temporaryPath.SetEmpty();
}
