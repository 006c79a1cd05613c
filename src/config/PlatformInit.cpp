// The machine's side of the globals: its configuration files, fonts and versions.

#include "config/AdminConfig.h"
#include "config/ConfigHelp.h"
#include "config/CoreGlobals.h"
#include "config/NamedFlags.h"
#include "host/runtime/PlatformFileSystem.h"
#include "host/runtime/PlayerTrace.h"
#include "host/runtime/ThreadCom.h"
#include "memory/PlayerEntryGuard.h"
#include "net/PlatformSecureSocket.h"
#include "net/SecureTransport.h"
#include "net/WinsockSession.h"
#include "platform/kernel/Paths.h"

#include "windows.h"

#include <atomic>
#include <utility>

static std::atomic<CoreGlobals*> s_current;
static constexpr char kConfigName[] = "krs.cfg";

CoreGlobals* CoreGlobals::Current()
{
    return s_current;
}

void CoreGlobals::PlatformInit()
{
    if (s_current.exchange(this))
        TraceAssert();
    PlayerEntryGuard::Run(nullptr, [this] {
        LoadFontLinking();
        ReadConfigFiles();
        powerRequest = INVALID_HANDLE_VALUE;
        powerRequestCount = 0;
        services.PlatformInit(*this);
    });
}

void CoreGlobals::PlatformTeardown()
{
    s_current = nullptr;
    delete std::exchange(m_namedFlags, nullptr);
    services.PlatformTeardown(*this);
    {
        LockGuard guard(tlsLocks[0]);
        PlatformSecureSocket::Unload();
    }
    {
        LockGuard guard(tlsLocks[1]);
        SecureTransport::Unload();
    }
    WinsockSession::Release();
    for (IUnknown** object : { &fontLink, &multiLanguage }) {
        if (*object)
            (*object)->Release();
        *object = nullptr;
    }
    canLinkFonts = false;
    if (std::exchange(m_ownsCom, false))
        ReleaseThreadCom();
    if (powerRequest != INVALID_HANDLE_VALUE)
        CloseHandle(powerRequest);
    powerRequest = INVALID_HANDLE_VALUE;
    powerRequestCount = 0;
}

// ---- Fonts of other scripts

void CoreGlobals::LoadFontLinking()
{
    constexpr CLSID kMultiLanguage { 0x275C23E2, 0x3747, 0x11D0, { 0x9F, 0xEA, 0, 0xAA, 0, 0x3F, 0x86, 0x46 } };
    constexpr IID kMultiLanguageInterface { 0x275C23E1, 0x3747, 0x11D0, { 0x9F, 0xEA, 0, 0xAA, 0, 0x3F, 0x86, 0x46 } };
    constexpr IID kFontLinkInterface { 0x359F3441, 0xBD4A, 0x11D0, { 0xB1, 0x88, 0, 0xAA, 0, 0x38, 0xC9, 0x69 } };

    PlayerTrace("Attempting to load MLang.\n");
    m_ownsCom = AcquireThreadCom();
    if (!m_ownsCom) {
        PlayerTrace("MLang failed ( CoInitialise error ) \n");
        return;
    }
    if (FAILED(CoCreateInstance(kMultiLanguage, nullptr, CLSCTX_INPROC_SERVER | CLSCTX_INPROC_HANDLER,
            kMultiLanguageInterface, reinterpret_cast<void**>(&multiLanguage)))) {
        PlayerTrace("iMultiLangage query failed\n");
        return;
    }
    canLinkFonts = SUCCEEDED(multiLanguage->QueryInterface(kFontLinkInterface, reinterpret_cast<void**>(&fontLink)));
    if (!canLinkFonts)
        PlayerTrace("iMLangFontLink query failed\n");
}

// ---- Configuration files

static bool FindAdminFolder(ZyrelFileString& folder)
{
    if (!GetSystemFolder(folder))
        return false;
    folder.AppendPath("Quarveli");
    folder.AppendPath("Zyrel");
    return true;
}

void DescribeConfiguration(CharString& out)
{
    ZyrelFileString file;
    if (FindAdminFolder(file)) {
        file.AppendPath(kConfigName);
        out.AppendFormat("Administrators set these keys, one a line, in %s%s:\n", NativePath(file.GetUTF16()).c_str(),
            PlatformFileSystem().IsMissing(file) ? ", which doesn't exist yet" : "");
    }
    DescribeConfigKeys(out);
}

