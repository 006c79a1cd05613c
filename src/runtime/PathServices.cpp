#include "runtime/PathServices.h"

#include "memory/Unicode.h"
#include "runtime/ByteBuffer.h"
#include "runtime/PlayerTrace.h"
#include "runtime/SystemTables.h"

#include "windows.h"

PathServices::PathServices()
    : system(new SystemTables)
{
}

PathServices::~PathServices() = default;

// ---- Folders

template <class Find> const char16_t* PathServices::Look(Folder& folder, Find find)
{
    if (!folder.isKnown) {
        folder.path = find();
        folder.isKnown = true;
    }
    return folder.path.Text();
}

// A folder of the user. Old systems name it only in the registry.
WideText PathServices::ShellFolder(int csidl, const char16_t* registryValue)
{
    char16_t path[MAX_PATH] = {};
    if (system->shell32.getFolderPath) {
        const HRESULT result = system->shell32.getFolderPath(nullptr, csidl, nullptr, SHGFP_TYPE_CURRENT, path);
        return result == E_INVALIDARG || FAILED(result) ? WideText() : WideText(path);
    }
    DWORD size = sizeof path - sizeof *path;
    const LSTATUS status
        = RegGetValueW(HKEY_CURRENT_USER, u"Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders",
            registryValue, RRF_RT_REG_SZ, nullptr, path, &size);
    return status == ERROR_SUCCESS ? WideText(path) : WideText();
}

const char16_t* PathServices::AppDataFolder()
{
    return Look(m_appData, [this] {
        WideText path = ShellFolder(CSIDL_APPDATA, u"AppData");
        path.StripTrailingSlash();
        return path;
    });
}

const char16_t* PathServices::DocumentsFolder()
{
    return Look(m_documents, [this] {
        WideText path = ShellFolder(CSIDL_PERSONAL, u"Personal");
        path.StripTrailingSlash();
        return path;
    });
}

const char16_t* PathServices::TempFolder()
{
    return Look(m_temp, [this] {
        char16_t path[MAX_PATH];
        const DWORD length = system->kernel32.getTempPath ? system->kernel32.getTempPath(MAX_PATH, path) : 0;
        WideText folder = length > 0 && length < MAX_PATH ? WideText(path) : WideText();
        folder.StripTrailingSlash();
        return folder;
    });
}

const char16_t* PathServices::PlayerFolder(int kind)
{
    const bool isLegacy = kind == kLegacyPlayer;
    return Look(isLegacy ? m_legacyPlayer : m_currentPlayer, [&] {
        return WideText::Join(AppDataFolder(), isLegacy ? u"\\Quarvelium\\Zyrel Player" : u"\\Orvex\\Zyrel Player");
    });
}

const char16_t* PathServices::SiteFolder()
{
    return Look(m_site, [this] { return WideText::Join(PlayerFolder(kLegacyPlayer), u"\\quarvelium.com"); });
}

const char16_t* PathServices::AddInsFolder()
{
    return Look(m_addIns, [this] {
        return WideText::Join(
            ShellFolder(CSIDL_PROGRAM_FILES, u"ProgramFiles").Text(), u"\\Orvex\\Zyrel Player\\AddIns\\");
    });
}

// ---- Canonical forms

WideText PathServices::FullPath(const char16_t* path)
{
    constexpr int kRoom = 1040;
    constexpr int kMaxRounds = 100;
    if (!system->kernel32.getFullPathName)
        return WideText();
    char16_t full[kRoom];
    WideText current(path);
    for (int i = 0; i < kMaxRounds; i++) {
        const DWORD length = system->kernel32.getFullPathName(current.Text(), kRoom, full, nullptr);
        if (length == 0 || length >= kRoom)
            return WideText();
        if (WStrCmp(full, current.Text()) == 0)
            break;
        current = WideText(full);
    }
    return current;
}

static const char16_t* FindUnits(const char16_t* text, const char16_t* pattern)
{
    const int length = WideStrLen(pattern);
    for (; *text; text++) {
        if (WStrNCmpNoCase(text, pattern, length) == 0)
            return text;
    }
    return nullptr;
}

static bool HasForbiddenUnit(const char16_t* path)
{
    for (; *path; path++) {
        for (char16_t forbidden : u"*?\"|<>/") {
            if (*path == forbidden)
                return true;
        }
    }
    return false;
}

// One colon, behind the letter of a drive; any other one names a stream of a file.
static bool HasStrayColon(const char16_t* path)
{
    if (IsAsciiLetterW(path[0]) && path[1] == u':')
        path += 2;
    return FindUnits(path, u":") != nullptr;
}

// "." and "..", plain or encoded, or a part that ends in a dot, which systems cut.
static bool HasDotPart(const char16_t* path)
{
    for (const char16_t* pattern : { u".\\", u"\\%2E", u"%2E\\" }) {
        if (FindUnits(path, pattern))
            return true;
    }
    const int length = WideStrLen(path);
    return (length >= 2 && WStrCmp(path + length - 2, u"\\.") == 0)
        || (length >= 3 && WStrCmp(path + length - 3, u"\\..") == 0);
}

