#include "apprestart.h"
#include "platform/kernel/CommandLine.h"
#include "platform/kernel/DisplayPower.h"
#include "platform/kernel/MachineState.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Restart.h"
#include "platform/kernel/Text.h"

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>

namespace {

// A dump as other programs read it: by the places of its fields.
constexpr size_t kStreamCount = 8, kStreamList = 12, kStreamEntry = 12; // of the header, and an entry's size
constexpr size_t kExceptionRecord = 8, kExceptionAddress = kExceptionRecord + 32 + 8, kThreadContext = 164;
constexpr size_t kFirstThread = 4, kThreadStack = kFirstThread + 24, kThreadStackSize = kFirstThread + 32;
constexpr size_t kSystemMajorVersion = 8;

class Dump {
public:
    explicit Dump(const std::string& path)
    {
        std::ifstream stream(path, std::ios::binary);
        m_bytes.assign(std::istreambuf_iterator<char>(stream), {});
    }

    template <class T> T At(size_t offset) const
    {
        T value {};
        EXPECT_LE(offset + sizeof value, m_bytes.size());
        if (offset + sizeof value <= m_bytes.size())
            memcpy(&value, m_bytes.data() + offset, sizeof value);
        return value;
    }

    // Where the stream begins, 0 when there is none.
    DWORD Stream(DWORD type) const
    {
        for (DWORD i = 0; i < At<DWORD>(kStreamCount); i++) {
            const size_t entry = At<DWORD>(kStreamList) + i * kStreamEntry;
            if (At<DWORD>(entry) == type)
                return At<DWORD>(entry + 8);
        }
        return 0;
    }

    bool Holds(const std::string& text) const { return m_bytes.find(text) != m_bytes.npos; }

private:
    std::string m_bytes;
};

LONG WINAPI WriteCrashDump(LPEXCEPTION_POINTERS exception)
{
    const HANDLE file = CreateFileW(
        ToUtf16(getenv("CRASH_DUMP")).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr);
    const MINIDUMP_EXCEPTION_INFORMATION information { GetCurrentThreadId(), exception, TRUE };
    char comment[] = "a comment";
    MINIDUMP_USER_STREAM stream { CommentStreamA, sizeof comment, comment };
    const MINIDUMP_USER_STREAM_INFORMATION streams { 1, &stream };
    MiniDumpWriteDump(
        GetCurrentProcess(), GetCurrentProcessId(), file, MiniDumpNormal, &information, &streams, nullptr);
    CloseHandle(file);
    return EXCEPTION_CONTINUE_SEARCH;
}

#define PLAIN __attribute__((noinline, no_sanitize("address", "undefined")))

PLAIN void WriteNowhere()
{
    *reinterpret_cast<volatile int*>(0x1234) = 1;
}

// Deep enough to hit the guard page.
PLAIN int Overflow(volatile char* above)
{
    volatile char room[4096];
    room[0] = char(above[0] | 1);
    return room[0] ? Overflow(room) + room[0] : 0;
}

DWORD WINAPI WaitForever(LPVOID)
{
    volatile char mark[] = "on the stack of another thread";
    mark[0] = 'O';
    Sleep(INFINITE);
    return DWORD(mark[0]);
}

TEST(CrashChild, DISABLED_Fails)
{
    SetUnhandledExceptionFilter(WriteCrashDump);
    CreateThread(nullptr, 0, WaitForever, nullptr, 0, nullptr);
    Sleep(50);
    const std::string how = getenv("CRASH");
    volatile char first = 0;
    if (how == "write")
        WriteNowhere();
    else if (how == "overflow")
        Overflow(&first);
    else if (how == "raise")
        RaiseException(STATUS_NO_MEMORY, EXCEPTION_NONCONTINUABLE, 0, nullptr);
    else
        abort();
}

TEST(Crash, IsReportedAndThenEndsTheProcess)
{
    const UserHomeForTest home;
    const struct {
        const char* how;
        DWORD code;
        int signal;
    } cases[] = {
        { "write", EXCEPTION_ACCESS_VIOLATION, SIGSEGV },
        { "overflow", EXCEPTION_ACCESS_VIOLATION, SIGSEGV },
        { "raise", STATUS_NO_MEMORY, SIGABRT },
        { "abort", STATUS_FATAL_APP_EXIT, SIGABRT },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.how);
        const std::string path = home.Folder() + "/" + c.how;
        // The sanitizer must leave the signals to the program.
        const std::string environment = "ASAN_OPTIONS=handle_segv=0:handle_abort=0:use_sigaltstack=0:detect_leaks=0"
            + std::string(1, 0) + "CRASH=" + c.how + std::string(1, 0) + "CRASH_DUMP=" + path + std::string(1, 0);
        std::u16string line = QuoteArgument(FromNativePath(ProgramPath()))
            + u" --gtest_also_run_disabled_tests --gtest_filter=CrashChild.DISABLED_Fails";
        PROCESS_INFORMATION process;
        ASSERT_TRUE(CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0,
            const_cast<char*>(environment.data()), nullptr, nullptr, &process));
        EXPECT_EQ(WaitForSingleObject(process.hProcess, 60000), WAIT_OBJECT_0);
        DWORD exitCode = 0;
        GetExitCodeProcess(process.hProcess, &exitCode);
        EXPECT_EQ(exitCode, 128u + DWORD(c.signal));
        CloseHandle(process.hProcess);
        CloseHandle(process.hThread);

