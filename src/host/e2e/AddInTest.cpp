#include "host/e2e/Participant.h"
#include "host/e2e/RunningProgram.h"
#include "platform/net/TestServer.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <mutex>

// Behind the others: they don't stand its macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>

// What other programs of the desktop have to do with a movie: it tells the user something in a
// corner of the screen, and takes files that are dragged over from elsewhere.

namespace {

constexpr int kWidth = 550, kHeight = 400;
constexpr uint32_t kReady = 0x0000ff, kDone = 0x00ff00;

// The movie is blue from the start, and green once paint was called with that.
std::string Compile(const std::string& name, const std::string& members, bool usesNetwork = false)
{
    const std::string source = RunningProgram::Folder() + "/" + name + ".sl3";
    std::ofstream(source) << R"(
        package {
            import zyrel.display.*;
            import zyrel.events.*;
            import zyrel.net.*;

            public class )"
                          << name << R"( extends Sprite {
                private function paint(colour:uint):void {
                    graphics.beginFill(colour);
                    graphics.drawRect(0, 0, stage.stageWidth, stage.stageHeight);
                }
        )" << members << "}}";
    return CompileMovie(source, name, usesNetwork);
}

struct AddIn : testing::Test {
    ~AddIn() override { std::filesystem::remove_all(RunningProgram::Folder()); }

    XServer server;
};

// Another program, out of which the user drags a file.
class FileManager {
public:
    explicit FileManager(Display* display)
        : m_display(display)
        , m_window(XCreateSimpleWindow(display, DefaultRootWindow(display), -10, -10, 1, 1, 0, 0, 0))
    {
        XSetSelectionOwner(m_display, Name("XdndSelection"), m_window, CurrentTime);
    }

    // Into the middle of the window. True once it has taken the file.
    bool Drop(const std::string& address, Window target)
    {
        constexpr long kVersion = 5, kTime = 1;
        int x = 0, y = 0;
        Window child;
        XTranslateCoordinates(m_display, target, DefaultRootWindow(m_display), kWidth / 2, kHeight / 2, &x, &y, &child);
        Tell(target, "XdndEnter", kVersion << 24, long(Name("text/uri-list")));
        Tell(target, "XdndPosition", 0, long(x) << 16 | y, kTime, long(Name("XdndActionCopy")));
        return WaitUntil(kPatienceMs, [&] {
            XEvent event;
            if (!XPending(m_display))
                return false;
            XNextEvent(m_display, &event);
            if (event.type == SelectionRequest)
                Answer(event.xselectionrequest, address);
            else if (event.type == ClientMessage && event.xclient.message_type == Name("XdndStatus"))
                Tell(target, "XdndDrop", 0, kTime);
            return event.type == ClientMessage && event.xclient.message_type == Name("XdndFinished")
                && event.xclient.data.l[1] & 1;
        });
    }

private:
    Atom Name(const char* name) const { return XInternAtom(m_display, name, False); }
    void Tell(Window target, const char* message, long first, long second, long third = 0, long fourth = 0)
    {
        XEvent event {};
        event.xclient.type = ClientMessage;
        event.xclient.window = target;
        event.xclient.message_type = Name(message);
        event.xclient.format = 32;
        const long data[] = { long(m_window), first, second, third, fourth };
        std::copy(std::begin(data), std::end(data), event.xclient.data.l);
        XSendEvent(m_display, target, False, NoEventMask, &event);
        XFlush(m_display);
    }
    void Answer(const XSelectionRequestEvent& request, const std::string& text)
    {
        XChangeProperty(m_display, request.requestor, request.property, request.target, 8, PropModeReplace,
            reinterpret_cast<const unsigned char*>(text.data()), int(text.size()));
        XEvent event {};
        event.xselection = { SelectionNotify, 0, False, m_display, request.requestor, request.selection, request.target,
            request.property, request.time };
        XSendEvent(m_display, request.requestor, False, NoEventMask, &event);
        XFlush(m_display);
    }

    Display* const m_display;
    const Window m_window;
};

} // namespace

TEST_F(AddIn, ToastsAreClicked)
{
    constexpr char kClickOnYes[] = "mousemove 690 586 click 1";
    const std::string movie = Compile("Asking", R"(
        private const toast:ToastWindow = new ToastWindow("Title", 0x112233, "Ann has come", false, "Yes", "No");

        public function Asking() {
            paint(0x0000ff);
            toast.addEventListener(ToastWindowEvent.CLICK, function (event:ToastWindowEvent):void {
                paint(event.clickTarget == "button1" ? 0x00ff00 : 0xff0000);
                toast.hide();
            });
            stage.addEventListener(MouseEvent.CLICK, function (event:MouseEvent):void { toast.show(); });
        }
    )");
    RunningProgram program(server, { movie });
    ASSERT_TRUE(program.WaitForWindow(kWidth, kHeight));
    ASSERT_TRUE(program.WaitForPixel(50, 50, kReady));
    program.Drive("mousemove --window %w 50 50 click 1");
    ASSERT_TRUE(program.WaitForDialog());
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { // it opens slowly
        program.Drive(kClickOnYes);
        return program.WaitForPixel(50, 50, kDone, 1000);
    }));
    EXPECT_TRUE(program.WaitForNoDialog());
}

TEST_F(AddIn, DroppedFilesAreUploaded)
{
    std::mutex lock;
    std::string upload;
    TestServer site([&](int socket) {
        std::string request = TestServer::ReadUntil(socket, "\r\n\r\n");
        std::string answer = "<cross-domain-policy><allow-access-from domain='*'/></cross-domain-policy>";
        if (request.starts_with("POST")) {
            request += TestServer::ReadUntil(socket, "--\r\n");
            answer = "thanks";
            const std::lock_guard guard(lock);
            upload = request;
        }
        TestServer::Send(socket,
            "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\nConnection: close\r\nContent-Length: "
                + std::to_string(answer.size()) + "\r\n\r\n" + answer);
    });
    const std::string movie = Compile("Taking",
        R"(
        public function Taking() {
            paint(0x0000ff);
            stage.addEventListener("dragFileDrop", function (event:DragDropEvent):void {
                const file:FileReference = FileReferenceList(event.fileList).fileList[0];
                file.addEventListener("uploadCompleteData", function (event:DataEvent):void { paint(0x00ff00); });
                file.upload(new URLRequest("http://127.0.0.1:)"
            + std::to_string(site.port) + R"(/up"));
            });
        }
    )",
        true);
    std::ofstream(RunningProgram::Folder() + "/a \xc3\xbc.txt") << "from elsewhere";
    RunningProgram program(server, { movie });
    ASSERT_TRUE(program.WaitForWindow(kWidth, kHeight));
    ASSERT_TRUE(program.WaitForPixel(50, 50, kReady));
    EXPECT_TRUE(FileManager(server.display)
                    .Drop("file://" + RunningProgram::Folder() + "/a%20%C3%BC.txt\r\n", program.WindowId()));
    EXPECT_TRUE(program.WaitForPixel(50, 50, kDone));
    const std::lock_guard guard(lock);
    EXPECT_NE(upload.find("filename=\"a \xc3\xbc.txt\""), upload.npos) << upload;
    EXPECT_NE(upload.find("\r\n\r\nfrom elsewhere\r\n"), upload.npos) << upload;
}
