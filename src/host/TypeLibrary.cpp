#include "host/TypeLibrary.h"

#include "memory/CStrings.h"
#include "runtime/PlatformFileSystem.h"

#include "oleauto.h"
#include "windows.h"

#include <cstdio>
#include <cstring>

namespace {

struct Version {
    unsigned major = 0;
    unsigned minor = 0;

    bool operator<(const Version& other) const
    {
        return major != other.major ? major < other.major : minor < other.minor;
    }
};

CharString IdText(const GUID& id)
{
    char text[40];
    snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1, id.Data2, id.Data3,
        id.Data4[0], id.Data4[1], id.Data4[2], id.Data4[3], id.Data4[4], id.Data4[5], id.Data4[6], id.Data4[7]);
    return CharString(text);
}

ZyrelFileString Key(const char* folder, const GUID& id, const char* rest)
{
    CharString key(folder);
    key.Append(IdText(id).Text());
    key.Append(rest);
    return ZyrelFileString(key.Text());
}

// False when there is a registration that can't be understood.
bool ReadVersion(PlatformFileSystem& files, const TypeLibraryResource& library, Version& version)
{
    const ZyrelFileString key = Key("Interface\\", library.interfaceId, "\\TypeLib");
    const ZyrelFileString name("Version");
    ZyrelFileString text;
    char end = 0;
    version = {};
    if (!files.RegKeyExists(RegistryRoot::classesRoot, key))
        return true;
    return files.RegReadString(RegistryRoot::classesRoot, key, &name, text)
        && sscanf(text.GetUTF8(), "%5u.%5u%c", &version.major, &version.minor, &end) == 2;
}

struct RegisteredFile {
    bool exists = false;
    bool isThisProgram = false;
};

bool FindFile(
    PlatformFileSystem& files, const TypeLibraryResource& library, const Version& version, RegisteredFile& file)
{
    char rest[40];
    snprintf(rest, sizeof rest, "\\%u.%u\\0\\win32", version.major, version.minor);
    const ZyrelFileString key = Key("TypeLib\\", library.libraryId, rest);
    ZyrelFileString path, program;
    if (!files.RegKeyExists(RegistryRoot::classesRoot, key))
        return true;
    if (!files.RegReadString(RegistryRoot::classesRoot, key, nullptr, path))
        return false;
    // The number of the library in the file.
    CharString text(path.GetUTF8());
    const char* last = strrchr(text.Text(), '\\');
    if (last && last[1] && strspn(last + 1, "0123456789") == strlen(last + 1))
        text.Truncate(int(last - text.Text()));
    file.exists = files.FileExists(ZyrelFileString(text.Text()));
    file.isThisProgram
        = file.exists && GetModulePath(nullptr, program) && CStringsEqualNoCase(program.GetUTF8(), text.Text());
    return true;
}

} // namespace

bool RegisterTypeLibIfNewer(PlatformFileSystem& files, const TypeLibraryResource& library)
{
    Version registered;
    RegisteredFile file;
    if (!ReadVersion(files, library, registered) || !FindFile(files, library, registered, file))
        return false;
    if (!file.exists)
        registered = {};
    ZyrelFileString program;
    if (!GetModulePath(nullptr, program))
        return false;
    CharString path(program.GetUTF8());
    path.AppendChar('\\');
    path.AppendInt(kTypeLibraryIndex);
    const ZyrelFileString widePath(path.Text());
    ITypeLib* own = nullptr;
    if (LoadTypeLib(widePath.GetUTF16(), &own) != S_OK)
        return false;
    TLIBATTR* attributes = nullptr;
    bool done = own->GetLibAttr(&attributes) == S_OK;
    if (done) {
        const Version carried = { attributes->wMajorVerNum, attributes->wMinorVerNum };
        own->ReleaseTLibAttr(attributes);
        if (registered < carried)
            done = RegisterTypeLib(own, widePath.GetUTF16(), nullptr) == S_OK;
    }
    own->Release();
    return done;
}

bool UnregisterTypeLibIfOurs(PlatformFileSystem& files, const TypeLibraryResource& library)
{
    constexpr LCID kEveryLanguage = 0;
    Version registered;
    RegisteredFile file;
    if (!ReadVersion(files, library, registered) || !FindFile(files, library, registered, file))
        return false;
    if (!file.isThisProgram)
        return true;
    return UnRegisterTypeLib(
               library.libraryId, WORD(registered.major), WORD(registered.minor), kEveryLanguage, SYS_WIN32)
        == S_OK;
}
