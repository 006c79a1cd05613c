#include "runtime/BrowserLaunch.h"

#include "memory/CStrings.h"
#include "memory/Unicode.h"
#include "runtime/DynamicLibrary.h"
#include "runtime/PlatformFileSystem.h"
#include "runtime/PlayerTrace.h"

#include "windows.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <utility>

// ---- The command

static bool ReadDefaultValue(
    PlatformFileSystem& files, RegistryRoot root, const char* classKey, const char* subKey, ZyrelFileString& out)
{
    ZyrelFileString key(classKey);
    key.AppendPath(subKey);
    return files.RegReadString(root, key, nullptr, out) && !out.IsEmpty();
}

static constexpr char kCommandKey[] = "shell\\open\\command";

bool FindOpenCommand(const char* className, PlatformFileSystem& files, RegistryRoot& root, CharString& classKey,
    ZyrelFileString& command)
{
    static constexpr struct {
        RegistryRoot root;
        const char* prefix;
    } kPlaces[] = {
        { RegistryRoot::currentUser, "Software\\Classes\\" },
        { RegistryRoot::classesRoot, "" },
        { RegistryRoot::localMachine, "Software\\Classes\\" },
    };
    for (const auto& place : kPlaces) {
        classKey = place.prefix;
        classKey.Append(className);
        root = place.root;
        if (ReadDefaultValue(files, root, classKey.Text(), kCommandKey, command))
            return true;
    }
    return false;
}

void AppendAsArgument(CharString& out, const char* url)
{
    for (const char* c = url; *c; c++) {
        if (*c > ' ' && *c < 0x7F && *c != '"' && *c != '\\') {
            out.AppendChar(*c);
        } else {
            out.AppendChar('%');
            out.AppendHexByte(uint8_t(*c));
        }
    }
}

CharString BuildCommandLine(const char* commandTemplate, const char* url)
{
    CharString line;
    bool isPlaced = false;
    for (const char* c = commandTemplate; *c; c++) {
        if (c[0] == '%' && (c[1] == '1' || c[1] == 'l')) {
            AppendAsArgument(line, url);
            isPlaced = true;
            c++;
        } else {
            line.AppendChar(*c);
        }
    }
    if (!isPlaced) {
        line.AppendChar(' ');
        AppendAsArgument(line, url);
    }
    return line;
}

static bool RunCommandLine(const CharString& line, bool show)
{
    STARTUPINFOA startup = {};
    startup.cb = sizeof startup;
    if (show) {
        startup.dwFlags = STARTF_USESHOWWINDOW;
        startup.wShowWindow = SW_SHOW;
    }
    PROCESS_INFORMATION process = {};
    char* copy = line.Duplicate(); // the call may write there
    const bool started
        = CreateProcessA(nullptr, copy, nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &process);
    FixedFree(copy);
    if (!started) {
        PlayerTrace("Assert: %s\n", line.Text());
        return false;
    }
    CloseHandle(process.hThread);
    CloseHandle(process.hProcess);
    return true;
}

// ---- A browser that is running already

namespace {

// Conversations between programs, where the system has them.
struct DdeApi : DynamicLibrary {
    DdeApi()
        : DynamicLibrary("user32.dll", false)
    {
        Bind(initialize, "DdeInitializeW", false);
        Bind(createString, "DdeCreateStringHandleA", false);
        Bind(freeString, "DdeFreeStringHandle", false);
        Bind(connect, "DdeConnect", false);
        Bind(transact, "DdeClientTransaction", false);
        Bind(disconnect, "DdeDisconnect", false);
        Bind(uninitialize, "DdeUninitialize", false);
    }
    bool HasAll() const
    {
        return initialize && createString && freeString && connect && transact && disconnect && uninitialize;
    }

    UINT (*initialize)(DWORD* instance, void* callback, DWORD flags, DWORD reserved);
    void* (*createString)(DWORD instance, const char* text, int codePage);
    BOOL (*freeString)(DWORD instance, void* string);
    void* (*connect)(DWORD instance, void* service, void* topic, void* context);
    void* (*transact)(
        void* data, DWORD size, void* conversation, void* item, UINT format, UINT type, DWORD timeoutMs, DWORD* result);
    BOOL (*disconnect)(void* conversation);
    BOOL (*uninitialize)(DWORD instance);
};

CharString DdeItem(const char* url)
{
    CharString item("\"");
    for (const char* c = url; *c; c++) {
        if (*c == '"')
            item.AppendChar('\\');
        item.AppendChar(*c);
    }
    item.Append("\",,0,0,,,");
    return item;
}

bool DdeOpenUrl(const char* url, const char* service)
{
    constexpr DWORD kClientOnly = 0x10;
    constexpr int kAnsi = 1004;
    constexpr UINT kText = 1, kRequest = 0x20B0;
    constexpr DWORD kTimeoutMs = 1000;

    const DdeApi dde;
    DWORD instance = 0;
    if (!dde.HasAll() || dde.initialize(&instance, nullptr, kClientOnly, 0) != 0)
        return false;
    void* const serviceName = dde.createString(instance, service, kAnsi);
    void* const topic = dde.createString(instance, "WWW_OpenURL", kAnsi);
    void* const item = dde.createString(instance, DdeItem(url).Text(), kAnsi);
    bool taken = false;
    if (void* conversation = dde.connect(instance, serviceName, topic, nullptr)) {
        taken = dde.transact(nullptr, 0, conversation, item, kText, kRequest, kTimeoutMs, nullptr) != nullptr;
        dde.disconnect(conversation);
    }
    for (void* string : { serviceName, topic, item })
        dde.freeString(instance, string);
    dde.uninitialize(instance);
    return taken;
}

bool IsWindowsMe()
{
    OSVERSIONINFOW version = {};
    version.dwOSVersionInfoSize = sizeof version;
    return !GetVersionExW(&version)
        || (version.dwPlatformId == VER_PLATFORM_WIN32_WINDOWS && version.dwMajorVersion == 4
            && version.dwMinorVersion >= 90);
}

// ---- The user's browser

struct ApplicationAssociations : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE QueryCurrentDefault(LPCWSTR query, int type, int level, LPWSTR* className) = 0;
};

