#include "platform/kernel/Registry.h"

#include "platform/kernel/DefaultApplications.h"
#include "platform/kernel/Folders.h"
#include "platform/kernel/Handles.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/RegistryText.h"
#include "platform/kernel/SmallFile.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <mutex>
#include <optional>
#include <sys/stat.h>
#include <vector>

namespace {

constexpr std::u16string_view kUser = u"HKEY_CURRENT_USER";
constexpr std::u16string_view kMachine = u"HKEY_LOCAL_MACHINE";
constexpr std::u16string_view kClasses = u"HKEY_CURRENT_USER\\Software\\Classes";

class KeyObject : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::RegistryKey;

    explicit KeyObject(std::u16string path)
        : HandleObject(kKind)
        , path(std::move(path))
    {
    }

    const std::u16string path;
};

// ---- the file

struct Identity {
    ino_t inode = 0;
    off_t size = 0;
    timespec written {};

    bool operator==(const Identity& other) const
    {
        return inode == other.inode && size == other.size && written.tv_sec == other.written.tv_sec
            && written.tv_nsec == other.written.tv_nsec;
    }
};

std::string RegistryPath()
{
    return ConfigFolder() + "/parlavo/registry";
}

// The content as last read. Every write replaces the file, so another identity
// means another content.
struct Cache {
    std::mutex lock;
    std::string path;
    Identity identity;
    RegistryKeys keys;
};

Cache& CachedRegistry()
{
    static Cache* cache = new Cache;
    return *cache;
}

// False when the file is there but cannot be read; the old content stays then.
bool Refresh(Cache& cache)
{
    const std::string path = RegistryPath();
    Identity identity;
    struct stat status;
    if (stat(path.c_str(), &status) == 0)
        identity = { status.st_ino, status.st_size, status.st_mtim };
    if (cache.path == path && cache.identity == identity)
        return true;
    const std::optional<std::string> text = ReadSmallFile(path);
    if (!text)
        return false;
    cache.keys = ReadRegistryText(*text);
    cache.path = path;
    cache.identity = identity;
    return true;
}

// Changes the registry under the lock of all processes of the user. change()
// answers whether there is anything to write, or an error.
template <class Change> LSTATUS ChangeRegistry(Change change)
{
    const std::string path = RegistryPath();
    const HANDLE mutex = EnsureUserFolder(ParentFolder(path)) ? CreateMutexA(nullptr, FALSE, "registry") : nullptr;
    if (!mutex)
        return ERROR_ACCESS_DENIED;
    WaitForSingleObject(mutex, INFINITE);
    LSTATUS error = ERROR_SUCCESS;
    {
        Cache& cache = CachedRegistry();
        std::lock_guard hold(cache.lock);
        if (!Refresh(cache)) {
            error = ERROR_ACCESS_DENIED;
        } else if (change(cache.keys, error)) {
            const std::string text = WriteRegistryText(cache.keys);
            if (text.size() > kLargestSmallFile || !ReplaceSmallFile(path, text))
                error = ERROR_DISK_FULL;
            cache.path.clear(); // read again what is really there
        }
    }
    ReleaseMutex(mutex);
    CloseHandle(mutex);
    return error;
}

// ---- what nobody has to store

std::string ProcessorMegahertz()
{
    const std::string fastest
        = ReadSmallFile("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq").value_or(""); // kHz
    DWORD megahertz = DWORD(strtoul(fastest.c_str(), nullptr, 10) / 1000);
    if (megahertz == 0) {
        const std::string processors = ReadSmallFile("/proc/cpuinfo").value_or("");
        const size_t line = processors.find("cpu MHz");
        const size_t colon = line == processors.npos ? line : processors.find(':', line);
        if (colon != processors.npos)
            megahertz = DWORD(strtoul(processors.c_str() + colon + 1, nullptr, 10));
    }
    return megahertz ? std::string(reinterpret_cast<const char*>(&megahertz), sizeof megahertz) : std::string();
}

