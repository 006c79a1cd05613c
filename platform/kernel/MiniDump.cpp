/*
 * Writes a snapshot of the running process to an open file: system, threads with registers and
 * stacks, modules, the exception, the caller's streams and a list of memory. MiniDumpWriteDump
 * admits one dump at a time, StopThreads holds other threads in a signal handler, WriteDump lays
 * out the streams, and clearing s_areStopped lets the threads go. DumpFile appends at a running
 * position and also fills places reserved earlier, since tables need offsets that are known only
 * afterwards. Stacks and the callback's ranges gather in s_memory, whose list therefore comes
 * last.
 */
#include "platform/kernel/Files.h"
#include "platform/kernel/MachineContext.h"
#include "platform/kernel/ProcessMap.h"
#include "platform/kernel/Text.h"
#include "winver.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

// Everything here works with fixed memory: the heap may be what has broken.

namespace {

// ---- the file format

#pragma pack(push, 4)

struct Location {
    // In bytes. The offset counts from the start of the file.
    DWORD size;
    DWORD offset;
};

// The start is an address in the process; the location tells where its bytes lie in the file.
struct MemoryRange {
    ULONGLONG start;
    Location data;
};

struct Header {
    DWORD signature;
    DWORD version;
    DWORD streamCount;
    DWORD directoryOffset;
    DWORD checkSum;
    DWORD time;
    ULONGLONG flags;
};

struct StreamEntry {
    DWORD type;
    Location data;
};

// The service pack is the offset of a text in the form that WriteText produces, outside this
// record.
struct SystemRecord {
    WORD architecture;
    WORD level;
    WORD revision;
    BYTE processorCount;
    BYTE productType;
    DWORD majorVersion;
    DWORD minorVersion;
    DWORD build;
    DWORD platform;
    DWORD servicePackOffset;
    WORD suite;
    WORD reserved;
    ULONGLONG processorFeatures[3];
};

struct ThreadEntry {
    DWORD id;
    DWORD suspendCount;
    DWORD priorityClass;
    DWORD priority;
    ULONGLONG environmentBlock;
    MemoryRange stack;
    Location context;
};

// WriteModules fills in base, size and name offset; the other fields stay 0.
struct ModuleEntry {
    ULONGLONG base;
    DWORD size;
    DWORD checkSum;
    DWORD time;
    DWORD nameOffset;
    VS_FIXEDFILEINFO version;
    Location debugRecord;
    Location miscellaneous;
    ULONGLONG reserved[2];
};

// The context is the location of registers already written for the first thread, not a second
// copy.
struct ExceptionRecordEntry {
    DWORD threadId;
    DWORD alignment;
    DWORD code;
    DWORD flags;
    ULONGLONG nextRecord;
    ULONGLONG address;
    DWORD parameterCount;
    DWORD alignment2;
    ULONGLONG parameters[EXCEPTION_MAXIMUM_PARAMETERS];
    Location context;
};

#pragma pack(pop)

// Readers expect exactly these sizes, which depend on the packing above. With the usual alignment
// to 8, a ModuleEntry would grow from 108 to 112 bytes and shift each entry after the first.
static_assert(sizeof(Header) == 32 && sizeof(SystemRecord) == 56 && sizeof(ThreadEntry) == 48
    && sizeof(ModuleEntry) == 108 && sizeof(ExceptionRecordEntry) == 168);

// ---- the other threads

constexpr int kMaxThreads = 128;
constexpr int kStopSignal = 50; // one of the real-time signals, which nobody else uses

// One slot for each thread in the dump. The thread's own signal handler fills in the context while
// the writer looks on, so hasContext is set only after the context is complete. Slot 0 gets its
// registers from the caller and needs no signal.
struct StoppedThread {
    std::atomic<pid_t> id;
    std::atomic<bool> hasContext;
    CONTEXT context;
};

StoppedThread s_threads[kMaxThreads];
// True from before the first signal until the dump is written. It is what holds the threads in
// OnStop; a signal that arrives after it was cleared finds nothing to do and returns.
std::atomic<bool> s_areStopped;

// One millisecond, for stopped threads as well as for the writer that polls them.
void Nap()
{
    const timespec time { 0, 1'000'000 };
    nanosleep(&time, nullptr);
}

// Notes the thread's registers and keeps it here, with its stack as it is, until
// the dump is written.
void OnStop(int, siginfo_t*, void* registers)
{
    // The handler interrupts arbitrary code, which may be about to look at errno; a nap could
    // change it.
    const int error = errno;
    for (StoppedThread& thread : s_threads) {
        if (thread.id == gettid() && s_areStopped) {
            FillContext(*static_cast<ucontext_t*>(registers), thread.context);
            thread.hasContext = true;
            while (s_areStopped)
                Nap();
            break;
        }
    }
    errno = error;
}

// Calls visit with the id of each thread found in the task folder. It reads the folder with the
// bare system call, since opendir would allocate. If the folder cannot be opened, the call fails
// on the bad descriptor and nothing is visited.
template <class Visit> void ForEachThread(Visit visit)
{
    // The layout in which the kernel returns folder entries. The name runs on past its one
    // declared character, and size is that of the whole entry, so it leads to the next one.
    struct Entry {
        ino64_t inode;
        off64_t offset;
        unsigned short size;
        unsigned char type;
        char name[1];
    };
    const int folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    alignas(Entry) char buffer[4096];
    long size;
    while ((size = syscall(SYS_getdents64, folder, buffer, sizeof buffer)) > 0) {
        for (long at = 0; at < size;) {
            const Entry* entry = reinterpret_cast<const Entry*>(buffer + at);
            pid_t id = 0;
            for (const char* digit = entry->name; *digit >= '0' && *digit <= '9'; digit++)
                id = id * 10 + (*digit - '0');
            // "." and ".." have no leading digits and come out as 0.
            if (id)
                visit(id);
            at += entry->size;
        }
    }
    if (folder >= 0)
        close(folder);
}

// A thread that blocks all signals waits in the system, which knows where.
void AskSystem(StoppedThread& thread)
{
    char path[64] = "/proc/self/task/";
    char* end = path + strlen(path);
    // Writes the id in decimal without the C library's formatting. For 4127 the first unit not
    // above it is 1000, which gives 4; then 41 % 10 gives 1, and so on. Zeros inside a number are
    // kept, since the test compares the whole id with the unit.
    for (pid_t unit = 1'000'000'000, id = thread.id; unit > 0; unit /= 10) {
        if (id >= unit)
            *end++ = char('0' + id / unit % 10);
    }
    strcpy(end, "/syscall");
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    char text[256] = {};
    const ssize_t size = file < 0 ? 0 : read(file, text, sizeof text - 1);
    if (file >= 0)
        close(file);
    // "202 0x1 0x2 ... 0x7ffd 0x7f12": the last two are stack and instruction pointer.
    ULONGLONG numbers[2] = {};
    // Each hexadecimal number pushes the one before it to the front, so at the end the last two
    // remain, whatever the number of arguments. The leading decimal call number has no 0x and is
    // passed over. Text without such numbers leaves both registers 0.
    for (ssize_t i = 0; i + 1 < size; i++) {
        if (text[i] != '0' || text[i + 1] != 'x')
            continue;
        ULONGLONG number = 0;
        for (i += 2; i < size && text[i] > ' '; i++)
            number = number << 4 | ULONGLONG(text[i] <= '9' ? text[i] - '0' : text[i] - 'a' + 10);
        numbers[0] = numbers[1];
        numbers[1] = number;
    }
    thread.context = {};
    thread.context.ContextFlags = CONTEXT_AMD64_FULL;
    thread.context.Rsp = numbers[0];
    thread.context.Rip = numbers[1];
}

// Answers how many threads there are. The first is the caller's, with the
// registers given.
int StopThreads(pid_t first, const CONTEXT& context)
{
    struct sigaction action { };
    action.sa_sigaction = OnStop;
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    sigaction(kStopSignal, &action, nullptr);

    int count = 1;
    s_threads[0].id = first;
    s_threads[0].context = context;
    s_areStopped = true;
    ForEachThread([&](pid_t id) {
        // The first thread already has its slot, and the calling thread must keep running to write
        // the dump. Threads beyond kMaxThreads are neither stopped nor listed.
        if (id == first || id == gettid() || count == kMaxThreads)
            return;
        // The slot has to be complete before the signal goes out, because the handler finds it by
        // the id and reports through hasContext.
        s_threads[count].hasContext = false;
        s_threads[count++].id = id;
        syscall(SYS_tgkill, getpid(), id, kStopSignal);
    });
    // Waits for about a tenth of a second at least, but not forever: a thread that blocks the
    // signal would never answer. For those that have not answered, the system is asked instead.
    for (int naps = 0; naps < 100; naps++) {
        if (std::all_of(s_threads + 1, s_threads + count, [](const StoppedThread& t) { return t.hasContext.load(); }))
            break;
        Nap();
    }
    for (int i = 1; i < count; i++) {
        if (!s_threads[i].hasContext)
            AskSystem(s_threads[i]);
    }
    return count;
}

// ---- writing

class DumpFile {
public:
    explicit DumpFile(int descriptor)
        : m_descriptor(descriptor)
    {
    }

