// What the program carries besides its code.

#include "gpu3d/Direct3D9.h"
#include "host/CommandIds.h"
#include "host/ProgramPictures.h"
#include "host/ResourceIds.h"
#include "host/TypeLibrary.h"
#include "libraries/convertix/Convertix.h"
#include "libraries/spanhook/Spanhook.h"
#include "libraries/tolvanhook/TolvanHook.h"
#include "platform/kernel/Resources.h"

#include "windows.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace {

// ---- Pictures

constexpr IconFile<32, 96> kIconFile(ProgramIconColour, false, 0, 0);
constexpr IconFile<32> kPanFile(PanCursorColour, true, 8, 8);
constexpr IconFile<32> kNoneFile(NoColour, true, 0, 0);

// ---- Menu and accelerators

constexpr MenuItemResource kSeparator = { u"", 0, 0, nullptr };

constexpr MenuItemResource kFileMenu[] = {
    { u"&Open...\tCtrl+O", kIdOpen, 0, nullptr },
    { u"&Close\tCtrl+W", kIdClose, 0, nullptr },
    { u"Create &Projector...", kIdMakeProjector, 0, nullptr },
    kSeparator,
    { u"P&rint...", kIdPrint, 0, nullptr },
    kSeparator,
    { u"E&xit\tCtrl+Q", kIdExit, 0, nullptr },
    {},
};
constexpr MenuItemResource kQualityMenu[] = {
    { u"&High\tCtrl+H", kIdHighQuality, 0, nullptr },
    { u"&Medium", kIdMediumQuality, 0, nullptr },
    { u"&Low", kIdLowQuality, 0, nullptr },
    {},
};
constexpr MenuItemResource kViewMenu[] = {
    { u"Zoom &In", kIdZoomIn, 0, nullptr },
    { u"Zoom &Out", kIdZoomOut, 0, nullptr },
    { u"&100%", kIdActualSize, 0, nullptr },
    { u"&Show All", kIdShowAll, 0, nullptr },
    kSeparator,
    { u"&Full Screen\tCtrl+F", kIdFullScreen, 0, nullptr },
    { u"&Quality", 0, 0, kQualityMenu },
    {},
};
constexpr MenuItemResource kControlMenu[] = {
    { u"&Play\tCtrl+Enter", kIdPlay, 0, nullptr },
    { u"&Rewind\tCtrl+R", kIdRewind, 0, nullptr },
    { u"&Loop", kIdLoop, 0, nullptr },
    kSeparator,
    { u"Step &Forward", kIdForward, 0, nullptr },
    { u"Step &Back", kIdBack, 0, nullptr },
    {},
};
constexpr MenuItemResource kHelpMenu[] = {
    { u"&Settings...", kIdSettings, 0, nullptr },
    { u"&About...", kIdAbout, 0, nullptr },
    {},
};
constexpr MenuItemResource kMenu[] = {
    { u"&File", 0, 0, kFileMenu },
    { u"&View", 0, 0, kViewMenu },
    { u"&Control", 0, 0, kControlMenu },
    { u"&Help", 0, 0, kHelpMenu },
    {},
};

constexpr AcceleratorResource kAccelerators[] = {
    { FALT, '/', kIdAbout },
    { FALT, '?', kIdAbout },
    { FVIRTKEY | FCONTROL, 'F', kIdFullScreen },
    { FVIRTKEY | FCONTROL, 'H', kIdHighQuality },
    { FVIRTKEY | FCONTROL, 'O', kIdOpen },
    { FVIRTKEY | FCONTROL, 'Q', kIdExit },
    { FVIRTKEY | FCONTROL, 'R', kIdRewind },
    { FVIRTKEY | FCONTROL, 'W', kIdClose },
    { FVIRTKEY, VK_ESCAPE, kIdLeaveFullScreen },
    { FVIRTKEY | FCONTROL, VK_RETURN, kIdPlay },
};

// Whether the keys that a menu names are there.
constexpr bool HasItsKeys(const MenuItemResource* item)
{
    for (; item->text; item++) {
        const std::u16string_view text = item->text;
        const auto isNamed = [&](const AcceleratorResource& accelerator) {
            const bool isKey = accelerator.key == (text.ends_with(u"Enter") ? VK_RETURN : text.back());
            return isKey && accelerator.command == item->id;
        };
        if (text.find(u'\t') != text.npos && !std::ranges::any_of(kAccelerators, isNamed))
            return false;
        if (item->popup && !HasItsKeys(item->popup))
            return false;
    }
    return true;
}
static_assert(HasItsKeys(kMenu));

constexpr bool HasItem(const MenuItemResource* menu, int command)
{
    for (; menu->text; menu++) {
        if (menu->id == command || (menu->popup && HasItem(menu->popup, command)))
            return true;
    }
    return false;
}

