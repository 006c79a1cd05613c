/*
 * Tests named objects, command lines and processes with real children, signals and files. For
 * named objects, StartChild() runs this same program again with one disabled test, and the two
 * processes take turns through flags in a shared mapping; EndOf() collects the result. The
 * Processes tests start a small script instead, which notes its arguments in a file that Noted()
 * reads.
 */
#include "platform/kernel/CommandLine.h"
#include "platform/kernel/Folders.h"
#include "platform/kernel/MachineState.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/SharedFile.h"
#include "platform/kernel/Text.h"
#include "shellapi.h"
#include "winbase.h"
#include "wincon.h"
#include "winreg.h"

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <thread>
#include <vector>

// Tests with two processes: the other one runs a test of this program that is
// disabled otherwise.

namespace {

PROCESS_INFORMATION StartChild(const std::string& test)
{
    // CreateProcessW() takes a writable line, hence no constant. The program's path is quoted as
    // it may contain blanks.
    std::u16string line = QuoteArgument(FromNativePath(ProgramPath()))
        + u" --gtest_also_run_disabled_tests --gtest_filter=" + ToUtf16(test);
    PROCESS_INFORMATION process {};
    EXPECT_TRUE(CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr, &process));
    return process;
}

// Its exit code: 0 when the test in it passed.
DWORD EndOf(PROCESS_INFORMATION process)
{
    DWORD exitCode = 0;
    // A child that hangs fails the test after a minute instead of blocking it.
    EXPECT_EQ(WaitForSingleObject(process.hProcess, 60000), WAIT_OBJECT_0);
    EXPECT_TRUE(GetExitCodeProcess(process.hProcess, &exitCode));
    CloseHandle(process.hProcess);
    // Both handles refer to the process and each has to be closed.
    CloseHandle(process.hThread);
    return exitCode;
}

// ---- named objects

struct Board {
    // 0 at first, as a new mapping is filled with zeros; 1 while the child holds the mutex, 0
    // again before it lets go, 2 when it holds it for the second time.
    volatile LONG childOwns;
    volatile LONG parentWantsLeave;
    volatile LONG parentHasLeft;
};

class NamedObjects : public testing::Test {
protected:
    Board* OpenBoard()
    {
        return static_cast<Board*>(MapViewOfFile(m_mapping, FILE_MAP_ALL_ACCESS, 0, 0, sizeof(Board)));
    }

    // Members are set up in this order, so the home is there before the mapping is created.
    const UserHomeForTest m_home;
    const HANDLE m_mapping
        = CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, sizeof(Board), "board/1");
};

TEST(NamedObjectsChild, DISABLED_OwnsTheMutex)
{
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, "board/1");
    ASSERT_TRUE(mapping);
    Board& board = *static_cast<Board*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0));
    // The parent has made the mutex, so asking to own it at creation has no effect. The child must
    // wait for it like anybody else.
    const HANDLE mutex = CreateMutexA(nullptr, TRUE, "mutex");
    ASSERT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    ASSERT_EQ(WaitForSingleObject(mutex, INFINITE), WAIT_OBJECT_0);
    board.childOwns = 1;
    while (!board.parentWantsLeave)
        Sleep(1);
    // Cleared before the release: once the parent has the mutex, it must read 0.
    board.childOwns = 0;
    ASSERT_TRUE(ReleaseMutex(mutex));
    while (!board.parentHasLeft)
        Sleep(1);
    // The parent sets its flag after its release, so the mutex is free by now.
    ASSERT_EQ(WaitForSingleObject(mutex, INFINITE), WAIT_OBJECT_0);
    board.childOwns = 2;
    // The child has to die as the owner, which is what makes the mutex abandoned.
    Sleep(INFINITE); // until it is killed
}

