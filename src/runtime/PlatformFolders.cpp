// The operations of PlatformFileSystem that search folders and name them.

#include "memory/Unicode.h"
#include "runtime/PlatformFileSystem.h"

#include "windows.h"

#include <cstring>

// ---- Searching a folder

PlatformDirFinder::~PlatformDirFinder()
{
    // Begin() stores a handle only for a search that opened, so a failed one leaves nothing to
    // close.
    if (m_search)
        FindClose(m_search);
}

void PlatformDirFinder::TakeEntry(const WIN32_FIND_DATAW& found)
{
    // The names decide last: "." and ".." carry the directory attribute too and would otherwise
    // pass for ordinary folders, sending a recursive walk round in circles.
    m_entry.kind = found.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY ? DirEntry::kFolder : DirEntry::kFile;
    if (WStrCmp(found.cFileName, u".") == 0)
        m_entry.kind = DirEntry::kThisFolder;
    else if (WStrCmp(found.cFileName, u"..") == 0)
        m_entry.kind = DirEntry::kParentFolder;
    m_entry.name.SetUTF16(found.cFileName);
}

// The system delivers the first match together with the search handle, so it is taken here and
// Next() starts at the second. Setting m_search only on success keeps INVALID_HANDLE_VALUE away
// from Next() and the destructor.
bool PlatformDirFinder::Begin(const ZyrelFileString& pattern)
{
    WIN32_FIND_DATAW found;
    const HANDLE search = FindFirstFileW(LongPathForm(pattern).Text(), &found);
    if (search == INVALID_HANDLE_VALUE)
        return false;
    m_search = search;
    TakeEntry(found);
    return true;
}

// False covers both the end of the matches and a failed read; m_entry then keeps the entry before.
bool PlatformDirFinder::Next()
{
    WIN32_FIND_DATAW found;
    if (!m_search || !FindNextFileW(m_search, &found))
        return false;
    TakeEntry(found);
    return true;
}

PlatformDirFinder* PlatformFileSystem::FindFirstEntry(const ZyrelFileString& folder, DirEntry& out)
{
    return FindFirstMatching("*", folder, out);
}

// On success the caller owns the finder and must pass it to EndFind(); out already holds the first
// match, so a loop must use it before it calls FindNextEntry(). On failure the answer is null and
// out is untouched.
PlatformDirFinder* PlatformFileSystem::FindFirstMatching(
    const char* pattern, const ZyrelFileString& folder, DirEntry& out)
{
    ZyrelFileString path = folder;
    path.AppendPath(pattern);
    PlatformDirFinder* finder = new PlatformDirFinder;
    if (!finder->Begin(path)) {
        delete finder;
        return nullptr;
    }
    out = { finder->GetKind(), finder->GetName() };
    return finder;
}

// Running out of entries does not release the finder, so EndFind() is still due.
bool PlatformFileSystem::FindNextEntry(PlatformDirFinder* finder, DirEntry& out)
{
    if (!finder || !finder->Next())
        return false;
    out = { finder->GetKind(), finder->GetName() };
    return true;
}

bool PlatformFileSystem::EndFind(PlatformDirFinder* finder)
{
    delete finder;
    return finder != nullptr;
}

// ---- Folders

static bool SetIfKnown(const char16_t* path, ZyrelFileString& out)
{
    // out is overwritten even when path is empty, so its old value is gone after a false answer.
    out.SetUTF16(path);
    return !out.IsEmpty();
}

bool PlatformFileSystem::LegacyPlayerFolder(ZyrelFileString& out)
{
    return SetIfKnown(paths.PlayerFolder(PathServices::kLegacyPlayer), out);
}

bool PlatformFileSystem::PlayerFolder(ZyrelFileString& out)
{
    return SetIfKnown(paths.PlayerFolder(PathServices::kCurrentPlayer), out);
}

bool PlatformFileSystem::LogFolder(ZyrelFileString& out)
{
    if (!LegacyPlayerFolder(out))
        return false;
    out.AppendPath("Logs");
    return MakeDirectory(out);
}

bool PlatformFileSystem::CurrentDirectory(ZyrelFileString& out)
{
    // Without a buffer the system answers the room needed, terminator included; the second call
    // answers the length without it. For "C:\Work" that is 8, then 7. A mismatch means that the
    // call failed or that the directory's length changed in between.
    const DWORD size = GetCurrentDirectoryW(0, nullptr);
    WideText path = WideText::WithRoom(int(size));
    if (size == 0 || GetCurrentDirectoryW(size, path.Buffer()) != size - 1)
        return false;
    out.SetUTF16(path.Text());
    return true;
}

bool PlatformFileSystem::ChangeCurrentDirectory(const ZyrelFileString& path)
{
    return SetCurrentDirectoryW(LongPathForm(path).Text());
}

bool PlatformFileSystem::HomeFolder(ZyrelFileString& out)
{
    char path[MAX_PATH + 1] = {};
    const DWORD drive = ExpandEnvironmentStringsA("%HOMEDRIVE%", path, sizeof path);
    if (drive == 0 || drive > sizeof path)
        return false;
    // The second part overwrites the first one's terminator. After "C:" used is 2, which leaves
    // 259 of the 261 bytes.
    const size_t used = strlen(path);
    const DWORD rest = ExpandEnvironmentStringsA("%HOMEPATH%", path + used, DWORD(sizeof path - used));
    // When the buffer is too small, the answer is the size needed, so a value above the room left
    // means a cut path.
    if (rest == 0 || rest > sizeof path - used)
        return false;
    out.SetPlatformChars(path);
    return true;
}

bool PlatformFileSystem::DocumentsFolder(ZyrelFileString& out)
{
    // This default stands with a true answer when shell32.dll loads but lacks the function. If the
    // function is there and fails, the answer is false although out still holds the default.
    out.SetUTF8("C:\\My Documents");
    const HMODULE shell = LoadLibraryW(u"shell32.dll");
    if (!shell)
        return false;
    const auto getFolder = reinterpret_cast<decltype(&SHGetFolderPathA)>(GetProcAddress(shell, "SHGetFolderPathA"));
    char path[MAX_PATH] = {};
    const bool known = getFolder && SUCCEEDED(getFolder(nullptr, CSIDL_PERSONAL, nullptr, 0, path));
    if (known)
        out.SetPlatformChars(path);
    // getFolder points into the library, so the call has to come before this; afterwards the
    // pointer is only tested.
    FreeLibrary(shell);
    return known || !getFolder;
}

bool PlatformFileSystem::PersonalFolder(ZyrelFileString& out)
{
    return ShellFolderPath(CSIDL_PERSONAL, out);
}

bool PlatformFileSystem::SpecialFolder(ZyrelFileString& out, SpecialFolderKind kind)
{
    // Cleared first, so that a kind without a case answers false with an empty out.
    out.SetEmpty();
    switch (kind) {
    case SpecialFolderKind::system:
        return GetSystemFolder(out);
    case SpecialFolderKind::documents:
        return DocumentsFolder(out);
    case SpecialFolderKind::addIn:
        if (!SetIfKnown(paths.SiteFolder(), out))
            return false;
        out.AppendPath("bin");
        out.AppendPath("orvexparlavoaddin");
        return true;
    }
    return false;
}

bool PlatformFileSystem::RootFolder(ZyrelFileString& out, RootFolderKind kind)
{
    out.SetEmpty();
    switch (kind) {
    case RootFolderKind::documents:
        return DocumentsFolder(out);
    case RootFolderKind::drive:
        out.SetUTF8("c:\\");
        return true;
    }
    return false;
}
