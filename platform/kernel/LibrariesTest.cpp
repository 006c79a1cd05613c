#include "platform/kernel/MachineState.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Resources.h"
#include "platform/kernel/Text.h"
#include "windows.h"

#include <fstream>

namespace {

constexpr GUID kLibraryId { 0x57A0E746, 0x3863, 0x4D20, { 0xA8, 0x11, 0x95, 0x0C, 0x84, 0xF1, 0xDB, 0x9B } };
constexpr GUID kInterfaceId { 0x57A0E747, 0x3863, 0x4D20, { 0xA8, 0x11, 0x95, 0x0C, 0x84, 0xF1, 0xDB, 0x9B } };

void Hook() { }

} // namespace

// What this test program carries.
const ResourceTable& ProgramResources()
{
    static constexpr TypeLibraryResource kTypeLibrary { kLibraryId, kInterfaceId, 1, 1 };
    static const ResourceEntry entries[] = {
        { ResourceType::String, 5, 0x0407, u"deutsch", 0 },
        { ResourceType::String, 5, 0x0409, u"english", 0 },
        { ResourceType::String, 6, 0x0409, u"english only", 0 },
        { ResourceType::String, 7, 0, u"all", 0 },
        { ResourceType::TypeLibrary, 2, 0, &kTypeLibrary, sizeof kTypeLibrary },
        { ResourceType::Library, 617, 0, "bytes", 5 },
    };
    static const ProgramLibrary::Export exports[] = { { "Hook", Hook } };
    static const ProgramLibrary libraries[] = { { "ownhook", exports, 1 } };
    static const ResourceTable table { entries, std::size(entries), libraries, std::size(libraries) };
    return table;
}

