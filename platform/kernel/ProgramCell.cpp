#include "platform/kernel/ProgramCell.h"

#include <cerrno>
#include <csignal>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <linux/audit.h>
#include <linux/close_range.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

constexpr const char* kSystem[] = { "/bin", "/dev/full", "/dev/null", "/dev/random", "/dev/urandom", "/dev/zero",
    "/etc/alternatives", "/etc/fonts", "/etc/ld.so.cache", "/etc/localtime", "/lib", "/lib32", "/lib64", "/libx32",
    "/sbin", "/usr", "/var/cache/fontconfig" };

// The user's others may hold secrets.
constexpr const char* kVariables[] = { "HOME", "LANG", "LC_ALL", "LC_CTYPE", "LC_MESSAGES", "LC_PAPER", "PATH" };

// All that the child needs: another thread may hold the heap's lock while it is made, so it only makes system calls.
struct Place {
    std::string from;
    std::string to;                   // below the new root
    std::vector<std::string> parents; // of that, the highest first
    std::string link;                 // where it is one
    bool isFolder = false;
    bool isWritten = false; // by the program, too
};

struct Plan {
    std::string root;
    std::string processes = root + "/proc";
    std::vector<Place> places = {};
    std::string users = {}, groups = {}; // who it is there
    std::vector<char*> arguments = {};
    std::vector<char*> variables = {};
    int report = -1; // hears of a failure
};

void AddPlace(Plan& plan, const std::string& path)
{
    std::error_code error;
    const fs::file_status status = fs::symlink_status(path, error);
    if (error || !fs::exists(status))
        return;
    Place place { path, plan.root + path, {}, {}, fs::is_directory(status) };
    for (size_t end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1))
        place.parents.push_back(plan.root + path.substr(0, end));
    if (fs::is_symlink(status))
        place.link = fs::read_symlink(path, error).string();
    plan.places.push_back(std::move(place));
}

bool WriteFile(const char* path, const std::string& text)
{
    const int file = open(path, O_WRONLY | O_CLOEXEC);
    const bool isWritten = file >= 0 && write(file, text.data(), text.size()) == ssize_t(text.size());
    close(file);
    return isWritten;
}

bool Show(const Place& place)
{
    for (const std::string& parent : place.parents)
        mkdir(parent.c_str(), 0755); // mostly there already
    const char* const to = place.to.c_str();
    if (!place.link.empty())
        return symlink(place.link.c_str(), to) == 0 || errno == EEXIST;
    if (place.isFolder)
        mkdir(to, 0755);
    else
        close(open(to, O_CREAT | O_WRONLY | O_CLOEXEC, 0644));
    mount_attr readOnly { MOUNT_ATTR_RDONLY, 0, 0, 0 };
    return mount(place.from.c_str(), to, nullptr, MS_BIND | MS_REC, nullptr) == 0
        && (place.isWritten || mount_setattr(AT_FDCWD, to, AT_RECURSIVE, &readOnly, sizeof readOnly) == 0);
}

// The kernel keeps keys for a user, whatever the cell.
bool ForgoKeys()
{
    static_assert(SYS_request_key == SYS_add_key + 1 && SYS_keyctl == SYS_add_key + 2);
    sock_filter steps[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, arch)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AUDIT_ARCH_X86_64, 0, 4), // others have other numbers
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_STMT(BPF_ALU | BPF_AND | BPF_K, 0xffff), // without the mark of short addresses
        BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, SYS_add_key, 0, 2),
        BPF_JUMP(BPF_JMP | BPF_JGT | BPF_K, SYS_keyctl, 1, 0),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter = { std::size(steps), steps };
    return prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) == 0;
}

bool Enter(const Plan& plan)
{
    const char* const root = plan.root.c_str();
    bool isReady = WriteFile("/proc/self/setgroups", "deny") && WriteFile("/proc/self/uid_map", plan.users)
        && WriteFile("/proc/self/gid_map", plan.groups)
        && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0
        && mount("cell", root, "tmpfs", MS_NOSUID | MS_NODEV, "mode=755") == 0;
    for (const Place& place : plan.places)
        isReady = isReady && Show(place);
    // Many programs look there for their own libraries. It shows no other process.
    mkdir(plan.processes.c_str(), 0755);
    isReady = isReady && mount("proc", plan.processes.c_str(), "proc", MS_NOSUID | MS_NODEV | MS_NOEXEC, nullptr) == 0;
    // The old root lies below the new one for a moment.
    return isReady && chdir(root) == 0 && syscall(SYS_pivot_root, ".", ".") == 0 && umount2(".", MNT_DETACH) == 0
        && chdir("/") == 0 && prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && ForgoKeys();
}

// ---- The new process

[[noreturn]] void RunChild(const Plan& plan)
{
    if (Enter(plan)) {
        const int nothing = open("/dev/null", O_RDWR);
        for (int i = 0; i < 3; i++)
            dup2(nothing, i);
        syscall(SYS_close_range, 3u, ~0u, CLOSE_RANGE_CLOEXEC);
        execve(plan.arguments[0], plan.arguments.data(), plan.variables.data());
    }
    const char failed = 1;
    [[maybe_unused]] const ssize_t told = write(plan.report, &failed, 1);
    _exit(1);
}

} // namespace

pid_t StartInCell(const ProgramCell& cell)
{
    constexpr long kOwn = CLONE_NEWUSER | CLONE_NEWNS | CLONE_NEWPID | CLONE_NEWNET | CLONE_NEWIPC;
    Plan plan { .root = cell.folder + "/cell" };
    mkdir(plan.root.c_str(), 0700);
    for (const char* const path : kSystem)
        AddPlace(plan, path);
    for (const std::string& path : cell.seen)
        AddPlace(plan, path);
    AddPlace(plan, cell.folder);
    plan.places.back().isWritten = true;
    const auto onlyOne = [](unsigned id) { return std::to_string(id) + " " + std::to_string(id) + " 1"; };
    plan.users = onlyOne(geteuid());
    plan.groups = onlyOne(getegid());
    for (const std::string& argument : cell.arguments)
        plan.arguments.push_back(const_cast<char*>(argument.c_str()));
    plan.arguments.push_back(nullptr);
    std::vector<std::string> variables;
    for (const char* const name : kVariables) {
        if (const char* const value = getenv(name))
            variables.push_back(std::string(name) + "=" + value);
    }
    for (std::string& each : variables)
        plan.variables.push_back(each.data());
    plan.variables.push_back(nullptr);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return -1;
    plan.report = ends[1];
    const pid_t process = pid_t(syscall(SYS_clone, kOwn | SIGCHLD, nullptr, nullptr, nullptr, nullptr));
    if (process == 0)
        RunChild(plan);
    close(ends[1]);
    char failed = 0;
    ssize_t count = 0;
    while (process > 0 && (count = read(ends[0], &failed, 1)) < 0 && errno == EINTR) { }
    close(ends[0]);
    if (process <= 0 || count == 0)
        return process;
    waitpid(process, nullptr, 0);
    return -1;
}
