#include "host/runtime/FileReplacement.h"

#include "host/runtime/PlatformFileSystem.h"
#include "host/runtime/PlayerTrace.h"
#include "host/runtime/ProcessUse.h"
#include "host/runtime/SystemTables.h"

#include "windows.h"

#include <atomic>
#include <cstdio>
#include <string_view>

FileReplacement::FileReplacement(PlatformFileSystem& files, const ZyrelFileString& path)
    : m_files(files)
    , m_path(path)
{
}

FileReplacement::~FileReplacement()
{
    if (m_file)
        CloseHandle(m_file);
    if (m_isBeside)
        m_files.paths.system->Delete(LongPathForm(m_beside).Text());
}

bool FileReplacement::Write(const void* bytes, uint32_t count)
{
    if (!NameEndsCleanly(m_path) || !m_files.MayWrite(m_path, true)) {
        PlayerTrace("Assert: %s\n", m_path.GetUTF8());
        return false;
    }
    static std::atomic<uint32_t> s_count; // several may be made for one file
    CharString beside;
    beside.Format("%s.%u.%u.tmp", m_path.GetUTF8(), GetCurrentProcessId(), ++s_count);
    m_beside = ZyrelFileString(beside.Text());
    const HANDLE file = m_files.OpenForWriting(m_beside, PlatformFileSystem::kCreate);
    if (file == INVALID_HANDLE_VALUE)
        return false;
    m_file = file;
    m_size = count;
    m_isBeside = true;
    DWORD written = 0;
    return WriteFile(file, bytes, count, &written, nullptr) && written == count;
}

bool FileReplacement::IsLeftover(const ZyrelFileString& path)
{
    const std::string_view text = path.GetUTF8();
    size_t start = text.size();
    for (int i = 0; i < 3 && start != text.npos; i++)
        start = start ? text.rfind('.', start - 1) : text.npos;
    uint32_t process = 0, count = 0;
    int length = 0;
    return start != text.npos && sscanf(text.data() + start, ".%u.%u.tmp%n", &process, &count, &length) == 2
        && length > 0 && !IsProcessRunning(process);
}

bool FileReplacement::WaitForDisk()
{
    m_isOnDisk = m_file && FlushFileBuffers(m_file);
    if (m_file)
        CloseHandle(m_file); // which may take as long
    m_file = nullptr;
    return m_isOnDisk;
}

namespace {

struct Waiting {
    std::span<FileReplacement* const> all;
    std::atomic<size_t> next = 0;
};

} // namespace

static DWORD WINAPI WaitForNext(void* data)
{
    auto& [all, next] = *static_cast<Waiting*>(data);
    for (size_t i; (i = next++) < all.size();)
        all[i]->WaitForDisk();
    return 0;
}

// The system writes at once what several threads wait for.
void FileReplacement::WaitForDisk(std::span<FileReplacement* const> all)
{
    constexpr size_t kMostThreads = 16;
    Waiting waiting { all };
    HANDLE threads[kMostThreads];
    size_t count = 0;
    while (count < kMostThreads && count + 1 < all.size()) {
        DWORD id;
        threads[count] = CreateThread(nullptr, 0, WaitForNext, &waiting, 0, &id);
        if (!threads[count])
            break;
        count++;
    }
    WaitForNext(&waiting);
    for (size_t i = 0; i < count; i++) {
        WaitForSingleObject(threads[i], INFINITE);
        CloseHandle(threads[i]);
    }
}

bool FileReplacement::TakePlace()
{
    if (!m_isOnDisk
        || !m_files.paths.system->Move(
            LongPathForm(m_beside).Text(), LongPathForm(m_path).Text(), MOVEFILE_REPLACE_EXISTING))
        return false;
    m_isBeside = m_isOnDisk = false;
    return true;
}
