#include "host/RecentMovies.h"

#include "config/telemetry/LogWrite.h"
#include "host/CommandIds.h"
#include "player/input/ContextMenu.h"
#include "runtime/PlatformFileSystem.h"

#include <cstring>

namespace {

// The value of one movie.
struct Entry {
    explicit Entry(int number)
        : key("Software\\Quarvelium\\ZyrelPlayer")
    {
        CharString text("RecentMovie");
        text.AppendInt(number);
        name = ZyrelFileString(text.Text());
    }

    ZyrelFileString key;
    ZyrelFileString name;
};

} // namespace

static bool FindMovie(PlatformFileSystem& files, int number, ZyrelFileString& path)
{
    const Entry entry(number);
    return files.RegReadString(RegistryRoot::currentUser, entry.key, &entry.name, path) && *path.GetUTF8();
}

static void WriteMovie(PlatformFileSystem& files, int number, const ZyrelFileString& path)
{
    const Entry entry(number);
    files.RegWriteString(RegistryRoot::currentUser, entry.key, &entry.name, path);
}

static void InsertBeforeExit(HMENU menu, UINT id, const char16_t* text)
{
    MENUITEMINFOW item = {};
    item.cbSize = sizeof item;
    item.fMask = MIIM_ID | MIIM_FTYPE | (text ? MIIM_STRING : 0);
    item.fType = text ? MFT_STRING : MFT_SEPARATOR;
    item.wID = id;
    item.dwTypeData = const_cast<char16_t*>(text);
    InsertMenuItemW(menu, kIdExit, FALSE, &item);
}

void RecentMovies::Show(PlatformFileSystem& files, HMENU menuBar)
{
    const HMENU menu = GetSubMenu(menuBar, 0);
    if (!menu)
        return;
    for (int id = kIdFirstRecent; id <= kIdRecentSeparator; id++)
        RemoveMenu(menu, UINT(id), MF_BYCOMMAND);
    for (ZyrelFileString& path : m_shown)
        path.SetEmpty();
    int count = 0;
    while (count < kMost && FindMovie(files, count + 1, m_shown[count])) {
        CharString label("&");
        label.AppendInt(count + 1);
        label.AppendChar(' ');
        label.Append(AsMenuText(RedactLogLine(At(count)).Text()).Text());
        InsertBeforeExit(menu, UINT(kIdFirstRecent + count), ZyrelFileString(label.Text()).GetUTF16());
        count++;
    }
    if (count > 0)
        InsertBeforeExit(menu, kIdRecentSeparator, nullptr);
}

// The others move down, as far as the place where this one was before.
void RecentMovies::Add(PlatformFileSystem& files, HMENU menuBar, const char* path)
{
    const ZyrelFileString added(path);
    ZyrelFileString carried(path);
    for (int number = 1; number <= kMost; number++) {
        ZyrelFileString old;
        const bool exists = FindMovie(files, number, old);
        if (!exists || strcmp(old.GetUTF8(), carried.GetUTF8()) != 0)
            WriteMovie(files, number, carried);
        if (!exists || strcmp(old.GetUTF8(), added.GetUTF8()) == 0)
            break;
        carried = old;
    }
    Show(files, menuBar);
}
