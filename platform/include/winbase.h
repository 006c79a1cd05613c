/*
 * Declares the kernel interface that the rest of the program calls, with its numbers and
 * structures; code stands here just for the atomic operations. Most calls revolve around a HANDLE:
 * one call creates or opens it, others wait on it, read it or change it, and CloseHandle() ends
 * it. Failure shows in the return value, which differs by family (FALSE, null,
 * INVALID_HANDLE_VALUE or a special number), and the reason must be fetched before another call
 * replaces it. Several structures carry their own size in the first field, which the caller fills
 * in before the call.
 */
#pragma once

#include "windef.h"

// Kernel calls: handles, threads, waiting, memory, files, time, modules,
// processes. A call that fails says why through GetLastError().

// ---- errors

constexpr DWORD ERROR_SUCCESS = 0;
constexpr DWORD ERROR_INVALID_FUNCTION = 1;
constexpr DWORD ERROR_FILE_NOT_FOUND = 2;
constexpr DWORD ERROR_PATH_NOT_FOUND = 3;
constexpr DWORD ERROR_TOO_MANY_OPEN_FILES = 4;
constexpr DWORD ERROR_ACCESS_DENIED = 5;
constexpr DWORD ERROR_INVALID_HANDLE = 6;
constexpr DWORD ERROR_NOT_ENOUGH_MEMORY = 8;
constexpr DWORD ERROR_NOT_SAME_DEVICE = 17;
constexpr DWORD ERROR_NO_MORE_FILES = 18;
constexpr DWORD ERROR_WRITE_PROTECT = 19;
constexpr DWORD ERROR_GEN_FAILURE = 31;
constexpr DWORD ERROR_SHARING_VIOLATION = 32;
constexpr DWORD ERROR_NOT_SUPPORTED = 50;
constexpr DWORD ERROR_BAD_NETPATH = 53;
constexpr DWORD ERROR_FILE_EXISTS = 80;
constexpr DWORD ERROR_INVALID_PARAMETER = 87;
constexpr DWORD ERROR_DISK_FULL = 112;
constexpr DWORD ERROR_INSUFFICIENT_BUFFER = 122;
constexpr DWORD ERROR_INVALID_NAME = 123;
constexpr DWORD ERROR_NEGATIVE_SEEK = 131;
constexpr DWORD ERROR_MOD_NOT_FOUND = 126;
constexpr DWORD ERROR_PROC_NOT_FOUND = 127;
constexpr DWORD ERROR_DIR_NOT_EMPTY = 145;
constexpr DWORD ERROR_ALREADY_EXISTS = 183;
constexpr DWORD ERROR_BAD_EXE_FORMAT = 193;
constexpr DWORD ERROR_FILENAME_EXCED_RANGE = 206;
constexpr DWORD ERROR_MORE_DATA = 234;
constexpr DWORD ERROR_NO_MORE_ITEMS = 259;
constexpr DWORD ERROR_DIRECTORY = 267;
constexpr DWORD ERROR_NOT_OWNER = 288;
constexpr DWORD ERROR_TOO_MANY_POSTS = 298;
constexpr DWORD ERROR_INVALID_ADDRESS = 487;
constexpr DWORD ERROR_ELEVATION_REQUIRED = 740;
constexpr DWORD ERROR_INVALID_FLAGS = 1004;
constexpr DWORD ERROR_NO_UNICODE_TRANSLATION = 1113;
constexpr DWORD ERROR_OLD_WIN_VERSION = 1150;
constexpr DWORD ERROR_INVALID_WINDOW_HANDLE = 1400;
constexpr DWORD ERROR_INVALID_MENU_HANDLE = 1401;
constexpr DWORD ERROR_TLW_WITH_WSCHILD = 1406;
constexpr DWORD ERROR_CANNOT_FIND_WND_CLASS = 1407;
constexpr DWORD ERROR_CLASS_ALREADY_EXISTS = 1410;
constexpr DWORD ERROR_CLASS_HAS_WINDOWS = 1412;
constexpr DWORD ERROR_INVALID_INDEX = 1413;
constexpr DWORD ERROR_INVALID_THREAD_ID = 1444;
constexpr DWORD ERROR_TIMEOUT = 1460;
constexpr DWORD ERROR_INVALID_MONITOR_HANDLE = 1461;
constexpr DWORD ERROR_UNSUPPORTED_TYPE = 1630;
constexpr DWORD ERROR_RESOURCE_DATA_NOT_FOUND = 1812;
constexpr DWORD ERROR_RESOURCE_TYPE_NOT_FOUND = 1813;
constexpr DWORD ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

// Read it directly after the failing call, before any clean-up: CloseHandle() and the like may put
// another number there.
DWORD WINAPI GetLastError();
// Clearing the error to 0 beforehand is the way to tell a real failure from a valid answer that
// looks like one, as with SetFilePointer().
void WINAPI SetLastError(DWORD error);

// ---- handles and waiting

constexpr DWORD INFINITE = 0xFFFFFFFF;
// The limit keeps the answers of a wait apart: 64 objects give WAIT_OBJECT_0 + 0 to 63, abandoned
// mutexes 0x80 to 0xBF, and 0xC0 is already WAIT_IO_COMPLETION.
constexpr DWORD MAXIMUM_WAIT_OBJECTS = 64;
constexpr DWORD WAIT_OBJECT_0 = 0;
constexpr DWORD WAIT_ABANDONED = 0x80;
constexpr DWORD WAIT_ABANDONED_0 = 0x80;
constexpr DWORD WAIT_IO_COMPLETION = 0xC0;
constexpr DWORD WAIT_TIMEOUT = 258;
// Has the same bits as INFINITE, but that one is a timeout passed in and this one an answer.
constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;

constexpr DWORD SYNCHRONIZE = 0x00100000;
// Contains the SYNCHRONIZE bit, so a handle opened with it can also be waited on.
constexpr DWORD THREAD_ALL_ACCESS = 0x001FFFFF;

struct SECURITY_ATTRIBUTES {
    DWORD nLength;
    LPVOID lpSecurityDescriptor;
    BOOL bInheritHandle;
};
using LPSECURITY_ATTRIBUTES = SECURITY_ATTRIBUTES*;

// Closing a thread's or process's handle doesn't end it; it just gives up this reference. Handles
// of FindFirstFileW() go to FindClose() instead.
BOOL WINAPI CloseHandle(HANDLE object);

