#include "libraries/convertix/Convertix.h"
#include "platform/kernel/MachineState.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"
#include "tools/testkit/HeapTest.h"

#include "windows.h"

#include <filesystem>
#include <fstream>
#include <minizip/zip.h>

namespace {

namespace fs = std::filesystem;

// A script stands in for the office program.
class ConvertixTest : public HeapTest {
protected:
    ConvertixTest()
    {
        fs::create_directory(Here("bin"));
        std::ofstream(Here("bin/soffice")) << "#!/bin/sh\ncat \"$8\" > \"$7/made.ppt\"\n";
        fs::permissions(Here("bin/soffice"), fs::perms::owner_all);
        setenv("PATH", (Here("bin") + ":/usr/bin:/bin").c_str(), 1);
    }
    ~ConvertixTest() override { setenv("PATH", m_path.c_str(), 1); }

    void SetUp() override
    {
        if (system("unshare --user true 2>/dev/null") != 0)
            GTEST_SKIP() << "Nobody gets namespaces of their own here, as below chroot.";
    }

    std::string Here(const std::string& name) const { return m_home.Folder() + "/" + name; }
    void WriteArchive(const std::string& name, const char* entry, const std::string& text)
    {
        const zipFile archive = zipOpen64(Here(name).c_str(), APPEND_STATUS_CREATE);
        zipOpenNewFileInZip64(archive, entry, nullptr, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, 9, 0);
        zipWriteInFileInZip(archive, text.data(), unsigned(text.size()));
        zipCloseFileInZip(archive);
        zipClose(archive, nullptr);
    }
    int Convert(const std::string& name, std::u16string output = std::u16string(512, u'\0'))
    {
        int length = int(output.size());
        const int result = convertix::ConvertPPTXtoPPT(FromNativePath(Here(name)).c_str(), output.data(), &length);
        m_output = output.c_str();
        m_length = length;
        return result;
    }

    const UserHomeForTest m_home;
    const std::string m_path = getenv("PATH");
    std::u16string m_output;
    int m_length = 0;
};

constexpr char kSlides[] = "ppt/presentation.xml";

} // namespace

TEST_F(ConvertixTest, RefusesWhatItMayNotOrCannotRead)
{
    WriteArchive(
        "good.pptx", kSlides, "<?xml version='1.0'?><p:presentation><a><p:modifyVerifier/></a></p:presentation>");
    WriteArchive("weak.pptx", kSlides, "<p:presentation><a/><p:modifyVerifier x='1'/></p:presentation>");
    WriteArchive("cut.pptx", kSlides, "<p:presentation><a");
    WriteArchive("other.pptx", "word/document.xml", "<a/>");
    std::ofstream(Here("old.pptx")) << "\xd0\xcf\x11\xe0";
    std::ofstream(Here("torn.pptx")) << "PK\3\4";
    const struct {
        const char* name;
        int result;
    } cases[] = {
        { "good.pptx", convertix::kDone },
        { "weak.pptx", convertix::kWeakPasswordProtected },
        { "cut.pptx", convertix::kInvalidFile },
        { "other.pptx", convertix::kInvalidFile },
        { "old.pptx", convertix::kPasswordProtected },
        { "torn.pptx", convertix::kInvalidFile },
        { "missing.pptx", convertix::kInvalidFile },
    };
    for (const auto& c : cases)
        EXPECT_EQ(Convert(c.name), c.result) << c.name;
}

TEST_F(ConvertixTest, MakesAFileInAFolderOfItsOwn)
{
    WriteArchive("a.b.pptx", kSlides, "<p:presentation/>");
    EXPECT_EQ(Convert("a.b.pptx", std::u16string(10, u'\0')), convertix::kOutBufferTooSmall);
    EXPECT_EQ(Convert("a.b.pptx", std::u16string(size_t(m_length), u'\0')), convertix::kDone);
    EXPECT_TRUE(m_output.ends_with(u".tmp\\a.b.ppt")) << ToUtf8(m_output);
    const fs::path made = NativePath(m_output);
    EXPECT_EQ(fs::file_size(made), fs::file_size(Here("a.b.pptx")));
    EXPECT_EQ(Convert("a.b.pptx", m_output), convertix::kDstFileExists);
    EXPECT_EQ(convertix::DeleteOutputFile(FromNativePath(made.string()).c_str()), 0);
    EXPECT_FALSE(fs::exists(made.parent_path()));
    EXPECT_EQ(convertix::DeleteOutputFile(FromNativePath(made.string()).c_str()), 3);

    fs::remove(Here("bin/soffice"));
    setenv("PATH", Here("bin").c_str(), 1);
    EXPECT_EQ(convertix::IsPPTXtoPPTSupported(), convertix::kPowerPointNotInstalled);
    EXPECT_EQ(Convert("a.b.pptx"), convertix::kPowerPointNotInstalled);
    EXPECT_STREQ(convertix::ResultName(2000), "kConversionResult_PowerPointNotInstalled");
    EXPECT_STREQ(convertix::ResultName(1), "");
}
