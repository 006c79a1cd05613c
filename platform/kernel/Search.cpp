/*
 * Lists files for FindFirstFileW() and FindNextFileW(). The first call splits the pattern into
 * folder and name, opens the folder, collects the matching names and returns the first that still
 * exists. The search object then keeps the folder and its position in the list, and looks up the
 * facts of a file only when its turn comes.
 */
#include "platform/kernel/Files.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"
#include "platform/kernel/Wildcards.h"

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>
#include <vector>

namespace {

// One search: the names are taken at its beginning, so the caller may delete
// and make files on the way.
class SearchObject : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Search;

    // Takes over the folder's descriptor and closes it at the end.
    SearchObject(int folder, std::vector<std::string> names)
        : HandleObject(kKind)
        , m_folder(folder)
        , m_names(std::move(names))
    {
    }
    ~SearchObject() override { close(m_folder); }

    bool Next(WIN32_FIND_DATAW& found)
    {
        while (m_next < m_names.size()) {
            // The position moves on before the file is looked at, so a vanished one is passed over
            // and not tried again.
            const std::string& name = m_names[m_next++];
            FileFacts facts;
            if (!GetFileFacts(m_folder, name.c_str(), facts))
                continue; // gone meanwhile
            found = {};
            found.dwFileAttributes = facts.attributes;
            found.ftCreationTime = facts.created;
            found.ftLastAccessTime = facts.accessed;
            found.ftLastWriteTime = facts.written;
            // A size of 5 GiB, 0x140000000, becomes 1 and 0x40000000.
            found.nFileSizeHigh = DWORD(facts.size >> 32);
            found.nFileSizeLow = DWORD(facts.size);
            CopyOut(FromNativePath(name), found.cFileName, MAX_PATH);
            return true;
        }
        return false;
    }

private:
    const int m_folder;
    const std::vector<std::string> m_names;
    size_t m_next = 0;
};

std::vector<std::string> FindNames(int folder, std::u16string_view pattern)
{
    std::vector<std::string> names;
    // closedir() also closes the descriptor it was given, so it gets a duplicate; the search still
    // needs its own for the facts.
    DIR* directory = fdopendir(fcntl(folder, F_DUPFD_CLOEXEC, 0));
    if (!directory)
        return names;
    while (const dirent* entry = readdir(directory)) {
        const std::string_view name = entry->d_name;
        // One with a backslash could not be opened by it.
        if (name.find('\\') == name.npos && MatchesWildcards(FromNativePath(name), pattern))
            names.emplace_back(name);
    }
    closedir(directory);
    // readdir() promises no order. This one goes by bytes, so B comes before a.
    std::sort(names.begin(), names.end());
    return names;
}

} // namespace

HANDLE WINAPI FindFirstFileW(LPCWSTR pattern, LPWIN32_FIND_DATAW found)
{
    const std::u16string full = View(pattern).empty() ? std::u16string() : FullPath(View(pattern));
    // C:\dir\*.txt is split behind the backslash at 6. Without a backslash, npos + 1 wraps to 0
    // and the folder part is empty.
    const size_t end = full.rfind(u'\\');
    const std::string folderPath = NativePath(std::u16string_view(full).substr(0, end + 1));
    if (folderPath.empty())
        return INVALID_HANDLE_VALUE;
    const std::u16string_view namePattern = std::u16string_view(full).substr(end + 1);
    const int folder = open(folderPath.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0 || namePattern.empty()) {
        // The error is set before close(), which could change errno. An open folder here means
        // that the pattern ended with a backslash and names no file.
        SetLastError(folder >= 0 ? ERROR_FILE_NOT_FOUND : errno == ENOENT ? ERROR_PATH_NOT_FOUND : FileError(errno));
        if (folder >= 0)
            close(folder);
        return INVALID_HANDLE_VALUE;
    }

    std::vector<std::string> names;
    // A plain name needs no walk through the folder; whether it exists shows in the first Next().
    if (HasWildcards(namePattern))
        names = FindNames(folder, namePattern);
    else
        names.emplace_back(FileName(NativePath(full)));
    SearchObject* search = new SearchObject(folder, std::move(names));
    if (!search->Next(*found)) {
        search->Release();
        SetLastError(ERROR_FILE_NOT_FOUND);
        return INVALID_HANDLE_VALUE;
    }
    const HANDLE handle = AddHandle(search);
    return handle ? handle : INVALID_HANDLE_VALUE;
}

BOOL WINAPI FindNextFileW(HANDLE search, LPWIN32_FIND_DATAW found)
{
    const ObjectRef<SearchObject> object = FindObject<SearchObject>(search);
    if (!object)
        return FALSE;
    if (object->Next(*found))
        return TRUE;
    // Tells the caller that the list is at its end, as opposed to a search that failed.
    SetLastError(ERROR_NO_MORE_FILES);
    return FALSE;
}

BOOL WINAPI FindClose(HANDLE search)
{
    return RemoveHandle(search, ObjectKind::Search);
}