bool AskAssociations(PlatformFileSystem& files, RegistryRoot& root, CharString& classKey, ZyrelFileString& command)
{
    constexpr CLSID kClass { 0x591209C7, 0x767B, 0x42B2, { 0x9F, 0xBA, 0x44, 0xEE, 0x46, 0x15, 0xF2, 0xC7 } };
    constexpr IID kInterface { 0x4E530B0A, 0xE611, 0x4C77, { 0xA3, 0xAC, 0x90, 0x31, 0xD0, 0x22, 0x28, 0x1B } };
    constexpr int kFileExtension = 0, kUrlProtocol = 1, kEffective = 1;
    static constexpr struct {
        const char16_t* query;
        int type;
    } kQueries[] = { { u"http", kUrlProtocol }, { u".htm", kFileExtension } };

    ApplicationAssociations* associations = nullptr;
    if (FAILED(CoCreateInstance(kClass, nullptr, CLSCTX_INPROC_SERVER | CLSCTX_INPROC_HANDLER, kInterface,
            reinterpret_cast<void**>(&associations))))
        return false;
    bool found = false;
    for (const auto& each : kQueries) {
        LPWSTR className = nullptr;
        if (found || FAILED(associations->QueryCurrentDefault(each.query, each.type, kEffective, &className)))
            continue;
        char* name = UTF16ToUTF8Dup(className);
        found = FindOpenCommand(name, files, root, classKey, command);
        FixedFree(name);
        CoTaskMemFree(className);
    }
    associations->Release();
    return found;
}

bool OpenInBrowser(const char* url, PlatformFileSystem& files)
{
    RegistryRoot root;
    CharString classKey;
    ZyrelFileString command, service;
    if (!AskAssociations(files, root, classKey, command) && !FindOpenCommand("http", files, root, classKey, command)
        && !FindOpenCommand(".htm", files, root, classKey, command))
        return false;
    const CharString line = BuildCommandLine(command.GetPlatformChars(), url);
    if (!IsWindowsMe() && ReadDefaultValue(files, root, classKey.Text(), "shell\\open\\ddeexec\\Application", service)
        && DdeOpenUrl(url, service.GetPlatformChars()))
        return true;
    return RunCommandLine(line, false);
}

} // namespace

// Addresses that are scripts, or pages that may hold some. Browsers find their scheme behind blanks and between
// control characters, too.
static bool IsScript(const char* url)
{
    constexpr int kEnding = 6; // of "javascript", "vbscript" and their like
    CharString scheme;
    for (; *url && *url != ':'; url++) {
        if (uint8_t(*url) > ' ')
            scheme.AppendChar(*url);
    }
    return *url
        && (CStringsEqualNoCase(scheme.Text(), "data")
            || CStringsEqualNoCase(scheme.Text() + std::max(scheme.Length() - kEnding, 0), "script"));
}

// Some mail programs attach the files that an address names, or take their text, so a link "Write to us" could take any
// of the user's along. It fills in what people write.
static CharString WithKnownFields(const char* address)
{
    static constexpr const char* kFields[] = { "to", "cc", "bcc", "subject", "body", "in-reply-to" };
    const char* field = address + strcspn(address, "?");
    CharString kept;
    kept.AppendN(address, int(field - address));
    for (char sign = '?'; *field;) {
        field++;
        const int length = int(strcspn(field, "&"));
        CharString name;
        name.AppendN(field, std::min(length, int(strcspn(field, "="))));
        if (std::ranges::any_of(kFields, [&](const char* known) { return CStringsEqualNoCase(name.Text(), known); })) {
            kept.AppendChar(std::exchange(sign, '&'));
            kept.AppendN(field, length);
        }
        field += length;
    }
    return kept;
}

bool LaunchBrowserUrl(const char* url, const char* extraQuery, int extraLength, PlatformFileSystem& files)
{
    CharString whole(url);
    if (extraQuery) {
        CharString query;
        query.AppendN(extraQuery, extraLength);
        if (query.Length() != extraLength) // text that holds a zero
            TraceAssert();
        const int rest = whole.Length() - query.Length();
        if (rest < 0 || strcmp(whole.Text() + rest, query.Text()) != 0) {
            whole.AppendChar('?');
            whole.Append(query);
        }
    }
    const bool isOption = !IsAsciiLetter(*whole.Text());
    if (isOption || IsScript(whole.Text()))
        return false;
    if (SkipPrefixNoCase(whole.Text(), "mailto:"))
        whole = WithKnownFields(whole.Text());
    for (const char* scheme : { "mailto", "news", "telnet" }) {
        const char* rest = SkipPrefixNoCase(whole.Text(), scheme);
        ZyrelFileString command;
        if (rest && *rest == ':')
            return ReadDefaultValue(files, RegistryRoot::classesRoot, scheme, kCommandKey, command)
                && RunCommandLine(BuildCommandLine(command.GetPlatformChars(), whole.Text()), true);
    }
    return OpenInBrowser(whole.Text(), files);
}