    bool Failed() const { return m_failed; }
    DWORD Position() const { return m_position; }

    // Appends and answers where the data went. The position advances by the full size even if the
    // bytes could not be read, so the location stays valid and later data does not move up.
    Location Write(const void* data, size_t size)
    {
        const Location location { DWORD(size), m_position };
        WriteAt(m_position, data, size);
        m_position += DWORD(size);
        return location;
    }

    template <class Record> Location Write(const Record& record) { return Write(&record, sizeof record); }

    // Leaves room for what is known only later.
    Location Reserve(size_t size)
    {
        const Location location { DWORD(size), m_position };
        m_position += DWORD(size);
        return location;
    }

    // Writes at a given place and leaves the running position alone, which is how reserved room
    // gets filled.
    void WriteAt(DWORD position, const void* data, size_t size)
    {
        // Memory that cannot be read makes the system answer with an error, not with a
        // fault. Called directly, since a sanitizer would object to whole stacks.
        for (size_t done = 0; done < size;) {
            const long count = syscall(SYS_pwrite64, m_descriptor, static_cast<const char*>(data) + done, size - done,
                off_t(position) + off_t(done));
            if (count <= 0) {
                // Unreadable memory only leaves a gap in the dump. Other errors are remembered,
                // and WriteDump reports them at the end, so the writers in between need not check.
                m_failed |= errno != EFAULT;
                return;
            }
            done += size_t(count);
        }
    }

private:
    const int m_descriptor;
    DWORD m_position = 0;
    bool m_failed = false;
};

// The length in bytes, the text, and a 0 behind it.
DWORD WriteText(DumpFile& file, std::string_view text)
{
    char16_t units[256];
    DWORD count = 0;
    // Room is kept for a surrogate pair and the closing 0. With count at 252, a pair takes 252 and
    // 253 and the 0 goes to 254. Longer text is cut.
    while (!text.empty() && count + 3 < std::size(units)) {
        char32_t character;
        const size_t length = DecodeUtf8(text, character);
        // A byte that does not decode becomes a question mark and is skipped by itself, so the
        // loop always moves on.
        if (length == 0)
            character = U'?';
        text.remove_prefix(std::max<size_t>(length, 1));
        // The offset 0xd7c0 already contains the subtraction of 0x10000. U+1F600 gives 0xd7c0 +
        // 0x7d = 0xd83d, and below it 0xdc00 | 0x200 = 0xde00.
        if (character >= 0x10000)
            units[count++] = char16_t(0xd7c0 + (character >> 10));
        units[count++] = char16_t(character >= 0x10000 ? 0xdc00 | (character & 0x3ff) : character);
    }
    units[count] = 0;
    // The length leaves out the closing 0, though the 0 is written. "Service Pack 1" has 14 units:
    // the length says 28, and 30 bytes follow.
    const Location start = file.Write(DWORD(count * sizeof(char16_t)));
    file.Write(units, (count + 1) * sizeof(char16_t));
    return start.offset;
}

Location WriteSystem(DumpFile& file)
{
    SYSTEM_INFO system;
    GetNativeSystemInfo(&system);
    // Reserved first, because the service pack text is appended behind the record and its offset
    // belongs inside it.
    const Location location = file.Reserve(sizeof(SystemRecord));
    SystemRecord record {};
    record.architecture = system.wProcessorArchitecture;
    record.level = system.wProcessorLevel;
    record.processorCount = BYTE(std::min<DWORD>(system.dwNumberOfProcessors, 255));
    record.productType = VER_NT_WORKSTATION;
    OSVERSIONINFOW version {};
    version.dwOSVersionInfoSize = sizeof version;
    GetVersionExW(&version);
    record.majorVersion = version.dwMajorVersion;
    record.minorVersion = version.dwMinorVersion;
    record.build = version.dwBuildNumber;
    record.platform = version.dwPlatformId;
    record.servicePackOffset = WriteText(file, "Service Pack 1");
    file.WriteAt(location.offset, &record, sizeof record);
    return location;
}

// The used part of the stack that the address belongs to. After an overflow the
// address lies a little below it.
MemoryRange FindStack(ULONGLONG stackPointer)
{
    constexpr ULONGLONG kMostUseful = 1 << 20;
    constexpr ULONGLONG kGuardSize = 0x10000;
    ProcessMap map;
    for (ProcessMap::Mapping mapping; map.Next(mapping);) {
        // Passes over what lies wholly below the pointer, and over guard pages, which cannot be
        // read. The search relies on mappings in rising order.
        if (stackPointer >= mapping.end || !mapping.isReadable)
            continue;
        if (mapping.start > stackPointer + kGuardSize)
            break;
        // With a stack from 0x20000000 to 0x20800000, a pointer of 0x207ff000 gives the 0x1000
        // bytes above it. A pointer of 0x1ffff000, after an overflow, is moved up to 0x20000000,
        // and the limit keeps the first megabyte from there.
        const ULONGLONG start = std::max<ULONGLONG>(stackPointer, mapping.start);
        return { start, { DWORD(std::min(mapping.end - start, kMostUseful)), 0 } };
    }
    return {};
}

// Collects the ranges for the list of all memory in the dump.
struct MemoryList {
    DWORD count = 0;
    // Enough for one stack per thread and the 16 ranges that WriteMoreMemory accepts.
    MemoryRange ranges[kMaxThreads + 16];