static bool IsAdministratorsFolder(PlatformFileSystem& files, const ZyrelFileString& folder)
{
    ZyrelFileString system;
    if (!GetSystemFolder(system))
        return false;
    const WideText inside = files.paths.Canonicalize(folder.GetUTF16(), true);
    const WideText outside = files.paths.Canonicalize(system.GetUTF16(), true);
    return !inside.IsNull() && !outside.IsNull() && PathServices::IsUnderFolder(inside.Text(), outside.Text());
}

static bool ReadInto(
    AdminConfig& config, PlatformFileSystem& files, const ZyrelFileString& folder, const char* name, ConfigTrust trust)
{
    ZyrelFileString path = folder;
    path.AppendPath(name);
    if (files.IsMissing(path))
        return false;
    // In a folder that is closed to the user nobody can say whether there is one.
    const std::string file = NativePath((files.FileExists(path) ? path : folder).GetUTF16());
    uint32_t size = 0;
    uint8_t* const text = files.ReadFileContents(path, size);
    const bool isUsable = config.Parse(reinterpret_cast<char*>(text), size, trust, file.c_str());
    FixedFree(text);
    if (!isUsable && trust != ConfigTrust::user)
        config.ForbidFor(file.c_str());
    return true;
}

// "KRS.CFG" or "krs.cfg.txt" would forbid nothing, and nobody would know.
static void NoteOtherNames(AdminConfig& config, PlatformFileSystem& files, const ZyrelFileString& folder)
{
    DirEntry entry;
    PlatformDirFinder* const finder = files.FindFirstEntry(folder, entry);
    for (bool found = finder != nullptr; found; found = files.FindNextEntry(finder, entry)) {
        ZyrelFileString path = folder;
        path.AppendPath(entry.name);
        if (SkipPrefixNoCase(entry.name.GetUTF8(), "krs"))
            config.NoteMistake(NativePath(path.GetUTF16()).c_str(), 0, "", "nobody reads it: the name is krs.cfg");
    }
    files.EndFind(finder);
}

bool CoreGlobals::ReadConfigFile(PlatformFileSystem& files, const ZyrelFileString& folder, const char* name)
{
    const ConfigTrust trust = IsAdministratorsFolder(files, folder) ? ConfigTrust::administrator : ConfigTrust::user;
    return ReadInto(config, files, folder, name ? name : kConfigName, trust);
}

bool CoreGlobals::ReadOemConfig(PlatformFileSystem& files, const ZyrelFileString& folder)
{
    return ReadInto(config, files, folder, "oem.cfg", ConfigTrust::oem);
}

void CoreGlobals::ReadConfigFiles()
{
    PlatformFileSystem files;
    ZyrelFileString folder;
    for (const SpecialFolderKind kind :
        { SpecialFolderKind::system, SpecialFolderKind::addIn, SpecialFolderKind::documents }) {
        if (!files.SpecialFolder(folder, kind) || folder.IsEmpty())
            break;
        ReadConfigFile(files, folder, "orvexparlavoaddin.cfg");
    }

    ZyrelFileString system, admin;
    if (!GetSystemFolder(system) || !FindAdminFolder(admin))
        return;
    ReadSignedScreenShareConfig(files, admin);
    if (!ReadConfigFile(files, admin, nullptr) && !ReadConfigFile(files, system, nullptr))
        NoteOtherNames(config, files, admin);
    if (!ReadOemConfig(files, admin))
        ReadOemConfig(files, system);
    SetAdminFolder(admin);
}

// What authors of movies set for their own machines.
void CoreGlobals::ReadAuthorConfig()
{
    PlatformFileSystem files;
    ZyrelFileString home;
    if (files.HomeFolder(home))
        ReadConfigFile(files, home, "ZyrelAuthor.cfg");
}

// ---- Answers that are worked out once

void CoreGlobals::SetNamedFlag(const char* name, bool value)
{
    if (!m_namedFlags)
        m_namedFlags = new NamedFlags;
    m_namedFlags->Set(name, value);
}

bool CoreGlobals::GetNamedFlag(const char* name, bool& value) const
{
    return m_namedFlags && m_namedFlags->Get(name, value);
}
