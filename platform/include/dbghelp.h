#pragma once

#include "winbase.h"

// Crash dumps.

struct alignas(16) M128A {
    ULONGLONG Low;
    LONGLONG High;
};

// The registers of an x86-64 thread, as dumps hold them.
struct alignas(16) CONTEXT {
    ULONGLONG P1Home, P2Home, P3Home, P4Home, P5Home, P6Home;
    DWORD ContextFlags;
    DWORD MxCsr;
    WORD SegCs, SegDs, SegEs, SegFs, SegGs, SegSs;
    DWORD EFlags;
    ULONGLONG Dr0, Dr1, Dr2, Dr3, Dr6, Dr7;
    ULONGLONG Rax, Rcx, Rdx, Rbx, Rsp, Rbp, Rsi, Rdi;
    ULONGLONG R8, R9, R10, R11, R12, R13, R14, R15;
    ULONGLONG Rip;
    BYTE FltSave[512]; // as FXSAVE writes it
    M128A VectorRegister[26];
    ULONGLONG VectorControl;
    ULONGLONG DebugControl;
    ULONGLONG LastBranchToRip, LastBranchFromRip;
    ULONGLONG LastExceptionToRip, LastExceptionFromRip;
};
static_assert(sizeof(CONTEXT) == 1232);

constexpr DWORD CONTEXT_AMD64_FULL = 0x0010000B;
constexpr DWORD CONTEXT_AMD64_ALL = 0x0010001F;

enum MINIDUMP_TYPE {
    MiniDumpNormal = 0x00000000,
    MiniDumpWithIndirectlyReferencedMemory = 0x00000040,
    MiniDumpWithProcessThreadData = 0x00000100,
};

enum MINIDUMP_STREAM_TYPE {
    ThreadListStream = 3,
    ModuleListStream = 4,
    MemoryListStream = 5,
    ExceptionStream = 6,
    SystemInfoStream = 7,
    CommentStreamA = 10,
};

struct MINIDUMP_EXCEPTION_INFORMATION {
    DWORD ThreadId;
    PEXCEPTION_POINTERS ExceptionPointers;
    BOOL ClientPointers;
};

struct MINIDUMP_USER_STREAM {
    ULONG Type;
    ULONG BufferSize;
    PVOID Buffer;
};

struct MINIDUMP_USER_STREAM_INFORMATION {
    ULONG UserStreamCount;
    MINIDUMP_USER_STREAM* UserStreamArray;
};

enum MINIDUMP_CALLBACK_TYPE {
    ModuleCallback = 0,
    ThreadCallback = 1,
    MemoryCallback = 5,
};

struct MINIDUMP_CALLBACK_INPUT {
    ULONG ProcessId;
    HANDLE ProcessHandle;
    ULONG CallbackType;
};

// The answer to a MemoryCallback: more memory for the dump, until the size is 0.
struct MINIDUMP_CALLBACK_OUTPUT {
    ULONGLONG MemoryBase;
    ULONG MemorySize;
};

using MINIDUMP_CALLBACK_ROUTINE
    = BOOL(WINAPI*)(PVOID parameter, const MINIDUMP_CALLBACK_INPUT* input, MINIDUMP_CALLBACK_OUTPUT* output);

struct MINIDUMP_CALLBACK_INFORMATION {
    MINIDUMP_CALLBACK_ROUTINE CallbackRoutine;
    PVOID CallbackParam;
};

// Writes a dump of this process. It allocates nothing, so a broken heap does no harm.
BOOL WINAPI MiniDumpWriteDump(HANDLE process, DWORD processId, HANDLE file, MINIDUMP_TYPE type,
    const MINIDUMP_EXCEPTION_INFORMATION* exception, const MINIDUMP_USER_STREAM_INFORMATION* userStreams,
    const MINIDUMP_CALLBACK_INFORMATION* callback);
