#include "host/e2e/Participant.h"

#include <chrono>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

// Two people meet: two programs at two screens.

namespace {

constexpr Participant::Look kAnn = { 0x00d000, 500 }, kBen = { 0xe000e0, 800 }, kBenAnew = { 0xe0e000, 1100 };
constexpr uint32_t kShared = 0x00e0e0;

// Plays what was recorded into its folder, without an end.
constexpr char kFilm[] = R"(
package {
    import zyrel.display.Sprite;
    import zyrel.media.Video;
    import zyrel.net.*;

    public class Film extends Sprite {
        public function Film() {
            const connection:NetConnection = new NetConnection();
            const video:Video = new Video(550, 400);
            connection.connect(null);
            const stream:NetStream = new NetStream(connection);
            stream.client = { onPlayStatus: function (info:Object):void { stream.seek(0); } };
            video.attachNetStream(stream);
            addChild(video);
            stream.play("film.mp4");
        }
    }
}
)";

// Tells a time of arrival that is no time.
constexpr char kLiar[] = R"(
package {
    import zyrel.display.Sprite;
    import zyrel.events.NetStatusEvent;
    import zyrel.net.*;

    public class Liar extends Sprite {
        private const connection:NetConnection = new NetConnection();
        private var facts:SharedObject;

        public function Liar() {
            connection.addEventListener(NetStatusEvent.NET_STATUS, function (event:NetStatusEvent):void {
                facts = SharedObject.getRemote("facts", connection.uri);
                facts.connect(connection);
                facts.setProperty(event.info.clientId + " since", { valueOf: 1, toString: 1 });
            });
            connection.connect(loaderInfo.parameters.server, "Liar");
        }
    }
}
)";

// "Record", and "Stop recording", which stands there afterwards.
constexpr char kRecord[] = "mousemove --window %w 590 525 click 1";

void BeginRecording(Participant& person, const std::string& path) // and some seconds of it
{
    constexpr std::chrono::seconds kLength(4);
    person.Drive(kRecord);
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return person.Program().WaitForDialog(); }));
    person.Drive("key ctrl+a type " + path);
    person.Drive("sleep 1.1 key Return"); // no path is taken that has just been written
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return person.Program().WaitForNoDialog(); }));
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return std::filesystem::exists(path); }));
    std::this_thread::sleep_for(kLength);
}

// At its end a shorter file takes the place of the recording, without the room that its tables didn't need.
void EndRecording(Participant& person, const std::string& path)
{
    const std::ifstream whileItRuns(path); // keeps the first one, so that no other gets its number
    const auto number = [&] {
        struct stat facts { };
        return stat(path.c_str(), &facts) == 0 ? facts.st_ino : 0;
    };
    const ino_t first = number();
    person.Drive(kRecord);
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return number() != first; }));
}

// There is no window manager that would keep in front what is shared.
constexpr char kShowWindow[] = "search --name ^Drawing$ windowraise %1";

// Ben works on the window that Ann shows, but only once she allows it.
void WorkOnShare(Participant& ann, Participant& ben)
{
    constexpr char kClickOnWindow[] = "mousemove --window %w 150 300 click 1";
    constexpr char kAsk[] = "mousemove --window %w 80 567 click 1";
    constexpr char kLetHim[] = "search --onlyvisible --name ^Zyrel.Player$ mousemove --window %1 187 182 click 1";
    const auto mayAsk = [&] { return IsNear(ben.Program().PixelAt(21, 567), Participant::kButton); };
    ASSERT_TRUE(WaitUntil(kPatienceMs, mayAsk));
    ann.CountClicks(); // her own
    ben.Drive(kClickOnWindow);
    ben.Drive(kAsk);
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return !mayAsk(); }));
    ASSERT_TRUE(ann.Program().WaitForDialog());
    ben.Drive(kClickOnWindow);
    EXPECT_EQ(ann.CountClicks(), 0);
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { // a question looks away from the first clicks
        ann.Drive(kLetHim);
        ann.Drive(kShowWindow);
        ben.Drive(kClickOnWindow);
        return WaitUntil(kPatienceMs / 10, [&] { return ann.CountClicks() > 0; });
    }));
    ben.Drive("key Tab type MMMM"); // over there
}

// Whether there are dark letters in the field for the next line of the chat.
bool IsWriting(Participant& person)
{
    constexpr uint32_t kInk = 0x1f2933;
    for (int y = 464; y < 476; y++) {
        for (int x = 558; x < 610; x++) {
            if (IsNear(person.Program().PixelAt(x, y), kInk))
                return true;
        }
    }
    return false;
}