TEST_F(NamedObjects, AreSharedByProcesses)
{
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    Board* board = OpenBoard();
    ASSERT_TRUE(board);
    EXPECT_EQ(board->childOwns, 0);
    const HANDLE mutex = CreateMutexA(nullptr, FALSE, "mutex");
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);

    PROCESS_INFORMATION child = StartChild("NamedObjectsChild.DISABLED_OwnsTheMutex");
    // Waits for the flag in steps of a millisecond, but stops when the child has ended, so that a
    // child that fails early does not hang the test.
    while (!board->childOwns && WaitForSingleObject(child.hProcess, 1) == WAIT_TIMEOUT) { }
    ASSERT_EQ(board->childOwns, 1);
    // The mutex belongs to the child: waiting for it runs out of time, and a release by somebody
    // else is refused.
    EXPECT_EQ(WaitForSingleObject(mutex, 20), WAIT_TIMEOUT);
    EXPECT_FALSE(ReleaseMutex(mutex));
    board->parentWantsLeave = 1;
    EXPECT_EQ(WaitForSingleObject(mutex, 10000), WAIT_OBJECT_0);
    EXPECT_EQ(board->childOwns, 0);
    EXPECT_TRUE(ReleaseMutex(mutex));
    board->parentHasLeft = 1;

    while (board->childOwns != 2)
        Sleep(1);
    kill(pid_t(child.dwProcessId), SIGKILL);
    // The wait reports the dead owner but still hands over the mutex, so the release works, and
    // the next wait is an ordinary one again.
    EXPECT_EQ(WaitForSingleObject(mutex, 10000), WAIT_ABANDONED);
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_OBJECT_0);
    // 137, as WatchChild() adds 128 to the number of the signal.
    EXPECT_EQ(EndOf(child), 128u + SIGKILL);

    // The name goes with the last handle, even of an owned mutex.
    EXPECT_TRUE(CloseHandle(mutex));
    // The success shows that the mutex was made anew, so this thread owns it from the start. The
    // second handle finds the same one and may enter it again.
    const HANDLE again = CreateMutexA(nullptr, TRUE, "mutex");
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    const HANDLE second = CreateMutexA(nullptr, FALSE, "mutex");
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_EQ(WaitForSingleObject(second, 0), WAIT_OBJECT_0); // by the same thread
    // Opening and closing a third handle must not take the name away from the other two; it goes
    // when those are closed.
    EXPECT_TRUE(CloseHandle(OpenMutexA(SYNCHRONIZE, FALSE, "mutex")));
    CloseHandle(again);
    CloseHandle(second);
    EXPECT_FALSE(OpenMutexA(SYNCHRONIZE, FALSE, "mutex"));

    // A view keeps the content; a mapping that nobody has open is new.
    board->childOwns = 7;
    // The view in board is now the last thing that holds the mapping, and the name can still be
    // opened. After the view is gone too, the same name gives a new mapping in which the 7 has
    // become 0.
    CloseHandle(m_mapping);
    HANDLE mapping = OpenFileMappingA(FILE_MAP_READ, FALSE, "board/1");
    ASSERT_TRUE(mapping);
    CloseHandle(mapping);
    EXPECT_TRUE(UnmapViewOfFile(board));
    EXPECT_FALSE(OpenFileMappingA(FILE_MAP_READ, FALSE, "board/1"));
    mapping = CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, sizeof(Board), "board/1");
    EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
    board = static_cast<Board*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0));
    EXPECT_EQ(board->childOwns, 0);
    UnmapViewOfFile(board);
    CloseHandle(mapping);
    // Nothing may stay behind on disk once the last users have left.
    EXPECT_TRUE(std::filesystem::is_empty(SharedObjectsFolder()));
}

