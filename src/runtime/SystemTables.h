#pragma once

#include "memory/FixedSizeHeap.h"
#include "runtime/DynamicLibrary.h"

#include "windows.h"

// The system calls with wide paths that old systems lack, bound by name. What has an
// 8-bit form falls back to it: use the operations of SystemTables for those.

struct Kernel32Api : DynamicLibrary {
    Kernel32Api();

    decltype(&CreateDirectoryW) createDirectory;
    decltype(&CreateFileW) createFile;
    decltype(&CreateProcessW) createProcess;
    decltype(&DeleteFileW) deleteFile;
    decltype(&GetModuleFileNameW) getModuleFileName;
    decltype(&GetUserDefaultUILanguage) getUserDefaultUILanguage; // optional
    decltype(&MoveFileExA) moveFileExA;
    decltype(&MoveFileExW) moveFileEx;
    decltype(&RemoveDirectoryW) removeDirectory;
    decltype(&GetSystemDirectoryW) getSystemDirectory;
    decltype(&ExpandEnvironmentStringsW) expandEnvironmentStrings;
    decltype(&FindFirstFileW) findFirstFile;
    decltype(&FindNextFileW) findNextFile;
    decltype(&GetFileAttributesW) getFileAttributes;
    decltype(&SetFileAttributesW) setFileAttributes;
    decltype(&GetFileAttributesExW) getFileAttributesEx;
    decltype(&GetCurrentDirectoryW) getCurrentDirectory;
    decltype(&SetCurrentDirectoryW) setCurrentDirectory;
    decltype(&GetTempPathW) getTempPath;
    decltype(&GetTempFileNameW) getTempFileName;
    decltype(&CopyFileW) copyFile;
    decltype(&GetFullPathNameW) getFullPathName;
};

struct User32Api : DynamicLibrary {
    User32Api();

    decltype(&CharUpperBuffW) charUpperBuff;
};

struct Shell32Api : DynamicLibrary {
    Shell32Api();

    decltype(&SHGetFolderPathW) getFolderPath; // optional
    decltype(&ShellExecuteExW) shellExecuteEx;
};

struct VersionApi : DynamicLibrary {
    VersionApi();

    decltype(&GetFileVersionInfoSizeW) getFileVersionInfoSize;
    decltype(&GetFileVersionInfoW) getFileVersionInfo;
    decltype(&VerQueryValueW) verQueryValue;
};

class SystemTables : public FixedObject {
public:
    bool CreateFolder(const char16_t* path);
    HANDLE OpenFile(const char16_t* path, DWORD access, DWORD share, DWORD disposition, DWORD flags,
        LPSECURITY_ATTRIBUTES security = nullptr);
    bool Delete(const char16_t* path);
    DWORD Attributes(const char16_t* path);
    bool Move(const char16_t* from, const char16_t* to, DWORD flags);
    bool ModulePath(HMODULE module, char16_t* out, DWORD size);
    bool TempFile(char16_t out[MAX_PATH]); // makes it
    // The version record of a program file.
    bool FileVersion(const char16_t* path, VS_FIXEDFILEINFO& out);
    bool StartProcess(const char16_t* program, char16_t* commandLine, const char16_t* folder, STARTUPINFOW& startup,
        PROCESS_INFORMATION& out);

    Kernel32Api kernel32;
    User32Api user32;
    Shell32Api shell32;
    VersionApi version;
};
