#include "OfficeAutomation.h"

#include "platform/kernel/Folders.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <spawn.h>
#include <string>
#include <string_view>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

namespace fs = std::filesystem;

constexpr char kProgram[] = "soffice";
constexpr char kPatience[] = "120"; // seconds
constexpr int kWasStopped = 124;    // what "timeout" answers then

struct Conversions {
    std::mutex lock;
    std::vector<pid_t> programs; // that run
    std::atomic<int> folders = 0;
};

Conversions& Running()
{
    static Conversions* conversions = new Conversions;
    return *conversions;
}

// A folder of its own in the temporary one, for as long as it lives.
class WorkFolder {
public:
    WorkFolder()
        : m_path(NativePath(MakeDocumentFolder(u"office")))
    {
        Running().folders++;
    }
    ~WorkFolder()
    {
        std::error_code ignored;
        if (!m_path.empty())
            fs::remove_all(m_path, ignored);
        Running().folders--;
    }
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    const fs::path& Path() const { return m_path; } // empty: there is none

private:
    const fs::path m_path;
};

std::string FileAddress(const std::string& path)
{
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string address = "file://";
    for (const char c : path) {
        if (isalnum(static_cast<unsigned char>(c)) || std::string_view("/-._~").find(c) != std::string_view::npos)
            address += c;
        else
            (address += '%').append({ kDigits[uint8_t(c) >> 4], kDigits[uint8_t(c) & 15] });
    }
    return address;
}

// Its exit code; -1 when it can't be started. Nothing that it starts outlives the time.
int RunProgram(std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), { "timeout", "--kill-after=5", kPatience });
    std::vector<char*> pointers;
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDWR, 0);
    posix_spawn_file_actions_adddup2(&actions, 0, 1);
    posix_spawn_file_actions_adddup2(&actions, 0, 2);
    posix_spawn_file_actions_addclosefrom_np(&actions, 3);
    pid_t process = -1;
    int error;
    {
        const std::lock_guard hold(Running().lock);
        error = posix_spawnp(&process, pointers[0], &actions, nullptr, pointers.data(), environ);
        if (error == 0)
            Running().programs.push_back(process);
    }
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0)
        return -1;
    // Its number stays its own until it has left the list.
    siginfo_t ended;
    while (waitid(P_PID, id_t(process), &ended, WEXITED | WNOWAIT) < 0 && errno == EINTR) { }
    const std::lock_guard hold(Running().lock);
    std::erase(Running().programs, process);
    int status = 0;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

} // namespace

std::u16string MakeDocumentFolder(std::u16string_view prefix)
{
    constexpr int kTries = 100;
    for (int i = 0; i < kTries; i++) {
        uint32_t number = 0;
        char ending[16];
        if (getrandom(&number, sizeof number, 0) != sizeof number)
            break;
        snprintf(ending, sizeof ending, "%08X.tmp", number);
        const std::string path = TempFolder() + "/" + ToUtf8(prefix) + ending;
        if (mkdir(path.c_str(), 0700) == 0)
            return FromNativePath(path);
        if (errno != EEXIST)
            break;
    }
    return {};
}

bool IsOfficeInstalled()
{
    const char* const variable = getenv("PATH");
    for (std::string_view folders = variable ? variable : ""; !folders.empty();) {
        const size_t length = std::min(folders.find(':'), folders.size());
        const std::string path = std::string(folders.substr(0, length)) + "/" + kProgram;
        if (path[0] == '/' && access(path.c_str(), X_OK) == 0)
            return true;
        folders.remove_prefix(std::min(length + 1, folders.size()));
    }
    return false;
}

OfficeAnswer ConvertDocument(LPCWSTR document, LPCWSTR output, OfficeFormat format)
{
    if (!IsOfficeInstalled())
        return OfficeAnswer::notInstalled;
    const fs::path source = NativePath(document), target = NativePath(output);
    const WorkFolder work;
    const fs::path copy = work.Path() / source.filename(), folder = work.Path() / "made";
    std::error_code error;
    if (work.Path().empty() || target.empty() || !fs::create_directory(folder, error))
        return OfficeAnswer::notWritten;
    if (source.empty() || !fs::copy_file(source, copy, error))
        return OfficeAnswer::notOpened;
    // With a profile of its own it doesn't hand over to one that the user has open. What it leaves when it
    // is stopped goes with the folder.
    const int result = RunProgram({ "env", "TMPDIR=" + work.Path().string(), kProgram,
        "-env:UserInstallation=" + FileAddress(work.Path() / "profile"), "--headless", "--norestore", "--convert-to",
        format == OfficeFormat::pdf ? "pdf" : "ppt", "--outdir", folder, copy });
    if (result == kWasStopped)
        return OfficeAnswer::tookTooLong;
    const fs::directory_iterator made(folder, error);
    if (result != 0 || error || made == fs::directory_iterator())
        return OfficeAnswer::notOpened;
    return fs::copy_file(made->path(), target, error) ? OfficeAnswer::done : OfficeAnswer::notWritten;
}

void EndConversions()
{
    constexpr int kPatienceMs = 2000;
    Conversions& running = Running();
    std::vector<pid_t> told;
    for (int i = 0; i < kPatienceMs && running.folders > 0; i++) {
        {
            const std::lock_guard hold(running.lock);
            for (const pid_t program : running.programs) { // also one that has only now begun
                if (std::ranges::find(told, program) == told.end()) {
                    kill(program, SIGTERM); // which hands it on
                    told.push_back(program);
                }
            }
        }
        usleep(1000);
    }
}

static RunningOffice* s_runningOffice = nullptr;

RunningOffice* FindRunningOffice()
{
    return s_runningOffice;
}

void SetRunningOfficeForTest(RunningOffice* office)
{
    s_runningOffice = office;
}
