/*
 * Offers the Windows calls for processes on top of posix_spawn, pidfds and /proc. A start goes
 * from CreateProcessW() through FindCommand() and StartProgram() to Watch(), whose thread reaps
 * the child and marks its ProcessObject as ended under WaitLock(). A process opened by its id has
 * a pidfd instead, which is polled when somebody asks. The query functions first resolve the
 * handle with FindProcess(), where an empty reference means this process, and then read the
 * matching file in /proc.
 */
#include "platform/kernel/Processes.h"

#include "platform/kernel/CommandLine.h"
#include "platform/kernel/DefaultApplications.h"
#include "platform/kernel/Files.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/SmallFile.h"
#include "platform/kernel/Text.h"
#include "platform/kernel/Waitable.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <elf.h>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Cannot be mistaken for the end of a child: WatchChild() stores at most 255.
constexpr DWORD kStillActive = 259;

// A process that runs or has ended. One that this process started is watched by a
// thread, which also frees it; others are asked.
class ProcessObject : public WaitableObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Process;

    // Takes over the descriptor and closes it in the end; -1 is for a child that Watch() looks
    // after.
    ProcessObject(pid_t id, int descriptor)
        : WaitableObject(kKind)
        , m_id(id)
        , m_descriptor(descriptor)
    {
    }
    ~ProcessObject() override
    {
        if (m_descriptor >= 0)
            close(m_descriptor);
    }

    pid_t Id() const { return m_id; }

    // Nobody calls SetEnded() for a process with a descriptor, so its waiters would sleep on if
    // they were not made to poll.
    bool MustBePolled() const override { return m_descriptor >= 0; }
    // Takes nothing away: an ended process satisfies one wait after the other.
    bool Reserve(ThreadState&) override { return HasEnded(); }

    bool HasEnded()
    {
        // A pidfd becomes readable when its process ends. The timeout of 0 makes this a mere
        // question, and the answer is kept once it is yes.
        pollfd ended { m_descriptor, POLLIN, 0 };
        if (m_descriptor >= 0 && poll(&ended, 1, 0) == 1)
            m_hasEnded = true;
        return m_hasEnded;
    }

    // The caller holds WaitLock(), as the watching thread writes both fields under it. A process
    // with a descriptor reports 0 after its end, since no status reaches this object.
    DWORD ExitCode() { return HasEnded() ? m_exitCode : kStillActive; }

    void SetEnded(DWORD exitCode)
    {
        // The code is stored before the waiters wake, so that they find it complete. Call it with
        // WaitLock() held.
        m_exitCode = exitCode;
        m_hasEnded = true;
        WakeWaiters();
    }

private:
    const pid_t m_id;
    const int m_descriptor; // of a process that another one started, else -1
    DWORD m_exitCode = 0;
    bool m_hasEnded = false;
};

// Waits for the end of a child, so that none stays behind as a zombie.
void* WatchChild(void* context)
{
    // Takes over the reference that Watch() added. It is declared before the lock and so released
    // after it, which matters when this was the last one and the object goes away.
    const ObjectRef<ProcessObject> process(static_cast<ProcessObject*>(context));
    int status = 0;
    // A signal may interrupt the wait without the child having ended. The lock is taken only
    // afterwards, or every other wait would stand still as long as the child runs.
    while (waitpid(process->Id(), &status, 0) < 0 && errno == EINTR) { }
    std::lock_guard hold(WaitLock());
    // An exit with 3 gives 3; a death by SIGKILL, which is 9, gives 128 + 9 = 137, as in a shell.
    process->SetEnded(DWORD(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status)));
    return nullptr;
}

// Starts the detached thread that reaps the child. On false nobody waits for the child, and the
// caller has to do so.
bool Watch(ProcessObject& process)
{
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    pthread_attr_setstacksize(&attributes, 256 << 10);
    // Signals belong to the program's own threads.
    sigset_t all, before;
    sigfillset(&all);
    // A new thread inherits the mask of its creator, so everything is blocked for the moment of
    // creation and the old mask is put back right after.
    pthread_sigmask(SIG_SETMASK, &all, &before);
    // The thread's own reference. It is added before the thread exists, because a short-lived
    // child could let the thread finish before pthread_create() returns here.
    process.AddRef();
    pthread_t thread;
    const bool started = pthread_create(&thread, &attributes, WatchChild, &process) == 0;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    pthread_attr_destroy(&attributes);
    if (!started)
        process.Release();
    return started;
}