    // Copies the memory into the file and sets the range's location, which WriteThreads then
    // stores in its entry as well. An empty range, as FindStack gives when it finds no stack,
    // writes nothing and is not listed.
    void Write(DumpFile& file, MemoryRange& range)
    {
        range.data = file.Write(reinterpret_cast<const void*>(range.start), range.data.size);
        if (range.data.size && count < std::size(ranges))
            ranges[count++] = range;
    }
};

MemoryList s_memory;

// The table is reserved in one piece, and each entry is filled in after its registers and stack
// have been appended. For three threads it takes 4 + 3 * 48 = 148 bytes, with the entries at 4, 52
// and 100.
Location WriteThreads(DumpFile& file, int count, Location& firstContext)
{
    const Location location = file.Reserve(sizeof(DWORD) + size_t(count) * sizeof(ThreadEntry));
    file.WriteAt(location.offset, &count, sizeof count);
    for (int i = 0; i < count; i++) {
        ThreadEntry entry {};
        entry.id = DWORD(s_threads[i].id);
        entry.context = file.Write(s_threads[i].context);
        entry.stack = FindStack(s_threads[i].context.Rsp);
        s_memory.Write(file, entry.stack);
        file.WriteAt(location.offset + DWORD(sizeof(DWORD) + size_t(i) * sizeof entry), &entry, sizeof entry);
        if (i == 0)
            firstContext = entry.context;
    }
    return location;
}

// A module is a file with all its mappings.
Location WriteModules(DumpFile& file)
{
    // Static, which keeps its 27,648 bytes off the caller's stack.
    static ModuleEntry modules[256];
    DWORD count = 0;
    uint64_t lastInode = 0;
    ProcessMap map;
    for (ProcessMap::Mapping mapping; map.Next(mapping);) {
        // Leaves out anonymous memory and special areas such as the stack. They do not touch
        // lastInode, so one that lies between two parts of a file does not split the module.
        if (mapping.inode == 0 || !mapping.path.starts_with('/'))
            continue;
        if (mapping.inode != lastInode && count < std::size(modules)) {
            modules[count] = {};
            modules[count].base = mapping.start;
            modules[count++].nameOffset = WriteText(file, mapping.path);
        }
        if (mapping.inode == lastInode || count < std::size(modules))
            modules[count - 1].size = DWORD(mapping.end - modules[count - 1].base);
        lastInode = mapping.inode;
    }
    // The names were appended during the loop, so count and table go behind them, directly one
    // after the other. One location then covers both: 4 + 3 * 108 = 328 bytes for three modules.
    const Location location = file.Write(count);
    file.Write(modules, count * sizeof(ModuleEntry));
    return { DWORD(sizeof count + count * sizeof(ModuleEntry)), location.offset };
}

Location WriteException(DumpFile& file, const EXCEPTION_RECORD& record, DWORD threadId, Location context)
{
    ExceptionRecordEntry entry {};
    entry.threadId = threadId;
    entry.code = record.ExceptionCode;
    entry.flags = record.ExceptionFlags;
    entry.address = reinterpret_cast<ULONGLONG>(record.ExceptionAddress);
    entry.parameterCount = record.NumberParameters;
    // Copies the whole array, used or not; parameterCount tells how many count.
    std::copy_n(record.ExceptionInformation, EXCEPTION_MAXIMUM_PARAMETERS, entry.parameters);
    entry.context = context;
    return file.Write(entry);
}

// What the caller wants to have in the dump besides.
void WriteMoreMemory(DumpFile& file, const MINIDUMP_CALLBACK_INFORMATION* callback)
{
    // Each round asks for one range, until the callback declines, gives size 0 or has given 16. It
    // runs while other threads are stopped, so it must not wait for a lock that one of them may
    // hold, such as the heap's.
    for (int i = 0; callback && callback->CallbackRoutine && i < 16; i++) {
        const MINIDUMP_CALLBACK_INPUT input { GetCurrentProcessId(), GetCurrentProcess(), MemoryCallback };
        MINIDUMP_CALLBACK_OUTPUT output {};
        if (!callback->CallbackRoutine(callback->CallbackParam, &input, &output) || output.MemorySize == 0)
            return;
        MemoryRange range { output.MemoryBase, { output.MemorySize, 0 } };
        s_memory.Write(file, range);
    }
}

Location WriteMemoryList(DumpFile& file)
{
    const Location location = file.Write(s_memory.count);
    file.Write(s_memory.ranges, s_memory.count * sizeof(MemoryRange));
    return { DWORD(sizeof(DWORD) + s_memory.count * sizeof(MemoryRange)), location.offset };
}

bool WriteDump(DumpFile& file, int threadCount, const MINIDUMP_EXCEPTION_INFORMATION* exception,
    const MINIDUMP_USER_STREAM_INFORMATION* userStreams, const MINIDUMP_CALLBACK_INFORMATION* callback)
{
    constexpr DWORD kSignature = 0x504d444d; // "MDMP"
    constexpr DWORD kVersion = 0xa793;
    StreamEntry streams[32];
    DWORD count = 0;
    const DWORD userCount = userStreams ? std::min<DWORD>(userStreams->UserStreamCount, 16) : 0;
    // System, threads, modules and memory list, then the optional ones. The directory's size must
    // be settled before the first stream is written. At most 4 + 16 + 1 = 21 entries are used.
    const DWORD total = 4 + userCount + (exception ? 1 : 0);
    file.Reserve(sizeof(Header));
    const Location directory = file.Reserve(total * sizeof(StreamEntry));

    s_memory.count = 0;
    Location firstContext {};
    streams[count++] = { SystemInfoStream, WriteSystem(file) };
    // Must come before the exception, which refers to the registers written here for the first
    // thread.
    streams[count++] = { ThreadListStream, WriteThreads(file, threadCount, firstContext) };
    streams[count++] = { ModuleListStream, WriteModules(file) };
    if (exception) {
        const EXCEPTION_RECORD& record = *exception->ExceptionPointers->ExceptionRecord;
        streams[count++] = { ExceptionStream, WriteException(file, record, exception->ThreadId, firstContext) };
    }
    for (DWORD i = 0; i < userCount; i++) {
        const MINIDUMP_USER_STREAM& stream = userStreams->UserStreamArray[i];
        streams[count++] = { stream.Type, file.Write(stream.Buffer, stream.BufferSize) };
    }
    WriteMoreMemory(file, callback);
    streams[count++] = { MemoryListStream, WriteMemoryList(file) };

    file.WriteAt(directory.offset, streams, count * sizeof(StreamEntry));
    const Header header { kSignature, kVersion, count, directory.offset, 0, DWORD(time(nullptr)), 0 };
    file.WriteAt(0, &header, sizeof header);
    return !file.Failed();
}

} // namespace