WideText PathServices::Canonicalize(const char16_t* path, bool strict)
{
    if (!path || !system->user32.charUpperBuff)
        return WideText();
    WideText full = FullPath(path);
    if (full.IsNull())
        return full;
    if (WStrNCmpNoCase(full.Text(), u"\\\\?\\UNC\\", 8) == 0)
        full = WideText::Join(u"\\\\", full.Text() + 8);
    else if (WStrNCmp(full.Text(), u"\\\\?\\", 4) == 0)
        full = WideText(full.Text() + 4);
    const char16_t* text = full.Text();
    if (HasForbiddenUnit(text) || HasStrayColon(text) || (strict && HasDotPart(text)))
        return WideText();
    return full;
}

// ---- The write sandbox

// As far as the path exists. What is missing has no links, and a link that leads
// nowhere is never followed when a file is made.
WideText PathServices::ResolveLinks(const WideText& fullPath)
{
    constexpr DWORD kRoom = 4096;
    for (WideText existing = fullPath; !existing.IsEmpty(); existing = existing.Parent()) {
        const HANDLE file = system->OpenFile(existing.Text(), 0, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
            OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS);
        if (file == INVALID_HANDLE_VALUE)
            continue;
        WideText resolved = WideText::WithRoom(kRoom);
        const DWORD length = GetFinalPathNameByHandleW(file, resolved.Buffer(), kRoom, 0);
        CloseHandle(file);
        if (length == 0 || length >= kRoom)
            return WideText();
        return WideText::Join(resolved.Text(), fullPath.Text() + existing.Length());
    }
    return fullPath;
}

WideText PathServices::SandboxForm(const char16_t* path)
{
    const WideText form = Canonicalize(path, true);
    return form.IsNull() ? WideText() : ResolveLinks(form);
}

bool PathServices::IsUnderFolder(const char16_t* path, const char16_t* folder)
{
    const int length = WideStrLen(folder);
    if (WStrNCmp(path, folder, length) != 0)
        return false;
    return !path[length] || path[length] == u'/' || path[length] == u'\\';
}

bool PathServices::HasAllowedExtension(const char16_t* path)
{
    static constexpr const char16_t* kExtensions[]
        = { u".TXT", u".SOR", u".SOL", u".SSR", u".SSL", u".SXX", u".XML", u".AHD", u".DAT", u".SWZ", u".HEU", u".TMP",
              u".S", u".DIRECTORY", u".PNG", u".SSS", u".GS", u".DLL", u".META", u".LOG" };
    WideText upper(path);
    MapWideCase(upper.Buffer(), upper.Length(), true);
    for (const char16_t* extension : kExtensions) {
        if (upper.EndsWith(extension))
            return true;
    }
    return false;
}

bool PathServices::IsUnderAppData(const char16_t* path)
{
    const char16_t* folder = Look(m_appDataForm, [this] { return SandboxForm(AppDataFolder()); });
    const WideText form = SandboxForm(path);
    return folder && !form.IsNull() && IsUnderFolder(form.Text(), folder);
}

bool PathServices::IsPathAllowed(const char16_t* path, bool writing)
{
    const char16_t* current = Look(m_currentPlayerForm, [this] { return SandboxForm(PlayerFolder(kCurrentPlayer)); });
    const char16_t* legacy = Look(m_legacyPlayerForm, [this] { return SandboxForm(PlayerFolder(kLegacyPlayer)); });
    const char16_t* site = Look(m_siteForm, [this] { return SandboxForm(SiteFolder()); });
    const char16_t* temp = Look(m_tempForm, [this] { return SandboxForm(TempFolder()); });
    const char16_t* documents = Look(m_documentsForm, [this] { return SandboxForm(DocumentsFolder()); });
    const WideText form = SandboxForm(path);
    if (!current || !legacy || !site || !temp || form.IsNull())
        return false;

    const bool isSite = IsUnderFolder(form.Text(), site);
    const bool isPlayers = IsUnderFolder(form.Text(), legacy) || IsUnderFolder(form.Text(), current);
    if (!isPlayers && !isSite && IsUnderFolder(form.Text(), temp))
        return true;
    if ((!isPlayers || isSite) && !(documents && IsUnderFolder(form.Text(), documents)))
        return false;
    if (writing && !HasAllowedExtension(form.Text())) {
        TraceAssert();
        return false;
    }
    return true;
}

// ---- Helpers

bool PathServices::EnsureFolder(const char16_t* path)
{
    const DWORD attributes = system->Attributes(path);
    if (attributes != INVALID_FILE_ATTRIBUTES)
        return attributes & FILE_ATTRIBUTE_DIRECTORY;
    const WideText parent = WideText(path).Parent();
    if (!parent.IsEmpty() && !EnsureFolder(parent.Text()))
        return false;
    system->CreateFolder(path);
    const DWORD made = system->Attributes(path);
    return made != INVALID_FILE_ATTRIBUTES && made & FILE_ATTRIBUTE_DIRECTORY;
}

bool PathServices::ReadWholeFile(const char16_t* path, ByteBuffer& out)
{
    constexpr LONGLONG kLargest = 256 * 1024 * 1024;
    out.Clear();
    const HANDLE file = system->OpenFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN);
    if (file == INVALID_HANDLE_VALUE) {
        TraceAssert();
        return false;
    }
    LARGE_INTEGER size;
    DWORD read = 0;
    bool isWhole = GetFileSizeEx(file, &size) && size.QuadPart <= kLargest;
    if (isWhole) {
        out.Resize(uint32_t(size.QuadPart));
        isWhole = ReadFile(file, out.Data(), out.Size(), &read, nullptr) && read == out.Size();
    }
    CloseHandle(file);
    if (!isWhole) {
        TraceAssert();
        out.Clear();
    }
    return isWhole;
}
