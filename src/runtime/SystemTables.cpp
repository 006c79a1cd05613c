#include "runtime/SystemTables.h"

#include "memory/Unicode.h"
#include "runtime/WideText.h"

#include <algorithm>
#include <cstring>

Kernel32Api::Kernel32Api()
    : DynamicLibrary("kernel32.dll", true)
{
    Bind(createDirectory, "CreateDirectoryW");
    Bind(createFile, "CreateFileW");
    Bind(createProcess, "CreateProcessW");
    Bind(deleteFile, "DeleteFileW");
    Bind(getModuleFileName, "GetModuleFileNameW");
    Bind(getUserDefaultUILanguage, "GetUserDefaultUILanguage", false);
    Bind(moveFileExA, "MoveFileExA");
    Bind(moveFileEx, "MoveFileExW");
    Bind(removeDirectory, "RemoveDirectoryW");
    Bind(getSystemDirectory, "GetSystemDirectoryW");
    Bind(expandEnvironmentStrings, "ExpandEnvironmentStringsW");
    Bind(findFirstFile, "FindFirstFileW");
    Bind(findNextFile, "FindNextFileW");
    Bind(getFileAttributes, "GetFileAttributesW");
    Bind(setFileAttributes, "SetFileAttributesW");
    Bind(getFileAttributesEx, "GetFileAttributesExW");
    Bind(getCurrentDirectory, "GetCurrentDirectoryW");
    Bind(setCurrentDirectory, "SetCurrentDirectoryW");
    Bind(getTempPath, "GetTempPathW");
    Bind(getTempFileName, "GetTempFileNameW");
    Bind(copyFile, "CopyFileW");
    Bind(getFullPathName, "GetFullPathNameW");
}

User32Api::User32Api()
    : DynamicLibrary("user32.dll", true)
{
    Bind(charUpperBuff, "CharUpperBuffW");
}

Shell32Api::Shell32Api()
    : DynamicLibrary("shell32.dll", true)
{
    Bind(getFolderPath, "SHGetFolderPathW", false);
    Bind(shellExecuteEx, "ShellExecuteExW");
}

VersionApi::VersionApi()
    : DynamicLibrary("version.dll", true)
{
    Bind(getFileVersionInfoSize, "GetFileVersionInfoSizeW");
    Bind(getFileVersionInfo, "GetFileVersionInfoW");
    Bind(verQueryValue, "VerQueryValueW");
}

// ---- Calls with an 8-bit form to fall back to

namespace {

// A path in the system's code page for as long as a call lasts.
class AnsiText {
public:
    explicit AnsiText(const char16_t* text)
        : m_text(text ? UTF16ToCodePageDup(text, kSystemCodePage) : nullptr)
    {
    }
    ~AnsiText() { FixedFree(m_text); }
    AnsiText(const AnsiText&) = delete;
    AnsiText& operator=(const AnsiText&) = delete;
    operator char*() const { return m_text; }

private:
    char* const m_text;
};

bool CopyWide(const char* text, char16_t* out, DWORD size)
{
    const WideText wide = WideText::FromAnsi(text);
    if (DWORD(wide.Length()) >= size)
        return false;
    std::copy_n(wide.Text(), wide.Length() + 1, out);
    return true;
}

} // namespace

bool SystemTables::CreateFolder(const char16_t* path)
{
    return kernel32.createDirectory ? kernel32.createDirectory(path, nullptr)
                                    : CreateDirectoryA(AnsiText(path), nullptr);
}

HANDLE SystemTables::OpenFile(
    const char16_t* path, DWORD access, DWORD share, DWORD disposition, DWORD flags, LPSECURITY_ATTRIBUTES security)
{
    return kernel32.createFile ? kernel32.createFile(path, access, share, security, disposition, flags, nullptr)
                               : CreateFileA(AnsiText(path), access, share, security, disposition, flags, nullptr);
}

bool SystemTables::Delete(const char16_t* path)
{
    return kernel32.deleteFile ? kernel32.deleteFile(path) : DeleteFileA(AnsiText(path));
}

DWORD SystemTables::Attributes(const char16_t* path)
{
    return kernel32.getFileAttributes ? kernel32.getFileAttributes(path) : GetFileAttributesA(AnsiText(path));
}

bool SystemTables::Move(const char16_t* from, const char16_t* to, DWORD flags)
{
    return kernel32.moveFileEx ? kernel32.moveFileEx(from, to, flags)
                               : MoveFileExA(AnsiText(from), AnsiText(to), flags);
}

bool SystemTables::ModulePath(HMODULE module, char16_t* out, DWORD size)
{
    if (kernel32.getModuleFileName) {
        const DWORD length = kernel32.getModuleFileName(module, out, size);
        return length > 0 && length < size;
    }
    char path[MAX_PATH];
    const DWORD length = GetModuleFileNameA(module, path, MAX_PATH);
    return length > 0 && length < MAX_PATH && CopyWide(path, out, size);
}

bool SystemTables::TempFile(char16_t out[MAX_PATH])
{
    if (kernel32.getTempPath && kernel32.getTempFileName) {
        char16_t folder[MAX_PATH];
        const DWORD length = kernel32.getTempPath(MAX_PATH, folder);
        return length > 0 && length < MAX_PATH && kernel32.getTempFileName(folder, u"zyrel", 0, out);
    }
    char folder[MAX_PATH], path[MAX_PATH];
    const DWORD length = GetTempPathA(MAX_PATH, folder);
    return length > 0 && length < MAX_PATH && GetTempFileNameA(folder, "zyrel", 0, path)
        && CopyWide(path, out, MAX_PATH);
}

bool SystemTables::FileVersion(const char16_t* path, VS_FIXEDFILEINFO& out)
{
    const bool isWide = version.getFileVersionInfoSize && version.getFileVersionInfo;
    const AnsiText ansi(isWide ? nullptr : path);
    const DWORD size = isWide ? version.getFileVersionInfoSize(path, nullptr) : GetFileVersionInfoSizeA(ansi, nullptr);
    if (size == 0)
        return false;
    void* block = FixedAlloc(size);
    void* record = nullptr;
    UINT recordSize = 0;
    const bool found
        = (isWide ? version.getFileVersionInfo(path, 0, size, block) : GetFileVersionInfoA(ansi, 0, size, block))
        && VerQueryValueA(block, "\\", &record, &recordSize) && recordSize >= sizeof out;
    if (found)
        memcpy(&out, record, sizeof out);
    FixedFree(block);
    return found;
}

bool SystemTables::StartProcess(const char16_t* program, char16_t* commandLine, const char16_t* folder,
    STARTUPINFOW& startup, PROCESS_INFORMATION& out)
{
    if (kernel32.createProcess)
        return kernel32.createProcess(
            program, commandLine, nullptr, nullptr, FALSE, 0, nullptr, folder, &startup, &out);
    STARTUPINFOA plain = {};
    plain.cb = sizeof plain;
    plain.dwFlags = startup.dwFlags;
    plain.wShowWindow = startup.wShowWindow;
    return CreateProcessA(
        AnsiText(program), AnsiText(commandLine), nullptr, nullptr, FALSE, 0, nullptr, AnsiText(folder), &plain, &out);
}