template <const char* scheme> std::string SchemeCommand()
{
    const std::u16string command = DefaultCommandForScheme(scheme);
    if (command.empty())
        return {};
    return std::string(reinterpret_cast<const char*>(command.c_str()), (command.size() + 1) * sizeof(char16_t));
}

constexpr char kHttp[] = "http", kHttps[] = "https", kMailto[] = "mailto", kNews[] = "news", kTelnet[] = "telnet";

// Paths and names are folded.
struct ComputedValue {
    std::u16string_view path;
    std::u16string_view name;
    DWORD type;
    std::string (*data)(); // empty when the machine does not have it
};

constexpr ComputedValue kComputedValues[] = {
    { u"HKEY_CURRENT_USER\\SOFTWARE\\CLASSES\\HTTP\\SHELL\\OPEN\\COMMAND", u"", REG_SZ, SchemeCommand<kHttp> },
    { u"HKEY_CURRENT_USER\\SOFTWARE\\CLASSES\\HTTPS\\SHELL\\OPEN\\COMMAND", u"", REG_SZ, SchemeCommand<kHttps> },
    { u"HKEY_CURRENT_USER\\SOFTWARE\\CLASSES\\MAILTO\\SHELL\\OPEN\\COMMAND", u"", REG_SZ, SchemeCommand<kMailto> },
    { u"HKEY_CURRENT_USER\\SOFTWARE\\CLASSES\\NEWS\\SHELL\\OPEN\\COMMAND", u"", REG_SZ, SchemeCommand<kNews> },
    { u"HKEY_CURRENT_USER\\SOFTWARE\\CLASSES\\TELNET\\SHELL\\OPEN\\COMMAND", u"", REG_SZ, SchemeCommand<kTelnet> },
    { u"HKEY_LOCAL_MACHINE\\HARDWARE\\DESCRIPTION\\SYSTEM\\CENTRALPROCESSOR\\0", u"~MHZ", REG_DWORD,
        ProcessorMegahertz },
};

bool IsAtOrBelow(std::u16string_view path, std::u16string_view key)
{
    return path.starts_with(key) && (path.size() == key.size() || path[key.size()] == u'\\');
}

// ---- keys

// The full path of a key below an open or a predefined one.
LSTATUS ResolveKey(HKEY key, LPCWSTR subKey, std::u16string& path)
{
    if (key == HKEY_CURRENT_USER) {
        path = kUser;
    } else if (key == HKEY_LOCAL_MACHINE) {
        path = kMachine;
    } else if (key == HKEY_CLASSES_ROOT) {
        path = kClasses;
    } else {
        const ObjectRef<KeyObject> object = FindObject<KeyObject>(key);
        if (!object)
            return ERROR_INVALID_HANDLE;
        path = object->path;
    }
    for (std::u16string_view rest = View(subKey); !rest.empty();) {
        const size_t end = std::min(rest.find(u'\\'), rest.size());
        if (end > 0)
            (path += u'\\') += rest.substr(0, end);
        rest.remove_prefix(std::min(rest.size(), end + 1));
    }
    return IsRegistryName(path) ? ERROR_SUCCESS : ERROR_INVALID_PARAMETER;
}

bool IsStored(const RegistryKeys& keys, const std::u16string& folded)
{
    if (folded == kUser || folded == kMachine)
        return true;
    // '\' sorts behind many characters, so keys below need not follow at once.
    const auto below = keys.lower_bound(folded + u'\\');
    return keys.count(folded) || (below != keys.end() && IsAtOrBelow(below->first, folded));
}

bool Exists(const std::u16string& folded)
{
    {
        Cache& cache = CachedRegistry();
        std::lock_guard hold(cache.lock);
        Refresh(cache);
        if (IsStored(cache.keys, folded))
            return true;
    }
    for (const ComputedValue& computed : kComputedValues) {
        if (IsAtOrBelow(computed.path, folded) && !computed.data().empty())
            return true;
    }
    return false;
}

LSTATUS Open(std::u16string path, PHKEY opened)
{
    *opened = reinterpret_cast<HKEY>(AddHandle(new KeyObject(std::move(path))));
    return *opened ? ERROR_SUCCESS : ERROR_NOT_ENOUGH_MEMORY;
}

