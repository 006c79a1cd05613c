#include "config/SettingsStore.h"

#include "host/runtime/PlatformFileSystem.h"

#include "windows.h"

#include <cstring>

static constexpr char kFileName[] = "settings.dat";

namespace {

// Held while one value is replaced. A program that died with it left a whole file.
class SettingsMutex {
public:
    SettingsMutex()
        : m_mutex(CreateMutexA(nullptr, FALSE, "OrvexZyrelPlayerSettings"))
    {
        constexpr DWORD kPatienceMs = 5000;
        const DWORD result = m_mutex ? WaitForSingleObject(m_mutex, kPatienceMs) : WAIT_FAILED;
        m_isHeld = result == WAIT_OBJECT_0 || result == WAIT_ABANDONED;
    }
    ~SettingsMutex()
    {
        if (m_isHeld)
            ReleaseMutex(m_mutex);
        if (m_mutex)
            CloseHandle(m_mutex);
    }
    SettingsMutex(const SettingsMutex&) = delete;
    SettingsMutex& operator=(const SettingsMutex&) = delete;
    explicit operator bool() const { return m_isHeld; }

private:
    const HANDLE m_mutex;
    bool m_isHeld;
};

bool FindFile(PlatformFileSystem& files, ZyrelFileString& path)
{
    if (!files.PlayerFolder(path))
        return false;
    path.AppendPath(kFileName);
    return true;
}

} // namespace

// False when there is a file that can't be read: it must not be replaced then.
bool SettingsStore::Load()
{
    ZyrelFileString path;
    m_isLoaded = true;
    if (!FindFile(m_files, path))
        return false;
    if (m_files.IsMissing(path)) {
        m_text.Clear();
        return true;
    }
    uint32_t size;
    uint8_t* text = m_files.ReadFileContents(path, size);
    if (!text)
        return false;
    m_text.Parse(reinterpret_cast<const char*>(text), size);
    FixedFree(text);
    return true;
}

bool SettingsStore::Save()
{
    ZyrelFileString path, folder;
    if (!FindFile(m_files, path) || !m_files.PlayerFolder(folder) || !m_files.MakeDirectory(folder))
        return false;
    if (!m_isClean)
        DeleteRemains();
    m_isClean = true;
    CharString text;
    m_text.Write(text);
    return m_files.ReplaceFileContents(path, text.Text(), uint32_t(text.Length()));
}

void SettingsStore::DeleteRemains()
{
    ZyrelFileString folder;
    DirEntry entry;
    m_files.PlayerFolder(folder);
    PlatformDirFinder* finder = m_files.FindFirstMatching("settings.dat.*.tmp", folder, entry);
    for (bool found = finder != nullptr; found; found = m_files.FindNextEntry(finder, entry)) {
        ZyrelFileString path = folder;
        path.AppendPath(entry.name);
        m_files.DeleteFilePath(path);
    }
    m_files.EndFind(finder);
}

const char* SettingsStore::Find(const char* site, const char* name)
{
    if (!m_isLoaded)
        Load();
    return m_text.Find(site, name);
}

bool SettingsStore::Set(const char* site, const char* name, const char* value)
{
    const SettingsMutex mutex;
    const bool mayReplace = mutex && Load();
    const char* kept = m_text.Find(site, name);
    if (kept && strcmp(kept, value) == 0)
        return true;
    return m_text.Set(site, name, value) && mayReplace && Save();
}