        const Dump dump(path);
        EXPECT_EQ(dump.At<DWORD>(0), 0x504d444du);
        const DWORD exception = dump.Stream(ExceptionStream);
        ASSERT_NE(exception, 0u);
        EXPECT_EQ(dump.At<DWORD>(exception + kExceptionRecord), c.code);
        const DWORD context = dump.At<DWORD>(exception + kThreadContext);
        const ULONGLONG stackPointer = dump.At<ULONGLONG>(context + offsetof(CONTEXT, Rsp));
        EXPECT_LT(stackPointer, ULONGLONG(1) << 32);
        if (strcmp(c.how, "write") == 0) {
            EXPECT_EQ(dump.At<ULONGLONG>(exception + kExceptionAddress), 0x1234u);
        }

        // The first thread in the list is the one that failed, with its stack.
        const DWORD threads = dump.Stream(ThreadListStream);
        EXPECT_GE(dump.At<DWORD>(threads), 3u);
        EXPECT_EQ(dump.At<DWORD>(threads + kFirstThread), dump.At<DWORD>(exception));
        const ULONGLONG stack = dump.At<ULONGLONG>(threads + kThreadStack);
        EXPECT_TRUE(stack >= stackPointer && stack <= stackPointer + 0x10000) << stack << " " << stackPointer;
        EXPECT_NE(dump.At<DWORD>(threads + kThreadStackSize), 0u);
        EXPECT_TRUE(dump.Holds("On the stack of another thread"));
        EXPECT_NE(dump.At<DWORD>(dump.Stream(ModuleListStream)), 0u);
        EXPECT_EQ(dump.At<DWORD>(dump.Stream(SystemInfoStream) + kSystemMajorVersion), 6u);
        EXPECT_EQ(dump.At<char>(dump.Stream(CommentStreamA) + 2), 'c');
    }
}

TEST(RestartChild, DISABLED_Runs)
{
    std::ofstream(getenv("RESTARTED")) << "yes";
}

TEST(Restart, ComesButNotAfterAShortRun)
{
    const UserHomeForTest home;
    const std::string path = home.Folder() + "/restarted";
    setenv("RESTARTED", path.c_str(), 1);
    const auto ask = [] {
        RegisterApplicationRestart(
            u"--gtest_also_run_disabled_tests --gtest_filter=RestartChild.DISABLED_Runs", RESTART_NO_PATCH);
    };
    const auto isThere = [&](int ms) {
        for (; ms > 0 && !std::filesystem::exists(path); ms -= 10)
            Sleep(10);
        return std::filesystem::exists(path);
    };
    std::signal(SIGABRT, SIG_DFL);
    ask();
    EXPECT_NE(std::signal(SIGABRT, SIG_DFL), SIG_DFL) << "a crash would go unseen";
    RestartAfterCrash(100000);
    EXPECT_FALSE(isThere(300));
    ask();
    RestartAfterCrash(0);
    EXPECT_TRUE(isThere(20000));
    UnregisterApplicationRestart();
}

TEST(DisplayPower, FollowsTheRequests)
{
    static std::vector<bool> states;
    SetDisplayPowerCallback([](bool keepOn) { states.push_back(keepOn); });
    const HANDLE first = PowerCreateRequest(nullptr);
    const HANDLE second = PowerCreateRequest(nullptr);
    EXPECT_TRUE(PowerSetRequest(first, PowerRequestDisplayRequired));
    EXPECT_TRUE(PowerSetRequest(second, PowerRequestDisplayRequired));
    EXPECT_TRUE(PowerSetRequest(second, PowerRequestSystemRequired));
    EXPECT_TRUE(PowerClearRequest(first, PowerRequestDisplayRequired));
    EXPECT_FALSE(PowerClearRequest(first, PowerRequestDisplayRequired));
    CloseHandle(first);
    EXPECT_EQ(states, (std::vector<bool> { false, true }));
    CloseHandle(second);
    EXPECT_EQ(states, (std::vector<bool> { false, true, false }));
    SetDisplayPowerCallback(nullptr);
}

} // namespace