bool FindValue(const std::u16string& foldedPath, const std::u16string& foldedName, DWORD& type, std::string& data)
{
    {
        Cache& cache = CachedRegistry();
        std::lock_guard hold(cache.lock);
        Refresh(cache);
        if (const auto key = cache.keys.find(foldedPath); key != cache.keys.end()) {
            if (const auto value = key->second.values.find(foldedName); value != key->second.values.end()) {
                type = value->second.type;
                data = value->second.data;
                return true;
            }
        }
    }
    for (const ComputedValue& computed : kComputedValues) {
        if (computed.path == foldedPath && computed.name == foldedName) {
            type = computed.type;
            data = computed.data();
            return !data.empty();
        }
    }
    return false;
}

LSTATUS HandOut(DWORD type, const std::string& data, LPDWORD typeOut, PVOID buffer, LPDWORD size)
{
    if (typeOut)
        *typeOut = type;
    if (!size)
        return buffer ? ERROR_INVALID_PARAMETER : ERROR_SUCCESS;
    const DWORD room = *size;
    *size = DWORD(data.size());
    if (!buffer)
        return ERROR_SUCCESS;
    if (room < data.size())
        return ERROR_MORE_DATA;
    memcpy(buffer, data.data(), data.size());
    return ERROR_SUCCESS;
}

bool IsAllowedType(DWORD type, size_t size, DWORD flags)
{
    if ((flags & RRF_RT_ANY) == RRF_RT_DWORD)
        return (type == REG_DWORD || type == REG_BINARY) && size == sizeof(DWORD);
    return type < 16 && (flags >> type & 1);
}

} // namespace

LSTATUS WINAPI RegOpenKeyW(HKEY key, LPCWSTR subKey, PHKEY opened)
{
    return RegOpenKeyExW(key, subKey, 0, KEY_READ | KEY_WRITE, opened);
}

LSTATUS WINAPI RegOpenKeyExW(HKEY key, LPCWSTR subKey, DWORD, REGSAM, PHKEY opened)
{
    std::u16string path;
    if (const LSTATUS error = ResolveKey(key, subKey, path))
        return error;
    return Exists(FoldCase(path)) ? Open(std::move(path), opened) : LSTATUS(ERROR_FILE_NOT_FOUND);
}

LSTATUS WINAPI RegCreateKeyExW(
    HKEY key, LPCWSTR subKey, DWORD, LPWSTR, DWORD, REGSAM, SECURITY_ATTRIBUTES*, PHKEY opened, LPDWORD disposition)
{
    constexpr DWORD kCreated = 1, kOpened = 2;
    std::u16string path;
    if (const LSTATUS error = ResolveKey(key, subKey, path))
        return error;
    if (path.starts_with(kMachine))
        return ERROR_ACCESS_DENIED;
    const std::u16string folded = FoldCase(path);
    DWORD result = kOpened;
    if (!Exists(folded)) {
        const LSTATUS error = ChangeRegistry([&](RegistryKeys& keys, LSTATUS&) {
            if (IsStored(keys, folded))
                return false;
            keys[folded].path = path;
            result = kCreated;
            return true;
        });
        if (error)
            return error;
    }
    if (disposition)
        *disposition = result;
    return Open(std::move(path), opened);
}

LSTATUS RemoveRegistryKeys(HKEY key, std::initializer_list<LPCWSTR> subKeys)
{
    std::vector<std::u16string> wanted;
    for (const LPCWSTR subKey : subKeys) {
        std::u16string path;
        if (const LSTATUS error = ResolveKey(key, subKey, path))
            return error;
        if (path.starts_with(kMachine))
            return ERROR_ACCESS_DENIED;
        wanted.push_back(FoldCase(path));
    }
    return ChangeRegistry([&](RegistryKeys& keys, LSTATUS& error) {
        for (const std::u16string& folded : wanted) {
            const auto below = keys.lower_bound(folded + u'\\');
            if (below != keys.end() && IsAtOrBelow(below->first, folded)) {
                error = ERROR_ACCESS_DENIED;
                return false;
            }
        }
        size_t removed = 0;
        for (const std::u16string& folded : wanted)
            removed += keys.erase(folded);
        error = removed > 0 ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
        return removed > 0;
    });
}

