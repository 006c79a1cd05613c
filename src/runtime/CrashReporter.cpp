#include "runtime/CrashReporter.h"

#include "runtime/PlayerTrace.h"

#include "windows.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <iterator>

// --- Annotations: the newest 4096 bytes, written and read without a lock

namespace {

class AnnotationRing {
public:
    void Append(char c)
    {
        m_bytes[m_position++] = c;
        if (m_position == sizeof m_bytes) {
            m_position = 0;
            m_hasWrapped = true;
        }
    }

    void Append(const char* text)
    {
        constexpr int kLongest = 1023;
        constexpr char kCutMark = '\x85';

        int length = 0;
        for (; text[length] && length < kLongest; length++)
            Append(text[length]);
        if (text[length])
            Append(kCutMark);
    }

    char* Bytes() { return m_bytes; }
    uint32_t Size() const { return m_hasWrapped ? sizeof m_bytes : m_position; }

private:
    char m_bytes[4096];
    uint32_t m_position = 0;
    bool m_hasWrapped = false;
};

} // namespace

static AnnotationRing annotations;

void CrashAnnotate(const char* name, const char* text)
{
    annotations.Append(',');
    annotations.Append(name);
    annotations.Append('=');
    annotations.Append(text ? text : "");
}

void CrashAnnotateHex(const char* name, uint32_t value)
{
    char text[11];
    snprintf(text, sizeof text, "0x%08x", value);
    CrashAnnotate(name, text);
}

// --- Numbered files in the temporary folder

namespace {

struct DumpPath {
    char16_t text[MAX_PATH] = {};
    size_t length = 0;
    bool isWhole = true; // false: no such folder, or a path too long

    void Append(const char16_t* part)
    {
        while (*part && length < std::size(text) - 1)
            text[length++] = *part++;
        isWhole = isWhole && !*part;
    }

    void AppendNumber(uint64_t number)
    {
        char16_t digits[21] = {};
        char16_t* first = digits + 20;
        do
            *--first = char16_t(u'0' + number % 10);
        while (number /= 10);
        Append(first);
    }
};

} // namespace

static DumpPath PathInTempFolder()
{
    DumpPath path;
    path.length = GetTempPathW(MAX_PATH, path.text);
    if (path.length == 0 || path.length >= MAX_PATH)
        return { .isWhole = false };
    path.Append(u"player_crash_log_(");
    return path;
}

static DumpPath PathOfDump(uint64_t number)
{
    DumpPath path = PathInTempFolder();
    path.AppendNumber(number);
    path.Append(u").mdmp");
    return path;
}

// The number behind the first "("; 0 for a name without one.
static uint64_t NumberOfDump(const char16_t* name)
{
    while (*name && *name != u'(')
        name++;
    uint64_t number = 0;
    if (*name) {
        for (name++; *name >= u'0' && *name <= u'9'; name++)
            number = number * 10 + (*name - u'0');
    }
    return number;
}

// Deletes the oldest dump when there are five, and answers the next number.
static uint64_t MakeRoomForDump()
{
    DumpPath pattern = PathInTempFolder();
    pattern.Append(u"*).mdmp");

    int count = 0;
    uint64_t smallest = UINT64_MAX, largest = 0;
    WIN32_FIND_DATAW found;
    const HANDLE search = FindFirstFileW(pattern.text, &found);
    if (search == INVALID_HANDLE_VALUE)
        return 1;
    do {
        const uint64_t number = NumberOfDump(found.cFileName);
        if (number == 0)
            continue;
        count++;
        smallest = std::min(smallest, number);
        largest = std::max(largest, number);
    } while (FindNextFileW(search, &found));
    FindClose(search);

    if (count >= 5)
        DeleteFileW(PathOfDump(smallest).text);
    return largest + 1;
}

// --- The dump

static BOOL CALLBACK AddNoMemory(PVOID, const MINIDUMP_CALLBACK_INPUT* input, MINIDUMP_CALLBACK_OUTPUT* output)
{
    if (input->CallbackType == MemoryCallback) {
        output->MemoryBase = 0;
        output->MemorySize = 0;
    }
    return TRUE;
}

static void WriteDump(EXCEPTION_POINTERS* exception)
{
    const HMODULE library = LoadLibraryA("dbghelp.dll");
    const auto writeDump = library
        ? reinterpret_cast<decltype(&MiniDumpWriteDump)>(GetProcAddress(library, "MiniDumpWriteDump"))
        : nullptr;
    if (!writeDump)
        return;
    if (!PathOfDump(UINT64_MAX).isWhole)
        return;
    const DumpPath path = PathOfDump(MakeRoomForDump());
    const HANDLE file
        = CreateFileW(path.text, GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        return;

    CrashAnnotate("build_module", "SAZyrelPlayer.exe");
    CrashAnnotate("build_version", "11,2,385,0");
    CrashAnnotate("build_code", "r385");

    MINIDUMP_EXCEPTION_INFORMATION information = {};
    information.ThreadId = GetCurrentThreadId();
    information.ExceptionPointers = exception;
    information.ClientPointers = TRUE;
    MINIDUMP_USER_STREAM comment = {};
    comment.Type = CommentStreamA;
    comment.BufferSize = annotations.Size();
    comment.Buffer = annotations.Bytes();
    MINIDUMP_USER_STREAM_INFORMATION streams = { 1, &comment };
    MINIDUMP_CALLBACK_INFORMATION callback = { AddNoMemory, nullptr };
    constexpr auto kContents = MINIDUMP_TYPE(MiniDumpWithIndirectlyReferencedMemory | MiniDumpWithProcessThreadData);

    const BOOL written
        = writeDump(GetCurrentProcess(), GetCurrentProcessId(), file, kContents, &information, &streams, &callback);
    CloseHandle(file);
    if (!written)
        DeleteFileW(path.text);
}

// --- The filter

static bool isEnabled = false;
static LPTOP_LEVEL_EXCEPTION_FILTER previousFilter;

static LONG WINAPI CrashFilter(EXCEPTION_POINTERS* exception)
{
    static std::atomic<bool> isFirst { true };
    if (isFirst.exchange(false)) {
        CrashAnnotate("caughtBy", "lastChance");
        WriteDump(exception);
    }
    return EXCEPTION_CONTINUE_SEARCH;
}

void SetCrashLogEnabled(bool enabled)
{
    isEnabled = enabled;
}

void InstallCrashFilter()
{
    if (!isEnabled)
        return;
    const LPTOP_LEVEL_EXCEPTION_FILTER previous = SetUnhandledExceptionFilter(CrashFilter);
    if (previous != CrashFilter)
        previousFilter = previous;
}

void RestoreCrashFilter()
{
    if (isEnabled)
        SetUnhandledExceptionFilter(previousFilter);
}