// A process that comes while the last one leaves still finds the objects of the others.
TEST_F(NamedObjects, AreOneForAllWhileTheyComeAndGo)
{
    std::atomic<int> holders = 0;
    const auto comeAndGo = [&] {
        for (int i = 0; i < 2000; i++) {
            // Four threads open and leave the same name 2000 times each. Whoever is told that the
            // file is new must be alone with it.
            SharedFile file("test-", "name");
            if (file.IsNew()) {
                EXPECT_EQ(holders, 0);
                file.Publish();
            }
            // Counted up after the file is open and down before it closes at the end of the round,
            // so a count above 0 proves that somebody holds it.
            holders++;
            holders--;
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back(comeAndGo);
    for (std::thread& thread : threads)
        thread.join();
}

// ---- processes

TEST(CommandLine, SplitsByTheRules)
{
    // In the first word a backslash before a quote is plain text. In later ones two backslashes
    // before a quote give one and the quote still opens or closes, while three give one backslash
    // and a literal quote: "a\\\"b" becomes a\"b. Two quotes inside a quoted part give one, and
    // the end of the line closes an open part.
    const struct {
        LPCWSTR line;
        std::vector<std::string> arguments;
    } cases[] = {
        { u"p a  b\tc", { "p", "a", "b", "c" } },
        { u"\"C:\\dir x\\\" \"a b\"c \"\"", { "C:\\dir x\\", "a bc", "" } },
        { u"p \\\\a\\b \"a\\\\\" \"a\\\\\\\"b\" a\\\\\"b c\"", { "p", "\\\\a\\b", "a\\", "a\\\"b", "a\\b c" } },
        { u"p \"a\"\"b\" \"open end", { "p", "a\"b", "open end" } },
    };
    for (const auto& c : cases) {
        int count = 0;
        LPWSTR* arguments = CommandLineToArgvW(c.line, &count);
        std::vector<std::string> texts;
        for (int i = 0; i < count; i++)
            texts.push_back(ToUtf8(arguments[i]));
        EXPECT_EQ(texts, c.arguments);
        LocalFree(arguments);
    }
}

// Writes its arguments into a file and waits for another one, if asked to.
const char kNoteArguments[] = "#!/bin/sh\nfor a in \"$@\"; do echo \"[$a]\"; done > \"${0%/*}/noted.tmp\"\n"
                              "mv \"${0%/*}/noted.tmp\" \"${0%/*}/noted\"\n"
                              "exec ls /proc/self/fd > \"${0%/*}/descriptors\"\n";

// Puts the script into the test's home under the name note.exe; it writes its files beside itself.
// The list of arguments is renamed when it is complete, so a reader that sees "noted" sees the
// whole of it.
class Processes : public testing::Test {
protected:
    Processes()
    {
        const std::string path = m_home.Folder() + "/note.exe";
        // The temporary stream closes at the end of the statement. That has to happen before the
        // start, since a file that is open for writing cannot be executed.
        std::ofstream(path) << kNoteArguments;
        std::filesystem::permissions(path, std::filesystem::perms(0755));
        m_program = FromNativePath(path);
    }

    std::string Noted(const char* name = "noted")
    {
        const std::string path = m_home.Folder() + "/" + name;
        // The script may still be running, so this waits up to 5000 turns of a millisecond. The
        // file is removed afterwards, so that the next call waits for a new one.
        for (int tries = 0; tries < 5000 && !std::filesystem::exists(path); tries++)
            Sleep(1);
        std::ifstream stream(path);
        const std::string text(std::istreambuf_iterator<char>(stream), {});
        std::filesystem::remove(path);
        return text;
    }

    const UserHomeForTest m_home;
    std::u16string m_program;
};

TEST_F(Processes, StartWithExactlyTheirArguments)
{
    // Each of these would change if a shell read the line: $HOME would be replaced and ;id would
    // run as a command.
    std::u16string line = QuoteArgument(m_program) + u" \"a b\" $HOME ;id \"\\\"\" \"\"";
    PROCESS_INFORMATION process;
    ASSERT_TRUE(CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr, &process));
    EXPECT_EQ(WaitForInputIdle(process.hProcess, INFINITE), 0u);
    EXPECT_EQ(EndOf(process), 0u);
    EXPECT_EQ(Noted(), "[a b]\n[$HOME]\n[;id]\n[\"]\n[]\n");
    EXPECT_EQ(Noted("descriptors"), "0\n1\n2\n3\n"); // the last is the list's own

    // A handle that is closed early leaves no zombie.
    ASSERT_TRUE(
        CreateProcessW(m_program.c_str(), nullptr, nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr, &process));
    CloseHandle(process.hProcess);
    CloseHandle(process.hThread);
    EXPECT_EQ(Noted(), "");
    // Signal 0 only asks whether the id exists, and a zombie still counts. The failure in the end
    // therefore shows that the watching thread has reaped the child, though both handles were
    // closed long before.
    for (int tries = 0; tries < 5000 && kill(pid_t(process.dwProcessId), 0) == 0; tries++)
        Sleep(1);
    EXPECT_NE(kill(pid_t(process.dwProcessId), 0), 0);

    // Without a separator the name is searched for, so this goes through the lookup beside the
    // program and in PATH.
    std::u16string missing = u"no-such-program x";
    EXPECT_FALSE(
        CreateProcessW(nullptr, missing.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr, &process));
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

TEST_F(Processes, AnAddressIsOneArgument)
{
    HKEY key;
    ASSERT_EQ(RegCreateKeyExW(
                  HKEY_CLASSES_ROOT, u"http\\shell\\open\\command", 0, nullptr, 0, KEY_WRITE, nullptr, &key, nullptr),
        0);
    // The address takes the place of %1 within quotes.
    const std::u16string command = QuoteArgument(m_program) + u" --open \"%1\"";
    // The size is in bytes: two for each unit and two for the closing 0.
    RegSetValueExW(
        key, nullptr, 0, REG_SZ, reinterpret_cast<const BYTE*>(command.c_str()), DWORD(command.size() * 2 + 2));
    RegCloseKey(key);

    const auto open = [](LPCSTR what) {
        return reinterpret_cast<INT_PTR>(ShellExecuteA(nullptr, "open", what, nullptr, nullptr, SW_SHOW));
    };
    // The address contains quotes, blanks and a %1 of its own. It must arrive as one argument,
    // with that inner %1 left alone. Results above 32 mean success.
    EXPECT_GT(open("http://a/\" --evil \"%1 b"), 32);
    EXPECT_EQ(Noted(), "[--open]\n[http://a/\" --evil \"%1 b]\n");
    // A program is started itself, without arguments, so the script notes nothing.
    EXPECT_GT(open(ToUtf8(m_program).c_str()), 32);
    EXPECT_EQ(Noted(), "");
    EXPECT_EQ(open("unknown-scheme:x"), 31);
    EXPECT_EQ(open("\\etc\\passwd"), 31);
    EXPECT_EQ(open("\\missing"), 31);
}

TEST(Process, HearsWhoAsksItToEndUnlessThatIsIgnored)
{
    // Static, because a handler that is a plain function pointer can capture nothing.
    static std::atomic<DWORD> heard;
    std::signal(SIGHUP, SIG_IGN); // as "nohup" does
    EXPECT_TRUE(SetConsoleCtrlHandler(
        [](DWORD event) -> BOOL {
            heard = event;
            return TRUE;
        },
        TRUE));
    // signal() returns the former setting, which shows that installing the handler left the
    // ignored signal alone.
    EXPECT_EQ(std::signal(SIGHUP, SIG_DFL), SIG_IGN);
    raise(SIGTERM);
    // The handler may run on another thread, so the event need not be there when raise() returns.
    for (int tries = 0; tries < 10000 && !heard; tries++)
        Sleep(1);
    EXPECT_EQ(heard, CTRL_SHUTDOWN_EVENT);
    // Put back, so that later tests in this process end on these signals as usual.
    for (const int signal : { SIGTERM, SIGINT })
        std::signal(signal, SIG_DFL);
}

TEST(Process, KnowsItself)
{
    FILETIME created, exited, kernelTime, userTime, now;
    SYSTEMTIME time;
    GetSystemTime(&time);
    SystemTimeToFileTime(&time, &now);
    // A handle from OpenProcess() leads to an object with a descriptor, so the queries below go by
    // the id and not by the short way for the current process.
    const HANDLE self = OpenProcess(PROCESS_QUERY_INFORMATION, FALSE, GetCurrentProcessId());
    ASSERT_TRUE(GetProcessTimes(self, &created, &exited, &kernelTime, &userTime));
    EXPECT_LT(CompareFileTime(&created, &now), 0);
    const uint64_t age = (uint64_t(now.dwHighDateTime) << 32 | now.dwLowDateTime)
        - (uint64_t(created.dwHighDateTime) << 32 | created.dwLowDateTime);
    EXPECT_LT(age, 600u * 10'000'000);

    WCHAR path[MAX_PATH], name[MAX_PATH];
    DWORD size = MAX_PATH;
    EXPECT_TRUE(QueryFullProcessImageNameW(self, 0, path, &size));
    EXPECT_EQ(ToUtf8(path), ToUtf8(FromNativePath(ProgramPath())));
    // The kernel's name for this process is cut to "platform_kernel", 15 characters. The file name
    // starts with it, so ImagePath() returns the file without searching the arguments.
    EXPECT_NE(GetModuleBaseNameW(self, nullptr, name, MAX_PATH), 0u);
    EXPECT_EQ(ToUtf8(name), "platform_kernel_tests");
    PROCESS_MEMORY_COUNTERS counters;
    EXPECT_TRUE(GetProcessMemoryInfo(self, &counters, sizeof counters));
    // More than a mebibyte; a plain count of pages would fall far short of that.
    EXPECT_GT(counters.WorkingSetSize, 1u << 20);
    // The process still runs, so its descriptor is not readable and the wait runs out.
    EXPECT_EQ(WaitForSingleObject(self, 10), WAIT_TIMEOUT);
    CloseHandle(self);

    int count = 0;
    LPWSTR* arguments = CommandLineToArgvW(GetCommandLineW(), &count);
    // The first word of the command line is the full path of the program, the same as the handle
    // reports.
    EXPECT_EQ(ToUtf8(arguments[0]), ToUtf8(path));
    LocalFree(arguments);
}

} // namespace
