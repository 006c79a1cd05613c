// Documents that a script has converted before they are uploaded, by a stand-in for the office
// program.

#include "host/HostFixture.h"
#include "platform/kernel/Folders.h"
#include "platform/kernel/MachineState.h"
#include "rirur/DocumentConversion.h"
#include "rtmp/files/FileReferenceService.h"
#include "scriptapi/MoviePlayer.h"

namespace {

namespace fs = std::filesystem;

struct ChosenDocument : PlatformOperations {
    bool PrepareOpenDialog(const FileDialogRequest&) override { return true; }
    bool RunOpenDialog() override { return true; }
    void CollectOpenedFiles(void (*add)(void* list, const char* path), void* list) override { add(list, path.c_str()); }

    std::string path;
};

constexpr char kCancelling[] = R"(
package {
    import zyrel.display.Sprite;
    import zyrel.events.*;
    import zyrel.net.*;
    import zyrel.utils.setTimeout;

    public class Main extends Sprite {
        private const file:FileReference = new FileReference();

        public function Main() {
            for each (var type:String in ["select", "open", "complete", "ioError"])
                file.addEventListener(type, heard);
            setTimeout(file.browse, 300);
        }
        private function heard(event:Event):void {
            trace(event.type);
            if (event.type == "select")
                file.convertToPDF();
            else
                file.cancel();
        }
    }
})";

constexpr char kMovie[] = R"(
package {
    import zyrel.display.Sprite;
    import zyrel.events.*;
    import zyrel.net.*;
    import zyrel.utils.setTimeout;

    public class Main extends Sprite {
        private const file:FileReference = new FileReference();
        private var isConverted:Boolean;

        public function Main() {
            for each (var type:String in ["select", "open", "progress", "complete", "ioError"])
                file.addEventListener(type, heard);
            setTimeout(file.browse, 300);
        }
        private function heard(event:Event):void {
            trace(event.type, event is IOErrorEvent ? IOErrorEvent(event).text : file.name);
            if (event.type == "select") {
                trace(file.deleteConvertedPDF(), file.convertToPDF());
                file.convertToPDF();
            } else if (event.type == "complete" && !isConverted) {
                isConverted = true;
                file.load();
            } else if (event.type == "complete") {
                trace(file.data, file.deleteConvertedPDF(), file.deleteConvertedPDF());
            }
        }
    }
})";

std::string g_traces;

class Documents : public HostTest {
protected:
    Documents()
    {
        fs::create_directory(m_folder / "bin");
        std::ofstream(m_folder / "bin/soffice") << "#!/bin/sh\nsleep 0.2; echo made > \"$7/made.pdf\"\n";
        fs::permissions(m_folder / "bin/soffice", fs::perms::owner_all);
        m_chosen.path = m_folder / "a.b.docx";
        std::ofstream(m_chosen.path) << "document";
        g_traces.clear();
        SetTraceSink([](const char* line) {
            constexpr std::string_view kTrace = "TRACE: ";
            if (std::string_view(line).starts_with(kTrace))
                g_traces += line + kTrace.size();
            return true;
        });
    }
    ~Documents() override { setenv("PATH", m_path.c_str(), 1); }

    void SetUp() override
    {
        if (system("unshare --user true 2>/dev/null") != 0)
            GTEST_SKIP() << "Nobody gets namespaces of their own here, as below chroot.";
    }

    std::string Play(const std::string& path, const char* lastWord, const char* script = kMovie)
    {
        setenv("PATH", path.c_str(), 1);
        MovieMaker movie(15, 100, 100, 50);
        movie.Attributes(8).Abc(MoviePlayer::Compile(script)).SymbolClass({ { 0, "Main" } }).ShowFrame();
        Start(movie);
        FileReferenceService::Of(Player())->system = &m_chosen;
        for (int i = 0; i < 100 && g_traces.find(lastWord) == g_traces.npos; i++)
            Pump(100);
        return g_traces;
    }

    const UserHomeForTest m_home;
    const std::string m_path = getenv("PATH");
    ChosenDocument m_chosen;
};

} // namespace

TEST_F(Documents, BecomeNewFilesAndStayThemselves)
{
    EXPECT_EQ(Play((m_folder / "bin").string() + ":" + m_path, "false\n"),
        "select a.b.docx\nfalse true\nioError kDocConversionAnotherConversionInProgress\n"
        "open a.b.docx\ncomplete a.b.pdf\nopen a.b.pdf\nprogress a.b.pdf\ncomplete a.b.pdf\nmade\n true false\n");
    EXPECT_TRUE(fs::exists(m_chosen.path));
}

TEST_F(Documents, LeaveNothingWhenNobodyWantsThemAnyMore)
{
    EXPECT_EQ(Play((m_folder / "bin").string() + ":" + m_path, "open\n", kCancelling), "select\nopen\n");
    const fs::path folder = TempFolder();
    EXPECT_FALSE(fs::is_empty(folder)) << "it is under way";
    for (int i = 0; i < 100 && !fs::is_empty(folder); i++)
        Pump(50);
    EXPECT_TRUE(fs::is_empty(folder));
    EXPECT_EQ(g_traces, "select\nopen\n");
}

TEST_F(Documents, CannotChangeWithoutAnOfficeProgram)
{
    EXPECT_EQ(Play("/nowhere", "WordNot"),
        "select a.b.docx\nioError kDocConversionWordNotInstalled\nfalse false\n"
        "ioError kDocConversionWordNotInstalled\n");
    EXPECT_EQ(CheckDocumentConversion(u"\\a.docx\\image.PNG"), kDocConversionNoConversionPossible);
    EXPECT_EQ(CheckDocumentConversion(u"\\a\\Q.PPTX"), kDocConversionPowerPointNotInstalled);
    EXPECT_FALSE(DeleteConvertedUploadFile(u"\\etc\\passwd"));
}
