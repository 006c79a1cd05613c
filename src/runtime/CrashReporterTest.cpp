#include "runtime/CrashReporter.h"
#include "platform/kernel/MachineState.h"
#include "runtime/PlayerTrace.h"

#include "windows.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <string>

namespace {

std::filesystem::path TempFolder()
{
    WCHAR path[MAX_PATH];
    const DWORD length = GetTempPathW(MAX_PATH, path);
    std::u16string text(path, length);
    std::replace(text.begin(), text.end(), u'\\', u'/');
    return text;
}

std::filesystem::path DumpFile(int number)
{
    return TempFolder() / ("player_crash_log_(" + std::to_string(number) + ").mdmp");
}

std::set<int> DumpNumbers()
{
    std::set<int> numbers;
    for (const auto& entry : std::filesystem::directory_iterator(TempFolder())) {
        const std::string name = entry.path().filename();
        if (name.starts_with("player_crash_log_("))
            numbers.insert(atoi(name.c_str() + 18));
    }
    return numbers;
}

// The comment stream of a dump.
std::string CommentOf(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    const std::string dump((std::istreambuf_iterator<char>(file)), {});
    const auto wordAt = [&](size_t offset) {
        uint32_t word = 0;
        if (offset + 4 <= dump.size())
            memcpy(&word, dump.data() + offset, 4);
        return word;
    };
    const uint32_t count = wordAt(8), directory = wordAt(12);
    for (uint32_t i = 0; i < count; i++) {
        if (wordAt(directory + i * 12) == CommentStreamA)
            return dump.substr(wordAt(directory + i * 12 + 8), wordAt(directory + i * 12 + 4));
    }
    return "no comment";
}

// Runs the test below in a process of its own.
void Crash(const char* how)
{
    setenv("CRASH", how, 1);
    // The sanitizer must leave the signals to the program.
    setenv("ASAN_OPTIONS", "handle_segv=0:handle_abort=0:use_sigaltstack=0:detect_leaks=0", 1);
    WCHAR program[MAX_PATH];
    GetModuleFileNameW(nullptr, program, MAX_PATH);
    std::u16string line = u"\"" + std::u16string(program)
        + u"\" --gtest_also_run_disabled_tests --gtest_filter=CrashReporterChild.DISABLED_Crashes";
    PROCESS_INFORMATION process;
    ASSERT_TRUE(CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, nullptr, &process));
    EXPECT_EQ(WaitForSingleObject(process.hProcess, 60000), WAIT_OBJECT_0);
    DWORD exitCode = 0;
    GetExitCodeProcess(process.hProcess, &exitCode);
    EXPECT_GT(exitCode, 128u); // the system ended it
    CloseHandle(process.hProcess);
    CloseHandle(process.hThread);
    unsetenv("ASAN_OPTIONS");
}

} // namespace

TEST(CrashReporterChild, DISABLED_Crashes)
{
    const std::string how = getenv("CRASH");
    SetCrashLogEnabled(how != "unwanted");
    InstallCrashFilter();
    if (how == "noted") {
        CrashAnnotate("url_stream_host", "example.com");
        CrashAnnotateHex("url_stream_port", 0x78f);
        CrashAnnotate("long", std::string(1024, 'x').c_str());
    } else if (how == "noted much") {
        for (int i = 0; i < 500; i++)
            CrashAnnotateHex("n", uint32_t(i));
    } else if (how == "twice") {
        EXCEPTION_RECORD record = {};
        CONTEXT context = {};
        EXCEPTION_POINTERS exception = { &record, &context };
        const auto filter = SetUnhandledExceptionFilter(nullptr);
        SetUnhandledExceptionFilter(filter);
        EXPECT_EQ(filter(&exception), EXCEPTION_CONTINUE_SEARCH);
    }
    abort();
}

TEST(CrashReporter, LeavesNumberedDumps)
{
    const UserHomeForTest home;
    std::filesystem::create_directories(TempFolder());
    for (int number : { 1, 2, 3, 4, 5 })
        std::ofstream(DumpFile(number)) << "old";

    Crash("noted");
    EXPECT_EQ(DumpNumbers(), (std::set { 2, 3, 4, 5, 6 }));
    EXPECT_EQ(CommentOf(DumpFile(6)),
        ",url_stream_host=example.com,url_stream_port=0x0000078f,long=" + std::string(1023, 'x')
            + "\x85,caughtBy=lastChance,build_module=SAZyrelPlayer.exe,build_version=11,2,385,0,build_code=r385");

    for (int number : { 2, 4, 5, 6 })
        std::filesystem::remove(DumpFile(number));
    std::ofstream(DumpFile(9)) << "old";
    Crash("noted much");
    EXPECT_EQ(DumpNumbers(), (std::set { 3, 9, 10 }));
    const std::string comment = CommentOf(DumpFile(10));
    EXPECT_EQ(comment.size(), 4096u);
    const size_t end = comment.find("build_code=r385") + strlen("build_code=r385");
    EXPECT_THAT(
        comment.substr(end) + comment.substr(0, end), testing::HasSubstr(",n=0x000001f2,n=0x000001f3,caughtBy"));

    Crash("twice");
    EXPECT_EQ(DumpNumbers(), (std::set { 3, 9, 10, 11 }));
    Crash("unwanted");
    EXPECT_EQ(DumpNumbers(), (std::set { 3, 9, 10, 11 }));
}

TEST(CrashReporter, PutsTheFoundFilterBack)
{
    const LPTOP_LEVEL_EXCEPTION_FILTER found = [](LPEXCEPTION_POINTERS) { return EXCEPTION_CONTINUE_SEARCH; };
    const auto original = SetUnhandledExceptionFilter(found);
    SetCrashLogEnabled(true);
    InstallCrashFilter();
    InstallCrashFilter(); // finds itself
    RestoreCrashFilter();
    SetCrashLogEnabled(false);
    EXPECT_EQ(SetUnhandledExceptionFilter(original), found);
}
