// The registry operations of PlatformFileSystem.

#include "runtime/PlatformFileSystem.h"

#include "windows.h"

namespace {

// Keeps one key open for a scope and closes it at the end. A failed open throws nothing and shows
// only in the bool test, so callers make that test before they use the handle. Copying is barred
// because two owners would close the same handle twice.
class RegistryKey {
public:
    RegistryKey(RegistryRoot root, const ZyrelFileString& path, bool create)
    {
        HKEY rootKey;
        if (!FindRoot(root, rootKey))
            return;
        // Creating also opens a key that already exists, so writers need no check beforehand. The
        // other branch asks for KEY_READ alone and can thus open keys that the user may not
        // change.
        constexpr REGSAM kWriteAccess = KEY_READ | KEY_CREATE_SUB_KEY | KEY_SET_VALUE;
        const LSTATUS status = create ? RegCreateKeyExW(rootKey, path.GetUTF16(), 0, nullptr, REG_OPTION_NON_VOLATILE,
                                   kWriteAccess, nullptr, &m_key, nullptr)
                                      : RegOpenKeyExW(rootKey, path.GetUTF16(), 0, KEY_READ, &m_key);
        // Each kind of failure becomes null, so the bool test and the destructor have one value to
        // check.
        if (status != ERROR_SUCCESS || m_key == INVALID_HANDLE_VALUE)
            m_key = nullptr;
    }
    ~RegistryKey()
    {
        if (m_key)
            RegCloseKey(m_key);
    }
    RegistryKey(const RegistryKey&) = delete;
    RegistryKey& operator=(const RegistryKey&) = delete;

    explicit operator bool() const { return m_key != nullptr; }
    operator HKEY() const { return m_key; }

    static bool FindRoot(RegistryRoot root, HKEY& out)
    {
        switch (root) {
        case RegistryRoot::localMachine:
            out = HKEY_LOCAL_MACHINE;
            return true;
        case RegistryRoot::currentUser:
            out = HKEY_CURRENT_USER;
            return true;
        case RegistryRoot::classesRoot:
            out = HKEY_CLASSES_ROOT;
            return true;
        }
        return false;
    }

private:
    HKEY m_key = nullptr;
};

// A null name addresses the key's default value.
const char16_t* NameOf(const ZyrelFileString* name)
{
    return name ? name->GetUTF16() : nullptr;
}

} // namespace

bool PlatformFileSystem::RegKeyExists(RegistryRoot root, const ZyrelFileString& key)
{
    // A key that exists but may not be read answers false as well. The temporary closes the key
    // again within this statement.
    return bool(RegistryKey(root, key, false));
}

bool PlatformFileSystem::RegDeleteKeyPath(RegistryRoot root, const ZyrelFileString& key)
{
    HKEY rootKey;
    // RegDeleteKeyW takes a path below the root, so the key is not opened first. It refuses a key
    // that still has subkeys.
    return RegistryKey::FindRoot(root, rootKey) && RegDeleteKeyW(rootKey, key.GetUTF16()) == ERROR_SUCCESS;
}

bool PlatformFileSystem::RegWriteString(
    RegistryRoot root, const ZyrelFileString& key, const ZyrelFileString* name, const ZyrelFileString& text)
{
    const RegistryKey opened(root, key, true);
    // The registry wants bytes with the terminator counted: "abc" gives 3 * 2 + 2 = 8.
    const DWORD size = DWORD(WideText(text.GetUTF16()).Length() * 2 + 2);
    return opened
        && RegSetValueExW(opened, NameOf(name), 0, REG_SZ, reinterpret_cast<const BYTE*>(text.GetUTF16()), size)
        == ERROR_SUCCESS;
}

bool PlatformFileSystem::RegWriteDWord(
    RegistryRoot root, const ZyrelFileString& key, const ZyrelFileString* name, uint32_t value)
{
    const RegistryKey opened(root, key, true);
    return opened
        && RegSetValueExW(opened, NameOf(name), 0, REG_DWORD, reinterpret_cast<const BYTE*>(&value), sizeof value)
        == ERROR_SUCCESS;
}

bool PlatformFileSystem::RegReadDWord(
    RegistryRoot root, const ZyrelFileString& key, const ZyrelFileString* name, uint32_t& value)
{
    // Callers get 0 after every failure, including a value of another type.
    value = 0;
    const RegistryKey opened(root, key, false);
    DWORD type = REG_NONE, data = 0, size = sizeof data;
    if (!opened
        || RegQueryValueExW(opened, NameOf(name), nullptr, &type, reinterpret_cast<BYTE*>(&data), &size)
            != ERROR_SUCCESS
        || type != REG_DWORD || size != sizeof data)
        return false;
    value = data;
    return true;
}

bool PlatformFileSystem::RegReadString(
    RegistryRoot root, const ZyrelFileString& key, const ZyrelFileString* name, ZyrelFileString& out)
{
    out.SetEmpty();
    const RegistryKey opened(root, key, false);
    DWORD type = REG_NONE, size = 0;
    // This first query passes no buffer and fetches only the type and the size in bytes.
    if (!opened || RegQueryValueExW(opened, NameOf(name), nullptr, &type, nullptr, &size) != ERROR_SUCCESS
        || (type != REG_SZ && type != REG_EXPAND_SZ))
        return false;
    // One unit more than the data needs, since a stored string may lack its terminator: 8 bytes
    // give room for 5 units.
    WideText text = WideText::WithRoom(int(size / 2 + 1));
    if (RegQueryValueExW(opened, NameOf(name), nullptr, &type, reinterpret_cast<BYTE*>(text.Buffer()), &size)
        != ERROR_SUCCESS)
        return false;
    if (type == REG_SZ) {
        out.SetUTF16(text.Text());
        return true;
    }
    // Expansion may add up to 256 units: 40 bytes give 20 + 256 = 276. If more is needed, the
    // function answers that larger size and the read fails instead of returning a cut string.
    const DWORD room = size / 2 + 256;
    WideText expanded = WideText::WithRoom(int(room));
    const DWORD length = ExpandEnvironmentStringsW(text.Text(), expanded.Buffer(), room);
    if (length == 0 || length > room)
        return false;
    out.SetUTF16(expanded.Text());
    return true;
}