// Writes the calling process, whatever process and type are given. With an exception, its thread
// comes first with the registers from the exception; otherwise the caller does, with its present
// ones.
BOOL WINAPI MiniDumpWriteDump(HANDLE, DWORD, HANDLE file, MINIDUMP_TYPE,
    const MINIDUMP_EXCEPTION_INFORMATION* exception, const MINIDUMP_USER_STREAM_INFORMATION* userStreams,
    const MINIDUMP_CALLBACK_INFORMATION* callback)
{
    const ObjectRef<FileObject> object = FindObject<FileObject>(file);
    static std::atomic<bool> isWriting;
    // The handle is checked first, so a bad one does not leave isWriting set. A second caller
    // gives up rather than waits, since the thread tables and s_memory are in use.
    if (!object || isWriting.exchange(true))
        return FALSE;
    ucontext_t registers;
    CONTEXT context;
    getcontext(&registers);
    FillContext(registers, context);
    const int threadCount = exception
        ? StopThreads(pid_t(exception->ThreadId), *exception->ExceptionPointers->ContextRecord)
        : StopThreads(gettid(), context);
    DumpFile dump(object->Descriptor());
    const bool written = WriteDump(dump, threadCount, exception, userStreams, callback);
    // Only now may the threads go on: their stacks were read in place while the dump was written.
    s_areStopped = false;
    isWriting = false;
    if (!written)
        SetLastError(ERROR_DISK_FULL);
    return written;
}