namespace {

TEST(Libraries, AreKnownByName)
{
    const HMODULE kernel = LoadLibraryA("KERNEL32.dll");
    EXPECT_EQ(GetModuleHandleW(u"kernel32"), kernel);
    EXPECT_EQ(GetProcAddress(kernel, "GetTickCount"), reinterpret_cast<FARPROC>(GetTickCount));
    EXPECT_FALSE(GetProcAddress(kernel, "NoSuchCall"));
    EXPECT_EQ(GetLastError(), ERROR_PROC_NOT_FOUND);
    EXPECT_TRUE(GetProcAddress(LoadLibraryA("dbghelp.dll"), "MiniDumpWriteDump"));
    EXPECT_EQ(GetProcAddress(LoadLibraryW(u"OwnHook.dll"), "Hook"), reinterpret_cast<FARPROC>(Hook));
    for (LPCWSTR absent : { u"dwmapi.dll", u"imm32.dll", u"\\usr\\lib\\x86_64-linux-gnu\\libc.so.6", u"" }) {
        EXPECT_FALSE(LoadLibraryW(absent));
        EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
    }
    WCHAR path[MAX_PATH];
    GetModuleFileNameW(nullptr, path, MAX_PATH);
    EXPECT_EQ(LoadLibraryW(path), GetModuleHandleW(nullptr));
    EXPECT_EQ(GetModuleFileNameW(nullptr, path, 4), 4u);
    EXPECT_EQ(std::u16string(path).size(), 3u);
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
}

TEST(Resources, ComeInTheUsersLanguage)
{
    const auto text = [](UINT id) {
        WCHAR buffer[8];
        LoadStringW(nullptr, id, buffer, 8);
        return ToUtf8(buffer);
    };
    const char* before = getenv("LC_ALL");
    const std::string old = before ? before : "";
    const struct {
        const char* locale;
        LANGID language;
        const char* text;
    } cases[] = {
        { "de_AT.UTF-8", 0x0c07, "deutsch" },
        { "de", 0x0407, "deutsch" },
        { "ja_JP.eucJP", 0x0411, "english" },
        { "C", 0x0409, "english" },
        { "nonsense", 0x0409, "english" },
    };
    for (const auto& c : cases) {
        setenv("LC_ALL", c.locale, 1);
        EXPECT_EQ(GetUserDefaultLangID(), c.language) << c.locale;
        EXPECT_EQ(text(5), c.text);
        EXPECT_EQ(text(6), "english"); // cut
        EXPECT_EQ(text(7), "all");
        EXPECT_EQ(text(8), "");
    }
    before ? setenv("LC_ALL", old.c_str(), 1) : unsetenv("LC_ALL");

    const HRSRC library = FindResourceW(nullptr, MAKEINTRESOURCEW(617), MAKEINTRESOURCEW(300));
    EXPECT_EQ(
        std::string(static_cast<char*>(LockResource(LoadResource(nullptr, library))), SizeofResource(nullptr, library)),
        "bytes");
    EXPECT_FALSE(FindResourceW(nullptr, MAKEINTRESOURCEW(618), MAKEINTRESOURCEW(300)));
}

TEST(TypeLibrary, IsRegisteredForTheUser)
{
    const UserHomeForTest home;
    const std::u16string path = FromNativePath(ProgramPath()) + u"\\2";
    ITypeLib* library = nullptr;
    EXPECT_EQ(LoadTypeLib(u"\\bin\\sh\\2", &library), TYPE_E_CANTLOADLIBRARY);
    ASSERT_EQ(LoadTypeLib(path.c_str(), &library), S_OK);
    TLIBATTR* attributes;
    ASSERT_EQ(library->GetLibAttr(&attributes), S_OK);
    EXPECT_TRUE(attributes->guid == kLibraryId);
    EXPECT_EQ(attributes->wMajorVerNum, 1);
    library->ReleaseTLibAttr(attributes);

    constexpr LPCWSTR kFile = u"TypeLib\\{57A0E746-3863-4D20-A811-950C84F1DB9B}\\1.1\\0\\win32";
    constexpr LPCWSTR kInterface = u"Interface\\{57A0E747-3863-4D20-A811-950C84F1DB9B}\\TypeLib";
    const auto text = [](LPCWSTR key, LPCWSTR name) {
        WCHAR buffer[MAX_PATH] = {};
        DWORD size = sizeof buffer;
        RegGetValueW(HKEY_CLASSES_ROOT, key, name, RRF_RT_REG_SZ, nullptr, buffer, &size);
        return ToUtf8(buffer);
    };
    EXPECT_EQ(RegisterTypeLib(library, path.c_str(), nullptr), S_OK);
    EXPECT_EQ(library->Release(), 0u);
    EXPECT_EQ(text(kFile, nullptr), ToUtf8(path));
    EXPECT_EQ(text(kInterface, u"Version"), "1.1");
    EXPECT_EQ(UnRegisterTypeLib(kLibraryId, 1, 1, 0, SYS_WIN32), S_OK);
    EXPECT_EQ(text(kFile, nullptr) + text(kInterface, u"Version"), "");
    EXPECT_NE(UnRegisterTypeLib(kLibraryId, 1, 1, 0, SYS_WIN32), S_OK);
}

TEST(Version, IsFoundInAFile)
{
    const UserHomeForTest home;
    const VS_FIXEDFILEINFO library { VS_FFI_SIGNATURE, VS_FFI_STRUCVERSION, 1, 1, 1, 1, 0, 0, 0, VFT_DLL };
    const VS_FIXEDFILEINFO program { VS_FFI_SIGNATURE, VS_FFI_STRUCVERSION, 0x000b0002, 0x01810000, 0, 0, 0, 0, 0,
        VFT_APP };
    const auto bytes = [](const VS_FIXEDFILEINFO& record) {
        return std::string(reinterpret_cast<const char*>(&record), sizeof record);
    };
    const std::string path = home.Folder() + "/file";
    const std::u16string name = FromNativePath(path);
    // Across the border of two reads.
    std::ofstream(path) << std::string(100, 'x') << bytes(library) << std::string((1 << 20) - 100 - 52 - 20, 'x')
                        << bytes(program);
    std::vector<char> block(GetFileVersionInfoSizeW(name.c_str(), nullptr));
    ASSERT_TRUE(GetFileVersionInfoW(name.c_str(), 0, DWORD(block.size()), block.data()));
    VS_FIXEDFILEINFO* found;
    UINT size = 0;
    ASSERT_TRUE(VerQueryValueA(block.data(), "\\", reinterpret_cast<LPVOID*>(&found), &size));
    EXPECT_EQ(size, 52u);
    EXPECT_EQ(found->dwFileVersionMS, 0x000b0002u);
    EXPECT_FALSE(VerQueryValueW(block.data(), u"\\StringFileInfo", reinterpret_cast<LPVOID*>(&found), &size));
    // This program holds the signature in its code, but no record.
    EXPECT_EQ(GetFileVersionInfoSizeW(FromNativePath("/proc/self/exe").c_str(), nullptr), 0u);
}

TEST(System, SaysThatItIsWindows7)
{
    OSVERSIONINFOEXW version {};
    version.dwOSVersionInfoSize = sizeof version;
    ASSERT_TRUE(GetVersionExW(&version));
    EXPECT_EQ(version.dwMajorVersion * 10 + version.dwMinorVersion, 61u);
    const struct {
        DWORD major, minor;
        BYTE condition;
        BOOL holds;
    } cases[] = {
        { 6, 2, VER_GREATER_EQUAL, FALSE },
        { 6, 1, VER_GREATER_EQUAL, TRUE },
        { 5, 2, VER_GREATER_EQUAL, TRUE }, // 6.1 is above 5.2
        { 6, 1, VER_EQUAL, TRUE },
    };
    for (const auto& c : cases) {
        OSVERSIONINFOEXW wanted {};
        wanted.dwMajorVersion = c.major;
        wanted.dwMinorVersion = c.minor;
        const ULONGLONG conditions
            = VerSetConditionMask(VerSetConditionMask(0, VER_MAJORVERSION, c.condition), VER_MINORVERSION, c.condition);
        EXPECT_EQ(VerifyVersionInfoW(&wanted, VER_MAJORVERSION | VER_MINORVERSION, conditions), c.holds);
    }
    MEMORYSTATUSEX memory { sizeof memory };
    EXPECT_TRUE(GlobalMemoryStatusEx(&memory));
    EXPECT_GT(memory.ullAvailPhys, 0u);
    EXPECT_LT(memory.ullAvailPhys, memory.ullTotalPhys);
}

TEST(CodePages, ConvertBothWays)
{
    const struct {
        UINT codePage;
        std::string bytes;
        std::u16string text;
    } cases[] = {
        { CP_ACP, "a\xc3\xa9\xf0\x9f\x98\x80", u"a\xe9\xd83d\xde00" },
        { 1252, "\x80\xe9", u"\x20ac\xe9" },
        { 932, "\x93\xfa\x96\x7b", u"\x65e5\x672c" },
        { 1251, "\xcf\xf0", u"\x041f\x0440" },
        { 28592, "\xb1", u"\x0105" },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.codePage);
        WCHAR wide[16];
        char narrow[16];
        const int units = MultiByteToWideChar(c.codePage, 0, c.bytes.data(), int(c.bytes.size()), nullptr, 0);
        EXPECT_EQ(units, int(c.text.size()));
        EXPECT_EQ(MultiByteToWideChar(c.codePage, 0, c.bytes.data(), int(c.bytes.size()), wide, 16), units);
        EXPECT_EQ(std::u16string(wide, size_t(units)), c.text);
        const int bytes = WideCharToMultiByte(c.codePage, 0, c.text.c_str(), -1, narrow, 16, nullptr, nullptr);
        EXPECT_EQ(bytes, int(c.bytes.size()) + 1);
        EXPECT_STREQ(narrow, c.bytes.c_str());
        EXPECT_EQ(WideCharToMultiByte(c.codePage, 0, c.text.c_str(), -1, narrow, 1, nullptr, nullptr), 0);
        EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    }
    // Old texts stay readable, unless the caller wants to hear of errors.
    WCHAR wide[16];
    EXPECT_EQ(MultiByteToWideChar(CP_ACP, 0, "caf\xe9 \x80", -1, wide, 16), 7);
    EXPECT_EQ(std::u16string(wide), u"caf\xe9 \x20ac");
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, "caf\xe9", -1, wide, 16), 0);
    EXPECT_EQ(GetLastError(), ERROR_NO_UNICODE_TRANSLATION);
    char narrow[16];
    BOOL usedDefault = FALSE;
    EXPECT_EQ(WideCharToMultiByte(1252, 0, u"a\x4e2d", -1, narrow, 16, "_", &usedDefault), 3);
    EXPECT_STREQ(narrow, "a_");
    EXPECT_TRUE(usedDefault);
    EXPECT_EQ(MultiByteToWideChar(12345, 0, "a", -1, wide, 16), 0);
}

} // namespace