#define V(number, name)                                                                                                \
    static_assert(HasItem(kMenu, number) || std::ranges::count(kAccelerators, number, &AcceleratorResource::command),  \
        #name ": nobody can choose it");
PROGRAM_COMMANDS(V)
#undef V

// ---- Dialogs

constexpr DWORD kLabel = WS_CHILD | WS_VISIBLE | SS_LEFT | SS_NOPREFIX;
constexpr DWORD kButton = WS_CHILD | WS_VISIBLE | WS_TABSTOP | BS_PUSHBUTTON;
constexpr DWORD kDefaultButton = WS_CHILD | WS_VISIBLE | WS_TABSTOP | BS_DEFPUSHBUTTON;
constexpr DWORD kField = WS_CHILD | WS_VISIBLE | WS_TABSTOP | WS_BORDER | ES_AUTOHSCROLL;
constexpr DWORD kIcon = WS_CHILD | WS_VISIBLE | SS_ICON;

template <size_t count>
constexpr DialogResource Dialog(const WCHAR* title, SHORT width, SHORT height,
    const DialogControlResource (&controls)[count], IsQuestion isQuestion)
{
    constexpr DWORD kStyle = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT | DS_CENTER;
    return { title, kStyle, 0, 0, 0, width, height, 8, u"MS Shell Dlg", controls, WORD(count), isQuestion };
}

constexpr DialogControlResource kAboutControls[] = {
    { u"STATIC", u"", kAboutName, kLabel, 0, 10, 10, 200, 10 },
    { u"STATIC", u"Version", kAboutVersion, kLabel, 0, 10, 24, 200, 10 },
    { u"STATIC", u"", kAboutProduct, kLabel, 0, 10, 42, 200, 20 },
    { u"STATIC", u"", kAboutCopyright, kLabel, 0, 10, 64, 200, 20 },
    { u"BUTTON", u"OK", IDOK, kDefaultButton, 0, 85, 92, 50, 14 },
};
constexpr DialogResource kAbout = Dialog(u"", 220, 114, kAboutControls, IsQuestion(false));

constexpr DialogControlResource kOpenControls[] = {
    { u"STATIC", u"Type the address or the path of a movie:", 0, kLabel, 0, 8, 8, 244, 10 },
    { u"EDIT", u"", kLocation, kField, 0, 8, 22, 244, 13 },
    { u"BUTTON", u"OK", IDOK, kDefaultButton, 0, 88, 44, 50, 14 },
    { u"BUTTON", u"Cancel", IDCANCEL, kButton, 0, 144, 44, 50, 14 },
    { u"BUTTON", u"&Browse...", kBrowse, kButton, 0, 200, 44, 52, 14 },
};
constexpr DialogResource kOpen = Dialog(u"Open", 260, 66, kOpenControls, IsQuestion(false));

constexpr DialogControlResource kSecurityControls[] = {
    { u"STATIC", u"", kSecurityIcon, kIcon, 0, 8, 8, 20, 20 },
    { u"STATIC", u"The player has stopped something that may be unsafe. This application on your computer:", 0, kLabel,
        0, 36, 8, 236, 20 },
    { u"STATIC", u"", kSecurityApplication, kLabel, 0, 44, 30, 228, 10 },
    { u"STATIC", u"tried to reach this place on the Internet:", 0, kLabel, 0, 36, 44, 236, 10 },
    { u"STATIC", u"", kSecurityLocation, kLabel, 0, 44, 58, 228, 10 },
    { u"BUTTON", u"OK", kSecurityOk, kDefaultButton, 0, 158, 78, 50, 14 },
    { u"BUTTON", u"&Settings...", kSecuritySettings, kButton, 0, 214, 78, 58, 14 },
};
constexpr DialogResource kSecurity
    = Dialog(u"Orvex Zyrel Player Security", 280, 100, kSecurityControls, IsQuestion(false));

constexpr DialogControlResource kFilePartControls[] = {
    { u"STATIC", u"", kFileWarningText, kLabel, 0, 6, 0, 288, 26 },
};
constexpr DialogResource kFilePart = { u"", WS_CHILD, 0, 0, 0, 300, 26, 0, nullptr, kFilePartControls,
    WORD(std::size(kFilePartControls)), IsQuestion(false) };

// ---- The table

template <size_t size> constexpr ResourceEntry String(StringId number, const char16_t (&text)[size])
{
    return { ResourceType::String, number, 0, text, DWORD(sizeof text) };
}

template <class T> constexpr ResourceEntry Record(ResourceType type, WORD number, const T& record)
{
    return { type, number, 0, &record, DWORD(sizeof record) };
}

template <int... sizes> constexpr ResourceEntry File(ResourceType type, WORD number, const IconFile<sizes...>& file)
{
    return { type, number, 0, file.bytes.data(), DWORD(file.bytes.size()) };
}

// Sorted by type, number and language.
#define V(number, name, text) String(k##name, text),
constexpr ResourceEntry kEntries[] = {
    File(ResourceType::Cursor, kPanCursor, kPanFile),
    File(ResourceType::Cursor, kNoneCursor, kNoneFile),
    File(ResourceType::Icon, kProgramIcon, kIconFile),
    Record(ResourceType::Menu, kMainMenu, kMenu),
    Record(ResourceType::Dialog, kAboutDialog, kAbout),
    Record(ResourceType::Dialog, kOpenDialog, kOpen),
    Record(ResourceType::Dialog, kSecurityDialog, kSecurity),
    Record(ResourceType::Dialog, kFileDialogPart, kFilePart),
    PROGRAM_STRINGS(V) Record(ResourceType::Accelerators, kMainMenu, kAccelerators),
    Record(ResourceType::TypeLibrary, kTypeLibraryIndex, kProgramTypeLibrary),
};
#undef V

constexpr bool IsSorted()
{
    for (size_t i = 1; i < std::size(kEntries); i++) {
        const ResourceEntry& a = kEntries[i - 1];
        const ResourceEntry& b = kEntries[i];
        if (a.type > b.type || (a.type == b.type && a.number >= b.number))
            return false;
    }
    return true;
}
static_assert(IsSorted());

} // namespace

const ResourceTable& ProgramResources()
{
    static const ProgramLibrary libraries[]
        = { ConvertixLibrary(), Direct3D9Library(), SpanhookLibrary(), TolvanHookLibrary() };
    static const ResourceTable table = { kEntries, std::size(kEntries), libraries, std::size(libraries) };
    return table;
}