// A timeout of 0 tests the object without waiting. A successful wait also changes some objects: it
// takes an automatic event, one count of a semaphore or the ownership of a mutex.
DWORD WINAPI WaitForSingleObject(HANDLE object, DWORD ms);
// When alertable, it can return WAIT_IO_COMPLETION after a queued call has run, though the object
// isn't signaled. A caller that wants the object has to wait again, with what is left of its time.
DWORD WINAPI WaitForSingleObjectEx(HANDLE object, DWORD ms, BOOL alertable);
// With all set to FALSE, subtract WAIT_OBJECT_0 from the answer to get the index of the object. If
// several are ready it is the lowest, so a busy object early in the array can starve later ones.
DWORD WINAPI WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all, DWORD ms);
DWORD WINAPI WaitForMultipleObjectsEx(DWORD count, const HANDLE* objects, BOOL all, DWORD ms, BOOL alertable);
void WINAPI Sleep(DWORD ms);
DWORD WINAPI SleepEx(DWORD ms, BOOL alertable);

// Events and semaphores belong to one process: their names mean nothing here.
HANDLE WINAPI CreateEventW(LPSECURITY_ATTRIBUTES security, BOOL manualReset, BOOL signaled, LPCWSTR name);
HANDLE WINAPI CreateEventA(LPSECURITY_ATTRIBUTES security, BOOL manualReset, BOOL signaled, LPCSTR name);
// A manual event stays signaled and lets every waiter through until ResetEvent(). An automatic one
// releases a single waiter and resets itself; setting it twice before anyone waits still releases
// just one.
BOOL WINAPI SetEvent(HANDLE event);
BOOL WINAPI ResetEvent(HANDLE event);
HANDLE WINAPI CreateSemaphoreW(LPSECURITY_ATTRIBUTES security, LONG count, LONG maximum, LPCWSTR name);
// The count may not pass the maximum given at creation. With a maximum of 4 and a count of 3,
// releasing 2 fails and the count stays 3.
BOOL WINAPI ReleaseSemaphore(HANDLE semaphore, LONG count, LPLONG previous);
// A mutex with a name is shared by all processes of the user.
HANDLE WINAPI CreateMutexA(LPSECURITY_ATTRIBUTES security, BOOL owned, LPCSTR name);
HANDLE WINAPI CreateMutexW(LPSECURITY_ATTRIBUTES security, BOOL owned, LPCWSTR name);
HANDLE WINAPI OpenMutexA(DWORD access, BOOL inherit, LPCSTR name);
// Ownership belongs to a thread and is counted: a thread that waited twice must release twice, and
// another thread can't do it in its place. WAIT_ABANDONED means that the owner ended without this,
// so the shared data may be half changed, though the waiter now owns the mutex.
BOOL WINAPI ReleaseMutex(HANDLE mutex);

// ---- threads

using LPTHREAD_START_ROUTINE = DWORD(WINAPI*)(LPVOID parameter);
using PAPCFUNC = void(CALLBACK*)(ULONG_PTR data);

// Makes the stackSize of CreateThread() the address space set aside, rather than the part
// committed at the start.
constexpr DWORD STACK_SIZE_PARAM_IS_A_RESERVATION = 0x00010000;

constexpr int THREAD_PRIORITY_LOWEST = -2;
constexpr int THREAD_PRIORITY_BELOW_NORMAL = -1;
constexpr int THREAD_PRIORITY_NORMAL = 0;
constexpr int THREAD_PRIORITY_ABOVE_NORMAL = 1;
constexpr int THREAD_PRIORITY_HIGHEST = 2;
constexpr int THREAD_PRIORITY_TIME_CRITICAL = 15;

// TlsAlloc() answers this when it fails. 0 can't serve for that, since it is a valid index.
constexpr DWORD TLS_OUT_OF_INDEXES = 0xFFFFFFFF;

// Its stack lies below 4 GB. A stack size above the usual one is honoured.
HANDLE WINAPI CreateThread(LPSECURITY_ATTRIBUTES security, SIZE_T stackSize, LPTHREAD_START_ROUTINE start,
    LPVOID parameter, DWORD flags, LPDWORD threadId);
HANDLE WINAPI OpenThread(DWORD access, BOOL inherit, DWORD threadId);
// Control doesn't come back, so whatever must be released or unlocked has to be done before the
// call.
[[noreturn]] void WINAPI ExitThread(DWORD exitCode);
BOOL WINAPI GetExitCodeThread(HANDLE thread, LPDWORD exitCode);
BOOL WINAPI SetThreadPriority(HANDLE thread, int priority);
// On which of the first 64 processors it may run. Answers the mask before, 0 when it is refused.
DWORD_PTR WINAPI SetThreadAffinityMask(HANDLE thread, DWORD_PTR mask);
DWORD WINAPI GetCurrentThreadId();
// Stands for whichever thread uses it. To let another thread refer to this one, pass on
// GetCurrentThreadId() and let it call OpenThread().
HANDLE WINAPI GetCurrentThread();
// Runs apc on the thread at its next alertable wait.
DWORD WINAPI QueueUserAPC(PAPCFUNC apc, HANDLE thread, ULONG_PTR data);

// One index serves all threads, and each has its own value under it, null at first. Allocate it
// once and share the number; TlsFree() gives back the index but not what the values point to.
DWORD WINAPI TlsAlloc();
BOOL WINAPI TlsFree(DWORD index);
// Null can be a stored value as well as a failure; just the last error tells them apart.
LPVOID WINAPI TlsGetValue(DWORD index);
BOOL WINAPI TlsSetValue(DWORD index, LPVOID value);

// ---- locks and atomic numbers

// Recursive. The content is the layer's own.
struct CRITICAL_SECTION {
    // The bytes mean something to the section calls alone. Initialize them before the first use,
    // and don't copy or move a section once it is in use, since waiting threads refer to this
    // address.
    alignas(8) unsigned char storage[48];
};
using LPCRITICAL_SECTION = CRITICAL_SECTION*;

