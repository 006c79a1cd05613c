#include "OfficeAutomation.h"
#include "platform/kernel/Folders.h"
#include "platform/kernel/MachineState.h"
#include "platform/kernel/Paths.h"

#include <filesystem>
#include <fstream>
#include <sched.h>
#include <sys/wait.h>
#include <thread>

namespace {

namespace fs = std::filesystem;

// A script stands in for the office program.
class Office : public testing::Test {
protected:
    Office()
    {
        fs::create_directory(Here("bin"));
        setenv("PATH", (Here("bin") + ":/usr/bin:/bin").c_str(), 1);
        std::ofstream(Here("a b.docx")) << "document";
    }
    ~Office() override { setenv("PATH", m_path.c_str(), 1); }

    void SetUp() override
    {
        if (system("unshare --user true 2>/dev/null") != 0)
            GTEST_SKIP() << "Nobody gets namespaces of their own here, as below chroot.";
    }

    std::string Here(const std::string& name) const { return m_home.Folder() + "/" + name; }
    void Install(const std::string& script)
    {
        std::ofstream(Here("bin/soffice")) << "#!/bin/sh\n" << script;
        fs::permissions(Here("bin/soffice"), fs::perms::owner_all);
    }
    OfficeAnswer Convert(const std::string& document)
    {
        return ConvertDocument(
            FromNativePath(Here(document)).c_str(), FromNativePath(Here("out.pdf")).c_str(), OfficeFormat::pdf);
    }
    static std::string Read(const std::string& path)
    {
        std::ifstream file(path);
        return { std::istreambuf_iterator<char>(file), {} };
    }

    const UserHomeForTest m_home;
    const std::string m_path = getenv("PATH");
};

} // namespace

TEST_F(Office, ConvertsCopiesAndTidiesUp)
{
    setenv("PATH", Here("bin").c_str(), 1);
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::notInstalled);
    setenv("PATH", (Here("bin") + ":/usr/bin:/bin").c_str(), 1);
    Install("[ \"$4\" = --convert-to ] && [ \"$5\" = pdf ] || exit 1\n"
            "(cat \"$8\"; basename \"$8\"; echo \"$1\") > \"$7/result.$5\"\n");
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::done);
    const std::string made = Read(Here("out.pdf")), begin = "documenta b.docx\n-env:UserInstallation=file://";
    ASSERT_TRUE(made.starts_with(begin)) << made;
    EXPECT_FALSE(fs::exists(fs::path(made.substr(begin.size(), made.size() - begin.size() - 1)).parent_path()))
        << "it has gone";
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::notWritten) << "what is there stays";
}

// Documents of strangers name other files, and servers within the user's network.
TEST_F(Office, SeesTheDocumentAlone)
{
    std::ofstream(Here("secret")) << "secret";
    fs::create_directory(Here(".fonts"));
    setenv("KEY", "secret", 1);
    Install("echo font >\"$HOME/.fonts/font\"\n"
            "env | grep ^KEY= >\"$7/out.pdf\"\n"
            "for file in \"$HOME\"/* /root/* /home/* /etc/passwd /proc/[2-9]*/root/etc/passwd; do\n"
            "  [ -r \"$file\" ] && echo \"$file\"\n"
            "done >>\"$7/out.pdf\"\n"
            "python3 -c 'import ctypes; print(ctypes.CDLL(None).syscall(250, 0, -4, 1))' >>\"$7/out.pdf\"\n"
            "(cat \"$(dirname \"$8\")\"/*; grep -c : /proc/net/dev) >>\"$7/out.pdf\"\n");
    ASSERT_EQ(Convert("a b.docx"), OfficeAnswer::done);
    EXPECT_EQ(Read(Here("out.pdf")), Here("bin") + "\n-1\ndocument1\n")
        << "the user's keys are closed, and the network is the program's own";
    EXPECT_TRUE(fs::is_empty(Here(".fonts"))) << "it leaves nothing for other programs";
}

// Without namespaces of their own for users nothing keeps the program from other files.
TEST_F(Office, ConvertsNothingWithoutNamespaces)
{
    Install("echo document >\"$7/out.pdf\"\n");
    std::ofstream(Here("a.txt")) << "document";
    const pid_t child = fork();
    if (child == 0) {
        constexpr int kSkipped = 2;
        if (unshare(CLONE_NEWUSER) != 0 || !(std::ofstream("/proc/sys/user/max_user_namespaces") << 0 << std::flush))
            _exit(kSkipped);
        _exit(Convert("a b.docx") == OfficeAnswer::notInstalled && Convert("a.txt") == OfficeAnswer::notInstalled ? 0
                                                                                                                  : 1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_NE(WEXITSTATUS(status), 1);
}

TEST_F(Office, TakesNoLinkForTheResult)
{
    std::ofstream(Here("secret")) << "secret";
    Install("ln -s \"$HOME/secret\" \"$7/out.pdf\"\n");
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::notOpened);
    Install("rmdir \"$7\"; ln -s \"$HOME/secrets\" \"$7\"\n");
    fs::create_directory(Here("secrets"));
    std::ofstream(Here("secrets/key")) << "secret";
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::notOpened);
    EXPECT_FALSE(fs::exists(Here("out.pdf")));
}

TEST_F(Office, TellsWhatWentWrong)
{
    Install("exit 0\n");
    EXPECT_EQ(Convert("missing.docx"), OfficeAnswer::notOpened);
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::notOpened) << "it has written nothing";
    Install("exit 124\n");
    EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::tookTooLong);
}

TEST_F(Office, NothingGoesOnWhenTheProgramEnds)
{
    Install("mktemp > \"$7/begun\"; sleep 100\n");
    std::thread thread([&] { EXPECT_EQ(Convert("a b.docx"), OfficeAnswer::notOpened); });
    const auto hasBegun = [] {
        std::error_code error;
        const fs::recursive_directory_iterator files(TempFolder(), error);
        return std::ranges::any_of(files, [](const auto& each) { return each.path().filename() == "begun"; });
    };
    for (int i = 0; i < 500 && !hasBegun(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EndConversions();
    thread.join();
    EXPECT_TRUE(fs::is_empty(TempFolder()));
}