LSTATUS WINAPI RegDeleteKeyW(HKEY key, LPCWSTR subKey)
{
    return RemoveRegistryKeys(key, { subKey });
}

LSTATUS WINAPI RegCloseKey(HKEY key)
{
    if (key == HKEY_CURRENT_USER || key == HKEY_LOCAL_MACHINE || key == HKEY_CLASSES_ROOT)
        return ERROR_SUCCESS;
    return RemoveHandle(key, ObjectKind::RegistryKey) ? ERROR_SUCCESS : ERROR_INVALID_HANDLE;
}

LSTATUS WINAPI RegQueryValueExW(HKEY key, LPCWSTR name, LPDWORD, LPDWORD type, LPBYTE data, LPDWORD size)
{
    std::u16string path;
    if (const LSTATUS error = ResolveKey(key, nullptr, path))
        return error;
    DWORD foundType;
    std::string found;
    if (!FindValue(FoldCase(path), FoldCase(View(name)), foundType, found))
        return ERROR_FILE_NOT_FOUND;
    return HandOut(foundType, found, type, data, size);
}

LSTATUS WINAPI RegGetValueW(HKEY key, LPCWSTR subKey, LPCWSTR name, DWORD flags, LPDWORD type, PVOID data, LPDWORD size)
{
    std::u16string path;
    if (const LSTATUS error = ResolveKey(key, subKey, path))
        return error;
    DWORD foundType;
    std::string found;
    if (!FindValue(FoldCase(path), FoldCase(View(name)), foundType, found))
        return ERROR_FILE_NOT_FOUND;
    if (!IsAllowedType(foundType, found.size(), flags))
        return ERROR_UNSUPPORTED_TYPE;
    return HandOut(foundType, found, type, data, size);
}

LSTATUS WINAPI RegEnumValueW(
    HKEY key, DWORD index, LPWSTR name, LPDWORD nameSize, LPDWORD, LPDWORD type, LPBYTE data, LPDWORD size)
{
    std::u16string path;
    if (const LSTATUS error = ResolveKey(key, nullptr, path))
        return error;
    RegistryValue found;
    {
        Cache& cache = CachedRegistry();
        std::lock_guard hold(cache.lock);
        Refresh(cache);
        const auto stored = cache.keys.find(FoldCase(path));
        if (stored == cache.keys.end() || index >= stored->second.values.size())
            return ERROR_NO_MORE_ITEMS;
        found = std::next(stored->second.values.begin(), index)->second;
    }
    if (*nameSize <= found.name.size())
        return ERROR_MORE_DATA;
    *nameSize = CopyOut(found.name, name, *nameSize);
    return HandOut(found.type, found.data, type, data, size);
}

LSTATUS WINAPI RegSetValueExW(HKEY key, LPCWSTR name, DWORD, DWORD type, const BYTE* data, DWORD size)
{
    std::u16string path;
    if (const LSTATUS error = ResolveKey(key, nullptr, path))
        return error;
    if (path.starts_with(kMachine))
        return ERROR_ACCESS_DENIED;
    const std::u16string valueName(View(name));
    if (!IsRegistryName(valueName))
        return ERROR_INVALID_PARAMETER;
    const RegistryValue value { valueName, type, std::string(reinterpret_cast<const char*>(data), size) };
    return ChangeRegistry([&](RegistryKeys& keys, LSTATUS&) {
        RegistryKey& stored = keys[FoldCase(path)];
        if (stored.path.empty())
            stored.path = path;
        const auto [old, isNew] = stored.values.try_emplace(FoldCase(valueName), value);
        if (!isNew && old->second.type == type && old->second.data == value.data)
            return false;
        old->second.type = type;
        old->second.data = value.data;
        return true;
    });
}