// Holds what posix_spawn() does in the child before the program runs. The object must live until
// that call returns.
class SpawnSettings {
public:
    explicit SpawnSettings(const std::string& folder)
    {
        posix_spawn_file_actions_init(&m_actions);
        // The actions run in this order: 0 has to be open before it can be copied to 1 and 2, and
        // what lies above is closed last, so the child begins with three descriptors on /dev/null.
        posix_spawn_file_actions_addopen(&m_actions, 0, "/dev/null", O_RDWR, 0);
        posix_spawn_file_actions_adddup2(&m_actions, 0, 1);
        posix_spawn_file_actions_adddup2(&m_actions, 0, 2);
        posix_spawn_file_actions_addclosefrom_np(&m_actions, 3);
        if (!folder.empty())
            posix_spawn_file_actions_addchdir_np(&m_actions, folder.c_str());

        posix_spawnattr_init(&m_attributes);
        sigset_t signals;
        // A child would inherit blocked and ignored signals. The empty mask unblocks them and the
        // full set returns them to their default action.
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&m_attributes, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&m_attributes, &signals);
        // Without these flags posix_spawn() ignores both sets.
        posix_spawnattr_setflags(&m_attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnSettings()
    {
        posix_spawn_file_actions_destroy(&m_actions);
        posix_spawnattr_destroy(&m_attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    const posix_spawn_file_actions_t* Actions() const { return &m_actions; }
    const posix_spawnattr_t* Attributes() const { return &m_attributes; }

private:
    posix_spawn_file_actions_t m_actions;
    posix_spawnattr_t m_attributes;
};

// A block of texts, each with its 0, and a final 0.
std::vector<std::string> ReadEnvironmentBlock(LPCSTR block)
{
    std::vector<std::string> variables;
    // Each step skips a text and its 0: "A=1", 0, "B=2", 0, 0 gives two variables and stops at the
    // last 0. A null block gives none.
    for (; block && *block; block += variables.back().size() + 1)
        variables.emplace_back(block);
    return variables;
}

// Makes the list that ends with a null pointer, as exec wants it. The pointers belong to the
// texts, which must stay alive and unchanged while the list is used.
std::vector<char*> Pointers(const std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (const std::string& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// The process behind a handle; null for this process itself, which needs none.
bool FindProcess(HANDLE handle, ObjectRef<ProcessObject>& process)
{
    // True with the reference left empty; callers must test it before they use it. A handle to
    // this process from OpenProcess() takes the other way and yields an object.
    if (handle == GetCurrentProcess())
        return true;
    process = FindObject<ProcessObject>(handle);
    return bool(process);
}

std::string ProcFile(const ObjectRef<ProcessObject>& process, const char* name)
{
    // Process 42 and "stat" give "/proc/42/stat"; an empty reference gives "/proc/self/stat".
    return "/proc/" + (process ? std::to_string(process->Id()) : "self") + "/" + name;
}

std::string ImagePath(const ObjectRef<ProcessObject>& process)
{
    // The kernel cuts the name in "comm" to this length, so longer file names can be compared only
    // by their beginning.
    constexpr size_t kLongestName = 15; // of a process
    if (!process)
        return ProgramPath();
    const std::string file = ProgramPath(ProcFile(process, "exe"));
    // A script runs in the program of its language, which many share. The system names the process after the script.
    const std::string line = ReadSmallFile(ProcFile(process, "comm")).value_or("");
    const std::string name = line.substr(0, line.find('\n'));
    // The arguments, each with a 0 behind it; c_str() at some place therefore yields just the one
    // that begins there.
    const std::string words = ReadSmallFile(ProcFile(process, "cmdline")).value_or("");
    if (words.find('\\') < words.find('\0')) // a program for Windows: one program runs them all, but each says its path
        return words.c_str();
    // Looks through the arguments after the first, unless the program itself bears the name. For
    // "python3", "/opt/tool.py" and the name "tool.py", the file python3 does not match, but the
    // second argument does and is returned. An empty name matches at once and leaves the file.
    for (size_t end = words.find('\0'); !FileName(file).starts_with(name) && end < words.size();
         end = words.find('\0', end + 1)) {
        const std::string script = words.c_str() + end + 1;
        if (FileName(script).substr(0, kLongestName) == name)
            return script;
    }
    return file;
}

FILETIME Duration(uint64_t ticks)
{
    // FILETIME counts 100 ns. With 100 ticks a second a tick is 100,000 units, so 250 ticks become
    // 25,000,000, or 2.5 seconds.
    const uint64_t time = ticks * (10'000'000 / uint64_t(sysconf(_SC_CLK_TCK)));
    return { DWORD(time), DWORD(time >> 32) };
}

// Of a process that started so many ticks after the machine.
FILETIME StartTime(uint64_t ticks)
{
    timespec now, running;
    clock_gettime(CLOCK_REALTIME, &now);
    clock_gettime(CLOCK_BOOTTIME, &running);
    const int64_t perSecond = 1'000'000'000;
    const int64_t tick = perSecond / sysconf(_SC_CLK_TCK);
    // Up for 1000 s and started at tick 90,000 of 100 a second: the process is 1000 - 900 = 100 s
    // old and began 100 s before now. The boot clock also counts time asleep, as the ticks in
    // /proc do.
    const int64_t age = running.tv_sec * perSecond + running.tv_nsec - int64_t(ticks) * tick;
    const int64_t start = now.tv_sec * perSecond + now.tv_nsec - age;
    return ToFileTime(start / perSecond, uint32_t(start % perSecond));
}

} // namespace

std::string FindCommand(std::u16string_view name)
{
    // A name with a separator is a path and is not searched for; it only has to exist.
    if (name.find_first_of(u"\\/") != name.npos) {
        const std::string path = NativePath(name);
        struct stat status;
        if (path.empty() || stat(path.c_str(), &status) == 0)
            return path;
        SetLastError(PathError(errno, path));
        return {};
    }
    // The folder of this program comes before PATH, so a program shipped beside it wins over an
    // installed one of the same name.
    std::string path = ParentFolder(ProgramPath()) + "/" + ToUtf8(name);
    if (FindProgram(path).empty())
        path = FindProgram(ToUtf8(name));
    if (path.empty())
        SetLastError(ERROR_FILE_NOT_FOUND);
    return path;
}

bool StartProgram(const std::string& program, const std::vector<std::string>& arguments, const std::string& folder,
    char* const* environment, StartedProcess& started)
{
    const SpawnSettings settings(folder);
    pid_t id;
    // The error is the return value, not errno. The lists from Pointers() are temporaries that
    // live until the call is over, which is long enough.
    const int error = posix_spawn(&id, program.c_str(), settings.Actions(), settings.Attributes(),
        Pointers(arguments).data(), environment ? environment : environ);
    if (error) {
        SetLastError(error == ENOEXEC ? ERROR_BAD_EXE_FORMAT : PathError(error, program));
        return false;
    }
    const ObjectRef<ProcessObject> process(new ProcessObject(id, -1));
    if (!Watch(*process)) {
        // Without a watcher the child would stay behind as a zombie, so it is ended and reaped
        // here and the start counts as failed.
        kill(id, SIGKILL);
        waitpid(id, nullptr, 0);
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return false;
    }
    // The handle gets a reference of its own, since the local one is given up on return.
    process->AddRef();
    started = { AddHandle(process.Get()), DWORD(id) };
    return started.handle != nullptr;
}

BOOL WINAPI CreateProcessW(LPCWSTR program, LPWSTR commandLine, LPSECURITY_ATTRIBUTES, LPSECURITY_ATTRIBUTES, BOOL,
    DWORD, LPVOID environment, LPCWSTR folder, LPSTARTUPINFOW, LPPROCESS_INFORMATION information)
{
    // Without a command line the program's name is the one argument.
    const std::vector<std::u16string> split
        = commandLine ? SplitCommandLine(commandLine) : std::vector { std::u16string(View(program)) };
    // A given program decides what runs; otherwise the first word of the command line does.
    // FindCommand() has already set the last error when it finds nothing.
    const std::string file = FindCommand(program ? View(program) : std::u16string_view(split[0]));
    const std::string workingFolder = folder ? NativePath(folder) : "";
    if (file.empty() || (folder && workingFolder.empty()))
        return FALSE;
    std::vector<std::string> arguments;
    for (const std::u16string& argument : split)
        arguments.push_back(ToUtf8(argument));
    // The child sees the path that was found instead of the bare word that was typed. With a given
    // program the first word stays as the caller wrote it.
    if (!program)
        arguments[0] = file;
    // Must outlive the start, because the list passed below points into these texts.
    const std::vector<std::string> variables = ReadEnvironmentBlock(static_cast<LPCSTR>(environment));

    StartedProcess started;
    if (!StartProgram(file, arguments, workingFolder, environment ? Pointers(variables).data() : nullptr, started))
        return FALSE;
    // Its first thread is as good as the process, of which nothing more is known.
    const ObjectRef<HandleObject> process = FindObject(started.handle);
    // The second handle leads to the same object and holds its own reference, so the caller has to
    // close both.
    process->AddRef();
    *information = { started.handle, AddHandle(process.Get()), started.id, started.id };
    return TRUE;
}

BOOL WINAPI CreateProcessA(LPCSTR program, LPSTR commandLine, LPSECURITY_ATTRIBUTES processSecurity,
    LPSECURITY_ATTRIBUTES threadSecurity, BOOL inheritHandles, DWORD flags, LPVOID environment, LPCSTR folder,
    LPSTARTUPINFOA, LPPROCESS_INFORMATION information)
{
    // Null and empty differ for CreateProcessW(), so a null pointer is passed on as null and not
    // as the empty text made here.
    const std::u16string wideProgram = ToUtf16(program ? program : "");
    const std::u16string wideFolder = ToUtf16(folder ? folder : "");
    std::u16string wideLine = ToUtf16(commandLine ? commandLine : "");
    return CreateProcessW(program ? wideProgram.c_str() : nullptr, commandLine ? wideLine.data() : nullptr,
        processSecurity, threadSecurity, inheritHandles, flags, environment, folder ? wideFolder.c_str() : nullptr,
        nullptr, information);
}

HANDLE WINAPI OpenProcess(DWORD, BOOL, DWORD processId)
{
    // The descriptor stays bound to this very process, even if its id is given to another one
    // later. The new object owns it.
    const int descriptor = int(syscall(SYS_pidfd_open, processId, 0));
    if (descriptor < 0) {
        SetLastError(errno == EPERM ? ERROR_ACCESS_DENIED : ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    return AddHandle(new ProcessObject(pid_t(processId), descriptor));
}

// A program is ready for input when it says so to the display.
DWORD WINAPI WaitForInputIdle(HANDLE, DWORD)
{
    return 0;
}

BOOL WINAPI GetExitCodeProcess(HANDLE process, LPDWORD exitCode)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return FALSE;
    // WatchChild() sets the code and the mark under the same lock, so they are seen together.
    std::lock_guard hold(WaitLock());
    *exitCode = object ? object->ExitCode() : kStillActive;
    return TRUE;
}

static std::atomic<void (*)()> s_atExit;

void SetExitCallback(void (*callback)())
{
    s_atExit = callback;
}

void WINAPI ExitProcess(UINT exitCode)
{
    // The exchange lets the callback run once, even if it calls ExitProcess() itself or two
    // threads end the program at the same time.
    if (void (*callback)() = s_atExit.exchange(nullptr))
        callback();
    // _exit() runs no destructors or atexit handlers and does not write out stdio buffers, so that
    // is done here.
    fflush(nullptr);
    _exit(int(exitCode));
}

BOOL WINAPI GetProcessTimes(
    HANDLE process, LPFILETIME created, LPFILETIME exited, LPFILETIME kernelTime, LPFILETIME userTime)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return FALSE;
    const std::string facts = ReadSmallFile(ProcFile(object, "stat")).value_or("");
    // The name, in parentheses, may hold anything; 11 fields on stand the times.
    const size_t end = facts.rfind(')');
    unsigned long long user = 0, kernel = 0, start = 0;
    if (end == facts.npos
        || sscanf(facts.c_str() + end + 1,
               " %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %llu %llu %*s %*s %*s %*s %*s %*s %llu", &user, &kernel,
               &start)
            != 3) {
        SetLastError(ERROR_ACCESS_DENIED);
        return FALSE;
    }
    *created = StartTime(start);
    *exited = {};
    *kernelTime = Duration(kernel);
    *userTime = Duration(user);
    return TRUE;
}

// This program counts as one of 32 bits; others are what their files say.
BOOL WINAPI IsWow64Process(HANDLE process, PBOOL isWow64)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return FALSE;
    // The first 16 bytes of an ELF file, one of which tells 32 from 64 bits. A shorter read counts
    // as a failure, so a class is not taken from zeros.
    unsigned char head[EI_NIDENT] = {};
    if (object) {
        const int file = open(ProcFile(object, "exe").c_str(), O_RDONLY | O_CLOEXEC);
        const ssize_t length = file < 0 ? 0 : read(file, head, sizeof head);
        if (file >= 0)
            close(file);
        if (length != sizeof head) {
            SetLastError(ERROR_ACCESS_DENIED);
            return FALSE;
        }
    }
    *isWow64 = !object || head[EI_CLASS] == ELFCLASS32;
    return TRUE;
}

BOOL WINAPI QueryFullProcessImageNameW(HANDLE process, DWORD, LPWSTR path, PDWORD size)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return FALSE;
    const std::u16string image = FromNativePath(ImagePath(object));
    // The size must also have room for the closing 0: a path of 20 units fails with 20 and
    // succeeds with 21. On success the caller gets the length without it.
    const DWORD length = image.empty() ? 0 : CopyOut(image, path, *size);
    if (length == 0 || length >= *size) {
        SetLastError(length == 0 ? ERROR_ACCESS_DENIED : ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    *size = length;
    return TRUE;
}

BOOL WINAPI GetProcessMemoryInfo(HANDLE process, PROCESS_MEMORY_COUNTERS* counters, DWORD size)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return FALSE;
    unsigned long total = 0, resident = 0;
    // The size is checked first, so nothing is written to a structure that is too small, and the
    // error tells which of the two checks failed.
    if (size < sizeof *counters
        || sscanf(ReadSmallFile(ProcFile(object, "statm")).value_or("").c_str(), "%lu %lu", &total, &resident) != 2) {
        SetLastError(size < sizeof *counters ? ERROR_INSUFFICIENT_BUFFER : ERROR_ACCESS_DENIED);
        return FALSE;
    }
    *counters = { sizeof *counters, resident * size_t(sysconf(_SC_PAGESIZE)) };
    return TRUE;
}

// Of all that a process has loaded, its program is told.
BOOL WINAPI EnumProcessModules(HANDLE process, HMODULE* modules, DWORD size, LPDWORD needed)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return FALSE;
    // The path only shows whether the process can be looked at.
    if (ImagePath(object).empty()) {
        SetLastError(ERROR_ACCESS_DENIED);
        return FALSE;
    }
    *needed = sizeof(HMODULE);
    // A caller may ask with size 0 first and learn from needed how much room it takes. The handle
    // is this program's own for any process; the two functions below ignore it.
    if (size >= sizeof(HMODULE))
        *modules = GetModuleHandleW(nullptr);
    return TRUE;
}

DWORD WINAPI GetModuleFileNameExW(HANDLE process, HMODULE, LPWSTR path, DWORD size)
{
    // The parameter serves as a local variable: it goes in as the room and comes back as the
    // length.
    return QueryFullProcessImageNameW(process, 0, path, &size) ? size : 0;
}

DWORD WINAPI GetModuleBaseNameW(HANDLE process, HMODULE, LPWSTR name, DWORD size)
{
    ObjectRef<ProcessObject> object;
    if (!FindProcess(process, object))
        return 0;
    const std::string image = ImagePath(object);
    const DWORD length = image.empty() ? 0 : CopyOut(ToUtf16(FileName(image)), name, size);
    // As with the full path, a name that fills the buffer to the last unit is a failure.
    if (length > 0 && length < size)
        return length;
    SetLastError(length == 0 ? ERROR_ACCESS_DENIED : ERROR_INSUFFICIENT_BUFFER);
    return 0;
}

// Programs are started with the usual window.
void WINAPI GetStartupInfoW(LPSTARTUPINFOW information)
{
    *information = {};
    information->cb = sizeof *information;
}