// A person who has left sees no faces any more, not even the own one.
void LeaveForAWhile(Participant& ben, const Participant::Look& ann)
{
    constexpr char kLeave[] = "mousemove --window %w 66 525 click 1"; // and come back
    ben.Drive(kLeave);
    EXPECT_TRUE(
        WaitUntil(kPatienceMs, [&] { return !ben.Sees(kShared) && !ben.Sees(kBen.colour) && !ben.Sees(ann.colour); }));
    ben.Drive(kLeave);
    EXPECT_TRUE(ben.Meets(ann));
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return ben.Sees(kShared); })) << "though nothing moves there";
}

// By mouse and by keyboard.
void MuteForAWhile(Participant& ann, Participant& ben, const Participant::Look& look)
{
    ann.Drive("mousemove --window %w 177 525 click 1");
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return !ben.Hears(look.hertz); }));
    EXPECT_TRUE(ben.Sees(look.colour));
    ann.Drive("key Tab key shift+Tab key Return");
    EXPECT_TRUE(ben.Meets(look));
}

} // namespace

TEST(Meeting, GoesOnWhateverHappens)
{
    const std::string movie = CompileMovie("@demo/meeting", "Meeting", true);
    RunningServer server;
    Participant ann("Ann"), ben("Ben");
    ann.OpenWindow(kShared);
    ASSERT_TRUE(ann.Come(movie, server, kAnn));
    ASSERT_TRUE(ben.Come(movie, server, kBen));
    ASSERT_TRUE(ann.Meets(kBen));
    ASSERT_TRUE(ben.Meets(kAnn));

    EXPECT_FALSE(ben.HasScreenSaver()) << "so is a meeting";

    MuteForAWhile(ann, ben, kAnn);

    const std::string film = RunningProgram::Folder() + "/film.mp4";
    EXPECT_FALSE(ben.IsWarned());
    BeginRecording(ann, film);
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return ben.IsWarned(); }));

    // Ann shows a window for a while.
    ASSERT_TRUE(ann.ClickOnShare(true));
    ASSERT_TRUE(ann.ChooseWindow());
    EXPECT_TRUE(ben.Sees(kAnn.colour)); // until she shares it
    ann.Drive("click 1");
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] {
        ann.Drive(kShowWindow);
        return ben.Sees(kShared);
    }));
    WorkOnShare(ann, ben);
    LeaveForAWhile(ben, kAnn);
    EXPECT_FALSE(IsWriting(ben)) << "the other screen got it";
    ASSERT_TRUE(ann.ClickOnShare(false));
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return !ben.Sees(kShared) && ben.Sees(kAnn.colour); }));

    // What Ann records can be seen and heard later, with what she showed.
    EndRecording(ann, film);
    std::ofstream(RunningProgram::Folder() + "/Film.sl3") << kFilm;
    Participant viewer("Viewer", Participant::kFilmRate);
    ASSERT_TRUE(viewer.Start(CompileMovie(RunningProgram::Folder() + "/Film.sl3", "Film", false), kBenAnew, 550));
    EXPECT_TRUE(viewer.Meets(kAnn));
    EXPECT_TRUE(viewer.Meets(kBen));
    EXPECT_FALSE(viewer.HasScreenSaver()) << "a film is seen";
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return viewer.Sees(kShared); }));
    viewer.Vanish();

    // The liar stays, and people who come later are seen all the same.
    std::ofstream(RunningProgram::Folder() + "/Liar.sl3") << kLiar;
    Participant liar("Liar");
    ASSERT_TRUE(liar.Start(
        CompileMovie(RunningProgram::Folder() + "/Liar.sl3", "Liar", true) + "?server=" + server.Address("rtmp"), kAnn,
        550));

    ben.Vanish();
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return ben.HasScreenSaver(); })) << "nobody needs his screen now";
    ASSERT_TRUE(ben.Come(movie, server, kBenAnew, "rtmp")); // which reaches nobody but the server
    EXPECT_TRUE(ann.Meets(kBenAnew));
    EXPECT_TRUE(ben.Meets(kAnn));

    // Without the server, everybody's picture fades, and one's own camera goes off all the same.
    constexpr char kCamera[] = "mousemove --window %w 306 525 click 1";
    server.End();
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return !ann.Sees(kBenAnew.colour) && !ben.Sees(kAnn.colour); }));
    ben.Drive(kCamera);
    server.Return();
    EXPECT_TRUE(ben.Meets(kAnn));
    EXPECT_FALSE(ben.Sees(kBenAnew.colour));
    ben.Drive(kCamera);
    EXPECT_TRUE(ann.Meets(kBenAnew));
    EXPECT_TRUE(ben.Meets(kAnn));
    std::filesystem::remove_all(RunningProgram::Folder());
}
