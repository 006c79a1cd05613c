#include "ComObject.h"
#include "oleauto.h"
#include "shobjidl.h"

#include "platform/desktop/TaskbarList.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Registry.h"
#include "platform/kernel/Resources.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <cstdio>

namespace {

thread_local int t_initialized;

std::u16string GuidText(const GUID& id)
{
    char text[40];
    snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1, id.Data2, id.Data3,
        id.Data4[0], id.Data4[1], id.Data4[2], id.Data4[3], id.Data4[4], id.Data4[5], id.Data4[6], id.Data4[7]);
    return ToUtf16(text);
}

std::u16string VersionText(WORD major, WORD minor)
{
    return ToUtf16(std::to_string(major) + "." + std::to_string(minor));
}

class TypeLibrary final : public ComObject<ITypeLib, IID_IUnknown> {
public:
    explicit TypeLibrary(const TypeLibraryResource& resource)
        : m_resource(resource)
        , m_attributes { resource.libraryId, 0, SYS_WIN32, resource.majorVersion, resource.minorVersion, 0 }
    {
    }

    const TypeLibraryResource& Resource() const { return m_resource; }

    HRESULT GetLibAttr(TLIBATTR** attributes) override
    {
        *attributes = &m_attributes;
        return S_OK;
    }
    void ReleaseTLibAttr(TLIBATTR*) override { }

private:
    const TypeLibraryResource& m_resource;
    TLIBATTR m_attributes;
};

LSTATUS WriteText(const std::u16string& keyPath, LPCWSTR name, const std::u16string& text)
{
    HKEY key;
    LSTATUS error = RegCreateKeyExW(
        HKEY_CLASSES_ROOT, keyPath.c_str(), 0, nullptr, REG_OPTION_NON_VOLATILE, KEY_WRITE, nullptr, &key, nullptr);
    if (error)
        return error;
    error = RegSetValueExW(
        key, name, 0, REG_SZ, reinterpret_cast<const BYTE*>(text.c_str()), DWORD((text.size() + 1) * sizeof(WCHAR)));
    RegCloseKey(key);
    return error;
}

std::u16string LibraryKey(REFGUID libraryId)
{
    return u"TypeLib\\" + GuidText(libraryId);
}

std::u16string InterfaceKey(REFGUID interfaceId)
{
    return u"Interface\\" + GuidText(interfaceId);
}

const ResourceEntry* FindTypeLibrary(REFGUID libraryId)
{
    const ResourceTable& table = ProgramResources();
    for (const ResourceEntry* entry = table.entries; entry != table.entries + table.entryCount; entry++) {
        if (entry->type == ResourceType::TypeLibrary
            && static_cast<const TypeLibraryResource*>(entry->data)->libraryId == libraryId)
            return entry;
    }
    return nullptr;
}

} // namespace

HRESULT WINAPI CoInitialize(LPVOID)
{
    return t_initialized++ == 0 ? S_OK : S_FALSE;
}

HRESULT WINAPI CoInitializeEx(LPVOID reserved, DWORD)
{
    return CoInitialize(reserved);
}

void WINAPI CoUninitialize()
{
    if (t_initialized > 0)
        t_initialized--;
}

HRESULT WINAPI CoCreateInstance(REFCLSID classId, LPUNKNOWN, DWORD, REFIID interfaceId, LPVOID* object)
{
    *object = nullptr;
    return classId == CLSID_TaskbarList ? MakeTaskbarList(interfaceId, object) : REGDB_E_CLASSNOTREG;
}

LPVOID WINAPI CoTaskMemAlloc(SIZE_T size)
{
    return HeapAlloc(GetProcessHeap(), 0, size);
}

void WINAPI CoTaskMemFree(LPVOID memory)
{
    HeapFree(GetProcessHeap(), 0, memory);
}

HRESULT WINAPI LoadTypeLib(LPCWSTR file, ITypeLib** library)
{
    *library = nullptr;
    const std::u16string_view path = View(file);
    const size_t separator = path.rfind(u'\\');
    unsigned number = 0;
    if (separator == path.npos || sscanf(ToUtf8(path.substr(separator + 1)).c_str(), "%5u", &number) != 1
        || NativePath(path.substr(0, separator)) != ProgramPath())
        return TYPE_E_CANTLOADLIBRARY;
    const ResourceEntry* entry = FindResourceEntry(ResourceType::TypeLibrary, WORD(number));
    if (!entry)
        return TYPE_E_CANTLOADLIBRARY;
    *library = new TypeLibrary(*static_cast<const TypeLibraryResource*>(entry->data));
    return S_OK;
}

HRESULT WINAPI RegisterTypeLib(ITypeLib* library, LPCWSTR path, LPCWSTR)
{
    const TypeLibraryResource& resource = static_cast<TypeLibrary*>(library)->Resource();
    const std::u16string version = VersionText(resource.majorVersion, resource.minorVersion);
    const std::u16string interfaceKey = InterfaceKey(resource.interfaceId) + u"\\TypeLib";
    const bool registered = !WriteText(LibraryKey(resource.libraryId) + u"\\" + version + u"\\0\\win32", nullptr,
                                std::u16string(View(path)))
        && !WriteText(interfaceKey, nullptr, GuidText(resource.libraryId))
        && !WriteText(interfaceKey, u"Version", version);
    return registered ? S_OK : TYPE_E_REGISTRYACCESS;
}

HRESULT WINAPI UnRegisterTypeLib(REFGUID libraryId, WORD majorVersion, WORD minorVersion, LCID, SYSKIND)
{
    const std::u16string fileKey
        = LibraryKey(libraryId) + u"\\" + VersionText(majorVersion, minorVersion) + u"\\0\\win32";
    const ResourceEntry* const entry = FindTypeLibrary(libraryId);
    const std::u16string interfaceKey = entry
        ? InterfaceKey(static_cast<const TypeLibraryResource*>(entry->data)->interfaceId) + u"\\TypeLib"
        : fileKey;
    return RemoveRegistryKeys(HKEY_CLASSES_ROOT, { fileKey.c_str(), interfaceKey.c_str() }) ? TYPE_E_REGISTRYACCESS
                                                                                            : S_OK;
}