void WINAPI InitializeCriticalSection(LPCRITICAL_SECTION section);
BOOL WINAPI InitializeCriticalSectionAndSpinCount(LPCRITICAL_SECTION section, DWORD spinCount);
void WINAPI EnterCriticalSection(LPCRITICAL_SECTION section);
// Returns FALSE instead of waiting when another thread is inside. Leave the section only after
// TRUE.
BOOL WINAPI TryEnterCriticalSection(LPCRITICAL_SECTION section);
// As the lock is recursive, each successful enter needs its own leave; one too few keeps other
// threads out for good.
void WINAPI LeaveCriticalSection(LPCRITICAL_SECTION section);
void WINAPI DeleteCriticalSection(LPCRITICAL_SECTION section);

// Answers the new value: two threads that raise 0 at once get 1 and 2, in some order. Use the
// answer instead of reading the variable again, which may have changed meanwhile.
inline LONG InterlockedIncrement(volatile LONG* value)
{
    return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST);
}
// With a reference count, exactly one caller gets 0, and that one may destroy the object.
inline LONG InterlockedDecrement(volatile LONG* value)
{
    return __atomic_sub_fetch(value, 1, __ATOMIC_SEQ_CST);
}
inline LONG InterlockedExchange(volatile LONG* value, LONG newValue)
{
    return __atomic_exchange_n(value, newValue, __ATOMIC_SEQ_CST);
}
// Answers the value before the addition, unlike InterlockedIncrement(): with 5 and an add of 3 it
// returns 5 and leaves 8. A negative add subtracts.
inline LONG InterlockedExchangeAdd(volatile LONG* value, LONG add)
{
    return __atomic_fetch_add(value, add, __ATOMIC_SEQ_CST);
}
// Stores newValue when value equals expected; answers what was there.
inline LONG InterlockedCompareExchange(volatile LONG* value, LONG newValue, LONG expected)
{
    // When the comparison fails, the builtin writes the value it found into expected; when it
    // succeeds, expected already equals the old value. Returning it is right both ways: 5 with
    // expected 5 and new 9 becomes 9 and answers 5, while 7 stays and answers 7. The false asks
    // for the strong form, which doesn't fail without cause, so an answer equal to the caller's
    // expected proves the store.
    __atomic_compare_exchange_n(value, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
    return expected;
}
// Exchanging with null takes a pointer out of a shared place, so that just one thread gets it and
// may free it.
inline PVOID InterlockedExchangePointer(PVOID volatile* value, PVOID newValue)
{
    return __atomic_exchange_n(value, newValue, __ATOMIC_SEQ_CST);
}
inline PVOID InterlockedCompareExchangePointer(PVOID volatile* value, PVOID newValue, PVOID expected)
{
    // The same trick with expected as above. For an object made on first use, expect null: whoever
    // gets null back has stored its own, and a later thread gets the winner's pointer and must
    // discard its own. Addresses alone are compared, so a new object at a freed one's address
    // counts as unchanged.
    __atomic_compare_exchange_n(value, &expected, newValue, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
    return expected;
}

// ---- memory

constexpr DWORD PAGE_NOACCESS = 0x01;
// Protections are alternatives, not bits to be combined; just PAGE_GUARD is added to one of them.
constexpr DWORD PAGE_READONLY = 0x02;
constexpr DWORD PAGE_READWRITE = 0x04;
constexpr DWORD PAGE_EXECUTE_READ = 0x20;
constexpr DWORD PAGE_EXECUTE_READWRITE = 0x40; // refused: pages are writable or executable
constexpr DWORD PAGE_GUARD = 0x100;

// Reserving claims addresses, committing makes them usable; 0x3000 does both at once. Touching
// pages that are merely reserved faults.
constexpr DWORD MEM_COMMIT = 0x1000;
constexpr DWORD MEM_RESERVE = 0x2000;
constexpr DWORD MEM_DECOMMIT = 0x4000;
constexpr DWORD MEM_RELEASE = 0x8000;
// This one is a State in MEMORY_BASIC_INFORMATION, and the three after it are values of its Type.
constexpr DWORD MEM_FREE = 0x10000;
constexpr DWORD MEM_PRIVATE = 0x20000;
constexpr DWORD MEM_MAPPED = 0x40000;
constexpr DWORD MEM_IMAGE = 0x1000000;

struct MEMORY_BASIC_INFORMATION {
    PVOID BaseAddress;
    PVOID AllocationBase;
    DWORD AllocationProtect;
    // Adding it to BaseAddress gives the next region to ask about: 0x10000 with a size of 0x3000
    // leads on to 0x13000.
    SIZE_T RegionSize; // of the pages from BaseAddress on that are alike
    DWORD State;
    DWORD Protect;
    DWORD Type;
};
using PMEMORY_BASIC_INFORMATION = MEMORY_BASIC_INFORMATION*;

// Without an address it picks one below 4 GB (2 GB under AddressSanitizer); a
// taken address gives null and ERROR_INVALID_ADDRESS. Fresh pages read as zero.
LPVOID WINAPI VirtualAlloc(LPVOID address, SIZE_T size, DWORD type, DWORD protect);
// MEM_RELEASE takes the address that VirtualAlloc() returned and a size of 0, and gives up the
// whole allocation. MEM_DECOMMIT takes a range and keeps its addresses reserved.
BOOL WINAPI VirtualFree(LPVOID address, SIZE_T size, DWORD type);
// Keep oldProtect to put the protection back after a short change.
BOOL WINAPI VirtualProtect(LPVOID address, SIZE_T size, DWORD protect, PDWORD oldProtect);
SIZE_T WINAPI VirtualQuery(LPCVOID address, PMEMORY_BASIC_INFORMATION information, SIZE_T size);

constexpr UINT GMEM_FIXED = 0x0000;
// A movable block's handle isn't its address; GlobalLock() gives that. A fixed block's handle is
// the address. GMEM_FIXED is 0, so it can't be tested for with &.
constexpr UINT GMEM_MOVEABLE = 0x0002;
constexpr UINT GMEM_ZEROINIT = 0x0040;
constexpr UINT GMEM_DDESHARE = 0x2000;
constexpr UINT GHND = GMEM_MOVEABLE | GMEM_ZEROINIT;
constexpr UINT GPTR = GMEM_FIXED | GMEM_ZEROINIT;

HGLOBAL WINAPI GlobalAlloc(UINT flags, SIZE_T size);
// The block may move, and on failure the old one remains valid. Put the answer in a second
// variable, or a null overwrites the last reference to it. HeapReAlloc() works alike.
HGLOBAL WINAPI GlobalReAlloc(HGLOBAL memory, SIZE_T size, UINT flags);
HGLOBAL WINAPI GlobalFree(HGLOBAL memory);
// Pair it with GlobalUnlock(), and don't use the pointer after that.
LPVOID WINAPI GlobalLock(HGLOBAL memory);
BOOL WINAPI GlobalUnlock(HGLOBAL memory);
// May be more than was asked for, so it is no substitute for a length stored with the data.
SIZE_T WINAPI GlobalSize(HGLOBAL memory);
// Null means success here, and a failure hands the same handle back.
HLOCAL WINAPI LocalFree(HLOCAL memory);

constexpr DWORD HEAP_ZERO_MEMORY = 0x08;

HANDLE WINAPI GetProcessHeap();
LPVOID WINAPI HeapAlloc(HANDLE heap, DWORD flags, SIZE_T size);
LPVOID WINAPI HeapReAlloc(HANDLE heap, DWORD flags, LPVOID memory, SIZE_T size);
BOOL WINAPI HeapFree(HANDLE heap, DWORD flags, LPVOID memory);
SIZE_T WINAPI HeapSize(HANDLE heap, DWORD flags, LPCVOID memory);

// ---- mappings

constexpr DWORD FILE_MAP_COPY = 0x0001;
constexpr DWORD FILE_MAP_WRITE = 0x0002;
constexpr DWORD FILE_MAP_READ = 0x0004;
// Includes the bits of copy, write and read (0x1F contains 1, 2 and 4), so a test for
// FILE_MAP_COPY with & is also true for full access.
constexpr DWORD FILE_MAP_ALL_ACCESS = 0x000F001F;

// With INVALID_HANDLE_VALUE it is plain memory, shared by name among the
// processes of the user. GetLastError() is ERROR_ALREADY_EXISTS or 0.
HANDLE WINAPI CreateFileMappingA(
    HANDLE file, LPSECURITY_ATTRIBUTES security, DWORD protect, DWORD sizeHigh, DWORD sizeLow, LPCSTR name);
HANDLE WINAPI OpenFileMappingA(DWORD access, BOOL inherit, LPCSTR name);
// The offset is split into halves and must be a multiple of dwAllocationGranularity. A size of 0
// maps up to the end. The view stays valid after the mapping's handle is closed, until
// UnmapViewOfFile() gets the same address.
LPVOID WINAPI MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size);
BOOL WINAPI UnmapViewOfFile(LPCVOID address);

// ---- files

constexpr DWORD GENERIC_READ = 0x80000000;
constexpr DWORD GENERIC_WRITE = 0x40000000;
constexpr DWORD FILE_READ_DATA = 0x0001;
constexpr DWORD FILE_WRITE_DATA = 0x0002;

constexpr DWORD FILE_SHARE_READ = 1;
constexpr DWORD FILE_SHARE_WRITE = 2;
constexpr DWORD FILE_SHARE_DELETE = 4;

// The five differ in what they do with a file that exists or is missing. CREATE_NEW fails if it
// exists, CREATE_ALWAYS empties it, OPEN_ALWAYS keeps its content; OPEN_EXISTING and
// TRUNCATE_EXISTING fail if it is missing.
constexpr DWORD CREATE_NEW = 1;
constexpr DWORD CREATE_ALWAYS = 2;
constexpr DWORD OPEN_EXISTING = 3;
constexpr DWORD OPEN_ALWAYS = 4;
constexpr DWORD TRUNCATE_EXISTING = 5;

// Flags and attributes travel in one argument of CreateFileW(). They can be joined with | because
// the flags begin at 0x00200000, above the attributes.
constexpr DWORD FILE_FLAG_WRITE_THROUGH = 0x80000000;
constexpr DWORD FILE_FLAG_RANDOM_ACCESS = 0x10000000;
constexpr DWORD FILE_FLAG_SEQUENTIAL_SCAN = 0x08000000;
constexpr DWORD FILE_FLAG_DELETE_ON_CLOSE = 0x04000000;
// Needed to open a folder instead of a file.
constexpr DWORD FILE_FLAG_BACKUP_SEMANTICS = 0x02000000;
constexpr DWORD FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000; // follows no link

constexpr DWORD FILE_ATTRIBUTE_READONLY = 0x01;
constexpr DWORD FILE_ATTRIBUTE_HIDDEN = 0x02;
constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;
constexpr DWORD FILE_ATTRIBUTE_TEMPORARY = 0x100;
// Compare with this before testing single bits: it has all of them set, so a missing path would
// pass for a folder.
constexpr DWORD INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;

constexpr DWORD FILE_BEGIN = 0;
constexpr DWORD FILE_CURRENT = 1;
constexpr DWORD FILE_END = 2;
// Also the valid low half of some sizes, for example of a file of 4294967295 bytes. Then just the
// last error decides; GetFileSizeEx() has no such case.
constexpr DWORD INVALID_FILE_SIZE = 0xFFFFFFFF;
constexpr DWORD INVALID_SET_FILE_POINTER = 0xFFFFFFFF;

constexpr DWORD MOVEFILE_REPLACE_EXISTING = 1;
constexpr DWORD MOVEFILE_COPY_ALLOWED = 2;
constexpr DWORD MOVEFILE_WRITE_THROUGH = 8;

// Declared without its content, so with this header alone a caller can pass nothing but null or a
// pointer it was given.
struct OVERLAPPED;

struct WIN32_FILE_ATTRIBUTE_DATA {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    // The size is high * 2^32 + low: 1 and 5 make 4294967301. Widen the high half to 64 bits
    // before shifting it.
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
};

struct BY_HANDLE_FILE_INFORMATION {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD dwVolumeSerialNumber;
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
    DWORD nNumberOfLinks;
    // The two index halves together with the volume's serial number identify a file, so two paths
    // can be checked for leading to the same one.
    DWORD nFileIndexHigh;
    DWORD nFileIndexLow;
};
using LPBY_HANDLE_FILE_INFORMATION = BY_HANDLE_FILE_INFORMATION*;

struct WIN32_FIND_DATAW {
    DWORD dwFileAttributes;
    FILETIME ftCreationTime;
    FILETIME ftLastAccessTime;
    FILETIME ftLastWriteTime;
    DWORD nFileSizeHigh;
    DWORD nFileSizeLow;
    DWORD dwReserved0;
    DWORD dwReserved1;
    // The bare name, without the folder of the pattern; the caller has to put that in front again.
    WCHAR cFileName[MAX_PATH];
    WCHAR cAlternateFileName[14];
};
using LPWIN32_FIND_DATAW = WIN32_FIND_DATAW*;

// With this single level, GetFileAttributesExW() writes a WIN32_FILE_ATTRIBUTE_DATA through its
// untyped pointer, so the caller must pass one.
enum GET_FILEEX_INFO_LEVELS { GetFileExInfoStandard };

// Paths are those of this machine. Both slashes separate, a leading "\\?\" and a
// drive letter are dropped, and names differ by case. Answers have backslashes.
HANDLE WINAPI CreateFileW(LPCWSTR path, DWORD access, DWORD share, LPSECURITY_ATTRIBUTES security, DWORD disposition,
    DWORD flags, HANDLE templateFile);
// Failure is INVALID_HANDLE_VALUE, not null as from CreateEventW(). An unchecked failure handed to
// CreateFileMappingA() would ask for plain shared memory instead of the file.
HANDLE WINAPI CreateFileA(LPCSTR path, DWORD access, DWORD share, LPSECURITY_ATTRIBUTES security, DWORD disposition,
    DWORD flags, HANDLE templateFile);
// At the end of a file it succeeds with a sizeRead of 0, so a loop must look at both the answer
// and the count.
BOOL WINAPI ReadFile(HANDLE file, LPVOID buffer, DWORD size, LPDWORD sizeRead, OVERLAPPED* overlapped);
BOOL WINAPI WriteFile(HANDLE file, LPCVOID buffer, DWORD size, LPDWORD sizeWritten, OVERLAPPED* overlapped);
// distanceHigh is the upper half of the distance going in and of the new position coming out.
// Without it the distance is a signed 32-bit number.
DWORD WINAPI SetFilePointer(HANDLE file, LONG distance, PLONG distanceHigh, DWORD origin);
BOOL WINAPI SetFilePointerEx(HANDLE file, LARGE_INTEGER distance, PLARGE_INTEGER position, DWORD origin);
DWORD WINAPI GetFileSize(HANDLE file, LPDWORD sizeHigh);
BOOL WINAPI GetFileSizeEx(HANDLE file, PLARGE_INTEGER size);
// Cuts or extends the file at the current position, so move there first.
BOOL WINAPI SetEndOfFile(HANDLE file);
BOOL WINAPI FlushFileBuffers(HANDLE file);
BOOL WINAPI GetFileInformationByHandle(HANDLE file, LPBY_HANDLE_FILE_INFORMATION information);
DWORD WINAPI GetFinalPathNameByHandleW(HANDLE file, LPWSTR path, DWORD size, DWORD flags);

DWORD WINAPI GetFileAttributesW(LPCWSTR path);
DWORD WINAPI GetFileAttributesA(LPCSTR path);
BOOL WINAPI SetFileAttributesW(LPCWSTR path, DWORD attributes);
BOOL WINAPI GetFileAttributesExW(LPCWSTR path, GET_FILEEX_INFO_LEVELS level, LPVOID information);
BOOL WINAPI DeleteFileW(LPCWSTR path);
BOOL WINAPI DeleteFileA(LPCSTR path);
BOOL WINAPI MoveFileW(LPCWSTR from, LPCWSTR to);
// Replaces an existing target just with MOVEFILE_REPLACE_EXISTING; MoveFileW() has no such choice
// and fails.
BOOL WINAPI MoveFileExW(LPCWSTR from, LPCWSTR to, DWORD flags);
BOOL WINAPI MoveFileExA(LPCSTR from, LPCSTR to, DWORD flags);
BOOL WINAPI CopyFileW(LPCWSTR from, LPCWSTR to, BOOL failIfExists);
BOOL WINAPI CreateDirectoryW(LPCWSTR path, LPSECURITY_ATTRIBUTES security);
BOOL WINAPI CreateDirectoryA(LPCSTR path, LPSECURITY_ATTRIBUTES security);
BOOL WINAPI RemoveDirectoryW(LPCWSTR path);

// The first match is already in found when this returns, so handle it before calling
// FindNextFileW(). No match gives INVALID_HANDLE_VALUE, which must not go to FindClose().
HANDLE WINAPI FindFirstFileW(LPCWSTR pattern, LPWIN32_FIND_DATAW found);
// FALSE is also the normal end; ERROR_NO_MORE_FILES distinguishes it from a real failure.
BOOL WINAPI FindNextFileW(HANDLE search, LPWIN32_FIND_DATAW found);
BOOL WINAPI FindClose(HANDLE search);

// Each answers the length without the terminating 0, or, when the buffer is too
// small, the size that it takes with it.
DWORD WINAPI GetFullPathNameW(LPCWSTR path, DWORD size, LPWSTR buffer, LPWSTR* filePart);
// A path of 9 characters answers 9 if the buffer holds 260, but 10 if it holds 5. It has worked
// when the answer is above 0 and below size.
DWORD WINAPI GetCurrentDirectoryW(DWORD size, LPWSTR buffer);
DWORD WINAPI GetTempPathW(DWORD size, LPWSTR buffer);
DWORD WINAPI GetTempPathA(DWORD size, LPSTR buffer);
UINT WINAPI GetSystemDirectoryW(LPWSTR buffer, UINT size);

BOOL WINAPI SetCurrentDirectoryW(LPCWSTR path);
// With unique 0 it finds a free name and creates the empty file, which the caller must delete.
// Another number just goes into the name. path needs room for MAX_PATH characters.
UINT WINAPI GetTempFileNameW(LPCWSTR folder, LPCWSTR prefix, UINT unique, LPWSTR path);
UINT WINAPI GetTempFileNameA(LPCSTR folder, LPCSTR prefix, UINT unique, LPSTR path);
BOOL WINAPI GetVolumeInformationW(LPCWSTR root, LPWSTR name, DWORD nameSize, LPDWORD serial, LPDWORD maxNameLength,
    LPDWORD flags, LPWSTR fileSystem, DWORD fileSystemSize);

// ---- the system, environment and time

struct SYSTEM_INFO {
    WORD wProcessorArchitecture; // 9: x86-64
    WORD wReserved;
    DWORD dwPageSize;
    LPVOID lpMinimumApplicationAddress;
    LPVOID lpMaximumApplicationAddress;
    DWORD_PTR dwActiveProcessorMask;
    DWORD dwNumberOfProcessors;
    DWORD dwProcessorType;
    DWORD dwAllocationGranularity;
    WORD wProcessorLevel;
    WORD wProcessorRevision;
};
using LPSYSTEM_INFO = SYSTEM_INFO*;

struct MEMORYSTATUSEX {
    // Set to the size of the structure before the call.
    DWORD dwLength;
    DWORD dwMemoryLoad; // percent
    DWORDLONG ullTotalPhys;
    DWORDLONG ullAvailPhys;
    DWORDLONG ullTotalPageFile;
    DWORDLONG ullAvailPageFile;
    DWORDLONG ullTotalVirtual;
    DWORDLONG ullAvailVirtual;
    DWORDLONG ullAvailExtendedVirtual;
};
using LPMEMORYSTATUSEX = MEMORYSTATUSEX*;

constexpr DWORD VER_PLATFORM_WIN32_WINDOWS = 1;
constexpr DWORD VER_PLATFORM_WIN32_NT = 2;
constexpr BYTE VER_NT_WORKSTATION = 1;
constexpr WORD VER_SUITE_WH_SERVER = 0x8000;

struct OSVERSIONINFOW {
    DWORD dwOSVersionInfoSize;
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;
    WCHAR szCSDVersion[128];
};
using LPOSVERSIONINFOW = OSVERSIONINFOW*;

// Begins with the fields of OSVERSIONINFOW, so its address can go to GetVersionExW().
// dwOSVersionInfoSize tells which of the two it is, and must be the larger size for the added
// fields to be filled.
struct OSVERSIONINFOEXW : OSVERSIONINFOW {
    WORD wServicePackMajor;
    WORD wServicePackMinor;
    WORD wSuiteMask;
    BYTE wProductType;
    BYTE wReserved;
};
using LPOSVERSIONINFOEXW = OSVERSIONINFOEXW*;

struct OSVERSIONINFOA {
    DWORD dwOSVersionInfoSize;
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;
    CHAR szCSDVersion[128];
};
using LPOSVERSIONINFOA = OSVERSIONINFOA*;

// One bit for each field, so that VerifyVersionInfoW() can take several: major and minor version
// together are 0x03. The conditions further down are plain numbers and aren't combined.
constexpr DWORD VER_MINORVERSION = 0x01;
constexpr DWORD VER_MAJORVERSION = 0x02;
constexpr DWORD VER_BUILDNUMBER = 0x04;
constexpr DWORD VER_PLATFORMID = 0x08;
constexpr DWORD VER_SERVICEPACKMINOR = 0x10;
constexpr DWORD VER_SERVICEPACKMAJOR = 0x20;
constexpr DWORD VER_SUITENAME = 0x40;
constexpr DWORD VER_PRODUCT_TYPE = 0x80;
constexpr BYTE VER_EQUAL = 1;
constexpr BYTE VER_GREATER = 2;
constexpr BYTE VER_GREATER_EQUAL = 3;
constexpr BYTE VER_LESS = 4;
constexpr BYTE VER_LESS_EQUAL = 5;
constexpr BYTE VER_AND = 6;
constexpr BYTE VER_OR = 7;

void WINAPI GetSystemInfo(LPSYSTEM_INFO information);
void WINAPI GetNativeSystemInfo(LPSYSTEM_INFO information);
BOOL WINAPI GlobalMemoryStatusEx(LPMEMORYSTATUSEX status);
BOOL WINAPI GetVersionExW(LPOSVERSIONINFOW information);
BOOL WINAPI GetVersionExA(LPOSVERSIONINFOA information);
// Adds one condition to those passed in and answers the result; start with 0 and feed each answer
// into the next call. VerifyVersionInfoW() needs a condition for each bit in types.
ULONGLONG WINAPI VerSetConditionMask(ULONGLONG conditions, DWORD type, BYTE condition);
BOOL WINAPI VerifyVersionInfoW(LPOSVERSIONINFOEXW information, DWORD types, ULONGLONG conditions);

// Counts the terminating 0 in its answer, unlike the path calls above. An answer above size means
// that the buffer was too small.
DWORD WINAPI ExpandEnvironmentStringsW(LPCWSTR text, LPWSTR buffer, DWORD size);
DWORD WINAPI ExpandEnvironmentStringsA(LPCSTR text, LPSTR buffer, DWORD size);

struct SYSTEMTIME {
    WORD wYear;
    WORD wMonth;     // from 1
    WORD wDayOfWeek; // 0: Sunday
    WORD wDay;
    WORD wHour;
    WORD wMinute;
    WORD wSecond;
    WORD wMilliseconds;
};
using LPSYSTEMTIME = SYSTEMTIME*;

// A transition date with wYear 0 is a rule: the wDay-th (5: last) wDayOfWeek of
// wMonth. wMonth is 0 in a zone without such a rule.
struct TIME_ZONE_INFORMATION {
    // One hour east of Greenwich it is -60, so 12:00 there is 11:00 UTC.
    LONG Bias; // minutes; UTC = local time + bias
    WCHAR StandardName[32];
    SYSTEMTIME StandardDate;
    LONG StandardBias;
    WCHAR DaylightName[32];
    SYSTEMTIME DaylightDate;
    // Added to Bias while daylight time holds: -60 and -60 make -120, and 12:00 is then 10:00 UTC.
    LONG DaylightBias;
};
using LPTIME_ZONE_INFORMATION = TIME_ZONE_INFORMATION*;

constexpr DWORD TIME_ZONE_ID_UNKNOWN = 0;
constexpr DWORD TIME_ZONE_ID_STANDARD = 1;
constexpr DWORD TIME_ZONE_ID_DAYLIGHT = 2;
constexpr DWORD TIME_ZONE_ID_INVALID = 0xFFFFFFFF;

// Milliseconds in 32 bits, which start over after about 49.7 days. Subtract two readings as DWORDs
// rather than comparing them: from 0xFFFFFFF0 to 0x10 is 0x20, or 32 ms.
DWORD WINAPI GetTickCount();
// Has no unit by itself: divide a difference by the frequency to get seconds. For ms, multiply by
// 1000 before dividing, or whole-number division drops the fraction.
BOOL WINAPI QueryPerformanceCounter(PLARGE_INTEGER count);
BOOL WINAPI QueryPerformanceFrequency(PLARGE_INTEGER frequency);
void WINAPI GetSystemTime(LPSYSTEMTIME time);
BOOL WINAPI SystemTimeToFileTime(const SYSTEMTIME* time, LPFILETIME fileTime);
BOOL WINAPI FileTimeToSystemTime(const FILETIME* fileTime, LPSYSTEMTIME time);
LONG WINAPI CompareFileTime(const FILETIME* first, const FILETIME* second);
DWORD WINAPI GetTimeZoneInformation(LPTIME_ZONE_INFORMATION information);

// ---- modules and resources

// Numbers in place of names.
#define MAKEINTRESOURCEW(id) (reinterpret_cast<LPCWSTR>(static_cast<ULONG_PTR>(static_cast<WORD>(id))))
// Tells a number from a real name, whose address lies above 0xFFFF: 101 becomes the address 0x65,
// and shifting by 16 leaves 0. Test this before reading a name as text. MAKEINTRESOURCEW() keeps
// 16 bits, so 65537 would turn into 1.
#define IS_INTRESOURCE(name) (reinterpret_cast<ULONG_PTR>(name) >> 16 == 0)

#define RT_ICON MAKEINTRESOURCEW(3)
#define RT_MENU MAKEINTRESOURCEW(4)
#define RT_DIALOG MAKEINTRESOURCEW(5)
#define RT_ACCELERATOR MAKEINTRESOURCEW(9)

// Knows the libraries of the system that exist here and those that the program
// carries, by name; no folder is ever searched.
HMODULE WINAPI LoadLibraryW(LPCWSTR name);
HMODULE WINAPI LoadLibraryA(LPCSTR name);
BOOL WINAPI FreeLibrary(HMODULE module);
// The answer has no useful signature; cast it to the exact type of the function, calling
// convention included, and check for null first.
FARPROC WINAPI GetProcAddress(HMODULE module, LPCSTR name);
// Doesn't add a reference, so its answer isn't to be passed to FreeLibrary().
HMODULE WINAPI GetModuleHandleW(LPCWSTR name);
// A null module means the program itself. A path that doesn't fit is cut and the answer equals
// size, so that value has to count as a failure.
DWORD WINAPI GetModuleFileNameW(HMODULE module, LPWSTR buffer, DWORD size);
DWORD WINAPI GetModuleFileNameA(HMODULE module, LPSTR buffer, DWORD size);

HRSRC WINAPI FindResourceW(HMODULE module, LPCWSTR name, LPCWSTR type);
// Takes type before name, the reverse of FindResourceW(). Both have the same C++ type, so the
// compiler won't notice a swap.
HRSRC WINAPI FindResourceExW(HMODULE module, LPCWSTR type, LPCWSTR name, WORD language);
// The middle step from the HRSRC to the bytes: find, load, then LockResource() for the address.
// The length comes from SizeofResource(), which takes the HRSRC and not this answer.
HGLOBAL WINAPI LoadResource(HMODULE module, HRSRC resource);
LPVOID WINAPI LockResource(HGLOBAL resource);
DWORD WINAPI SizeofResource(HMODULE module, HRSRC resource);
// In the user's language, else in English.
int WINAPI LoadStringW(HINSTANCE module, UINT id, LPWSTR buffer, int size);

// ---- processes

constexpr DWORD PROCESS_VM_READ = 0x0010;
constexpr DWORD PROCESS_QUERY_INFORMATION = 0x0400;
constexpr DWORD PROCESS_QUERY_LIMITED_INFORMATION = 0x1000;

constexpr DWORD CREATE_NO_WINDOW = 0x08000000;
constexpr DWORD STARTF_USESHOWWINDOW = 0x00000001;

struct STARTUPINFOW {
    // The size of the structure. Zero the rest, since dwFlags decides which fields count;
    // wShowWindow, for one, needs STARTF_USESHOWWINDOW.
    DWORD cb;
    LPWSTR lpReserved;
    LPWSTR lpDesktop;
    LPWSTR lpTitle;
    DWORD dwX;
    DWORD dwY;
    DWORD dwXSize;
    DWORD dwYSize;
    DWORD dwXCountChars;
    DWORD dwYCountChars;
    DWORD dwFillAttribute;
    DWORD dwFlags;
    WORD wShowWindow;
    WORD cbReserved2;
    LPBYTE lpReserved2;
    HANDLE hStdInput;
    HANDLE hStdOutput;
    HANDLE hStdError;
};
using LPSTARTUPINFOW = STARTUPINFOW*;

struct STARTUPINFOA {
    DWORD cb;
    LPSTR lpReserved;
    LPSTR lpDesktop;
    LPSTR lpTitle;
    DWORD dwX;
    DWORD dwY;
    DWORD dwXSize;
    DWORD dwYSize;
    DWORD dwXCountChars;
    DWORD dwYCountChars;
    DWORD dwFillAttribute;
    DWORD dwFlags;
    WORD wShowWindow;
    WORD cbReserved2;
    LPBYTE lpReserved2;
    HANDLE hStdInput;
    HANDLE hStdOutput;
    HANDLE hStdError;
};
using LPSTARTUPINFOA = STARTUPINFOA*;

struct PROCESS_INFORMATION {
    // Both handles belong to the caller after a successful start and need CloseHandle() each, even
    // if just the process is of interest.
    HANDLE hProcess;
    HANDLE hThread;
    DWORD dwProcessId;
    DWORD dwThreadId;
};
using LPPROCESS_INFORMATION = PROCESS_INFORMATION*;

HANDLE WINAPI GetCurrentProcess();
DWORD WINAPI GetCurrentProcessId();
HANDLE WINAPI OpenProcess(DWORD access, BOOL inherit, DWORD processId);
// commandLine isn't const: pass a buffer that may be written to, not a literal.
BOOL WINAPI CreateProcessW(LPCWSTR program, LPWSTR commandLine, LPSECURITY_ATTRIBUTES processSecurity,
    LPSECURITY_ATTRIBUTES threadSecurity, BOOL inheritHandles, DWORD flags, LPVOID environment, LPCWSTR folder,
    LPSTARTUPINFOW startup, LPPROCESS_INFORMATION information);
BOOL WINAPI CreateProcessA(LPCSTR program, LPSTR commandLine, LPSECURITY_ATTRIBUTES processSecurity,
    LPSECURITY_ATTRIBUTES threadSecurity, BOOL inheritHandles, DWORD flags, LPVOID environment, LPCSTR folder,
    LPSTARTUPINFOA startup, LPPROCESS_INFORMATION information);
DWORD WINAPI WaitForInputIdle(HANDLE process, DWORD ms);
BOOL WINAPI GetExitCodeProcess(HANDLE process, LPDWORD exitCode);
// Flushes output; runs no destructor.
[[noreturn]] void WINAPI ExitProcess(UINT exitCode);
BOOL WINAPI GetProcessTimes(
    HANDLE process, LPFILETIME created, LPFILETIME exited, LPFILETIME kernelTime, LPFILETIME userTime);
BOOL WINAPI GetProcessAffinityMask(HANDLE process, PDWORD_PTR processMask, PDWORD_PTR systemMask);
BOOL WINAPI IsWow64Process(HANDLE process, PBOOL isWow64);
// size holds the buffer's room in characters going in and the path's length coming out, so set it
// again before each call.
BOOL WINAPI QueryFullProcessImageNameW(HANDLE process, DWORD flags, LPWSTR path, PDWORD size);

struct PROCESS_MEMORY_COUNTERS {
    DWORD cb;
    SIZE_T WorkingSetSize;
};

BOOL WINAPI GetProcessMemoryInfo(HANDLE process, PROCESS_MEMORY_COUNTERS* counters, DWORD size);
// size and needed are in bytes: needed / sizeof(HMODULE) is the number of modules, and more than
// size means that the array was too short.
BOOL WINAPI EnumProcessModules(HANDLE process, HMODULE* modules, DWORD size, LPDWORD needed);
DWORD WINAPI GetModuleBaseNameW(HANDLE process, HMODULE module, LPWSTR name, DWORD size);
DWORD WINAPI GetModuleFileNameExW(HANDLE process, HMODULE module, LPWSTR path, DWORD size);

void WINAPI GetStartupInfoW(LPSTARTUPINFOW information);
LPWSTR WINAPI GetCommandLineW();

// ---- faults

constexpr DWORD STATUS_FATAL_APP_EXIT = 0x40000015;
constexpr DWORD EXCEPTION_ACCESS_VIOLATION = 0xC0000005;
constexpr DWORD EXCEPTION_IN_PAGE_ERROR = 0xC0000006;
constexpr DWORD STATUS_NO_MEMORY = 0xC0000017;
constexpr DWORD EXCEPTION_ILLEGAL_INSTRUCTION = 0xC000001D;
// Has the same value as the name above it, so one switch can't have a case for both.
constexpr DWORD STATUS_ILLEGAL_INSTRUCTION = 0xC000001D;
constexpr DWORD EXCEPTION_FLT_INVALID_OPERATION = 0xC0000090;
constexpr DWORD EXCEPTION_INT_DIVIDE_BY_ZERO = 0xC0000094;
constexpr DWORD EXCEPTION_NONCONTINUABLE = 1;
// These three are what a filter answers: end by handling the fault, pass it on, or run the
// faulting instruction again. The last one faults again at once unless the filter has removed the
// cause.
constexpr LONG EXCEPTION_EXECUTE_HANDLER = 1;
constexpr LONG EXCEPTION_CONTINUE_SEARCH = 0;
constexpr LONG EXCEPTION_CONTINUE_EXECUTION = -1;

constexpr DWORD EXCEPTION_MAXIMUM_PARAMETERS = 15;

struct EXCEPTION_RECORD {
    DWORD ExceptionCode;
    DWORD ExceptionFlags;
    // A further record when one fault arose while another was being handled, else null.
    EXCEPTION_RECORD* ExceptionRecord;
    PVOID ExceptionAddress;
    DWORD NumberParameters;
    // Just the first NumberParameters entries count. For an access violation the first is 0 for a
    // read and 1 for a write, and the second is the address that was touched.
    ULONG_PTR ExceptionInformation[EXCEPTION_MAXIMUM_PARAMETERS];
};
using PEXCEPTION_RECORD = EXCEPTION_RECORD*;

struct CONTEXT; // dbghelp.h

struct EXCEPTION_POINTERS {
    PEXCEPTION_RECORD ExceptionRecord;
    CONTEXT* ContextRecord;
};
using LPEXCEPTION_POINTERS = EXCEPTION_POINTERS*;
using PEXCEPTION_POINTERS = EXCEPTION_POINTERS*;

using LPTOP_LEVEL_EXCEPTION_FILTER = LONG(WINAPI*)(LPEXCEPTION_POINTERS exception);

// The filter runs in the faulting thread, on a stack of its own.
LPTOP_LEVEL_EXCEPTION_FILTER WINAPI SetUnhandledExceptionFilter(LPTOP_LEVEL_EXCEPTION_FILTER filter);
// count may be at most EXCEPTION_MAXIMUM_PARAMETERS, the room in the record.
void WINAPI RaiseException(DWORD code, DWORD flags, DWORD count, const ULONG_PTR* arguments);
void WINAPI OutputDebugStringA(LPCSTR text);

// ---- power

enum POWER_REQUEST_TYPE {
    PowerRequestDisplayRequired,
    PowerRequestSystemRequired,
    PowerRequestAwayModeRequired,
    PowerRequestExecutionRequired,
};

constexpr ULONG POWER_REQUEST_CONTEXT_VERSION = 0;
constexpr DWORD POWER_REQUEST_CONTEXT_SIMPLE_STRING = 1;

struct REASON_CONTEXT {
    ULONG Version;
    DWORD Flags;
    // Flags says how the union is to be read; POWER_REQUEST_CONTEXT_SIMPLE_STRING selects the
    // text.
    union {
        LPWSTR SimpleReasonString;
    } Reason;
};
using PREASON_CONTEXT = REASON_CONTEXT*;

HANDLE WINAPI PowerCreateRequest(PREASON_CONTEXT context);
// Creating a request keeps nothing awake by itself; this does, for one type at a time. Undo each
// type with PowerClearRequest(), then close the handle.
BOOL WINAPI PowerSetRequest(HANDLE request, POWER_REQUEST_TYPE type);
BOOL WINAPI PowerClearRequest(HANDLE request, POWER_REQUEST_TYPE type);
