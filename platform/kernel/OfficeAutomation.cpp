#include "OfficeAutomation.h"

#include "platform/kernel/Folders.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/ProgramCell.h"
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
#include <fstream>
#include <mutex>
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
    std::vector<pid_t> programs; // that run, with all that they start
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

std::string FindOffice()
{
    const char* const variable = getenv("PATH");
    for (std::string_view folders = variable ? variable : ""; !folders.empty();) {
        const size_t length = std::min(folders.find(':'), folders.size());
        std::string path = std::string(folders.substr(0, length)) + "/" + kProgram;
        if (path[0] == '/' && access(path.c_str(), X_OK) == 0)
            return path;
        folders.remove_prefix(std::min(length + 1, folders.size()));
    }
    return {};
}

// What it needs of its own, and the fonts of the user's documents.
std::vector<std::string> FilesOfOffice(const std::string& program)
{
    std::error_code error;
    const fs::path real = fs::canonical(program, error), folder = real.parent_path();
    std::vector<std::string> files = { program, real, "/etc/libreoffice", "/var/lib/libreoffice",
        "/var/spool/libreoffice", HomeFolder() + "/.fonts", HomeFolder() + "/.local/share/fonts" };
    if (folder.filename() == "program") {
        for (const char* const part : { "presets", "program", "share", "ure", "ure-link" })
            files.push_back(folder.parent_path() / part);
    }
    return files;
}

// It follows no links: neither to pictures and texts elsewhere, nor to other documents.
bool WriteProfile(const fs::path& folder)
{
    constexpr struct {
        const char* path;
        const char* name;
        const char* value;
    } kItems[] = {
        { "Common/Security/Scripting", "BlockUntrustedRefererLinks", "true" },
        { "Common/Security/Scripting", "DisableActiveContent", "true" },
        { "Common/Security/Scripting", "DisableMacrosExecution", "true" },
        { "Writer/Content/Update", "Link", "2" }, // never
        { "Calc/Content/Update", "Link", "1" },   // likewise
    };
    std::error_code error;
    fs::create_directories(folder / "user", error);
    std::ofstream file(folder / "user/registrymodifications.xcu");
    file << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
            "<oor:items xmlns:oor=\"http://openoffice.org/2001/registry\">\n";
    for (const auto& item : kItems) {
        file << "<item oor:path=\"/org.openoffice.Office." << item.path << "\"><prop oor:name=\"" << item.name
             << "\" oor:op=\"fuse\"><value>" << item.value << "</value></prop></item>\n";
    }
    file << "</oor:items>\n";
    return bool(file.flush());
}

// Its exit code; -1 when it can't be started. Nothing that it starts outlives the time.
int RunProgram(const ProgramCell& cell)
{
    pid_t process;
    {
        const std::lock_guard hold(Running().lock);
        process = StartInCell(cell);
        if (process > 0)
            Running().programs.push_back(process);
    }
    if (process <= 0)
        return -1;
    // Its number stays its own until it has left the list.
    siginfo_t ended;
    while (waitid(P_PID, id_t(process), &ended, WEXITED | WNOWAIT) < 0 && errno == EINTR) { }
    const std::lock_guard hold(Running().lock);
    std::erase(Running().programs, process);
    int status = 0;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

struct OpenFile {
    ~OpenFile() { close(number); }

    const int number;
};

std::string PathOf(const OpenFile& file)
{
    return "/proc/self/fd/" + std::to_string(file.number);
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
    return !FindOffice().empty();
}

OfficeAnswer ConvertDocument(LPCWSTR document, LPCWSTR output, OfficeFormat format)
{
    const std::string program = FindOffice();
    if (program.empty())
        return OfficeAnswer::notInstalled;
    const fs::path source = NativePath(document), target = NativePath(output);
    const WorkFolder work;
    const fs::path own = work.Path() / "document", copy = own / source.filename(), folder = work.Path() / "made",
                   profile = work.Path() / "profile";
    std::error_code error;
    if (work.Path().empty() || target.empty() || !fs::create_directory(own, error)
        || !fs::create_directory(folder, error) || !WriteProfile(profile))
        return OfficeAnswer::notWritten;
    if (source.empty() || !fs::copy_file(source, copy, error))
        return OfficeAnswer::notOpened;
    // A document that gets hold of the program may leave links to what it couldn't see, also in place of this folder.
    const OpenFile made { open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC) };
    // With a profile of its own it doesn't hand over to one that the user has open. What it leaves when it
    // is stopped goes with the folder.
    const int result = RunProgram({
        .arguments = { "/usr/bin/env", "TMPDIR=" + work.Path().string(), "timeout", "--kill-after=5", kPatience,
            program, "-env:UserInstallation=" + FileAddress(profile), "--headless", "--norestore", "--convert-to",
            format == OfficeFormat::pdf ? "pdf" : "ppt", "--outdir", folder, copy },
        .folder = work.Path(),
        .seen = FilesOfOffice(program),
    });
    if (result < 0)
        return OfficeAnswer::notInstalled;
    if (result == kWasStopped)
        return OfficeAnswer::tookTooLong;
    const fs::directory_iterator first(PathOf(made), error);
    if (result != 0 || error || first == fs::directory_iterator())
        return OfficeAnswer::notOpened;
    const OpenFile file { openat(
        made.number, first->path().filename().c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK) };
    if (file.number < 0)
        return OfficeAnswer::notOpened;
    return fs::copy_file(PathOf(file), target, error) ? OfficeAnswer::done : OfficeAnswer::notWritten;
}

void EndConversions()
{
    constexpr int kPatienceMs = 2000;
    Conversions& running = Running();
    for (int i = 0; i < kPatienceMs && running.folders > 0; i++) {
        {
            const std::lock_guard hold(running.lock);
            for (const pid_t process : running.programs) // also one that has only now begun
                kill(process, SIGKILL);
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
