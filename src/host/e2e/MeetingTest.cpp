#include "host/e2e/RunningProgram.h"

#include <chrono>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <optional>
#include <thread>

// Behind the others: they don't stand its macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>

// Two people meet: two programs at two screens, with the server and the movie of the demo.
//
// A person is known by the colour behind the face that his camera shows, and by the pitch of
// what his microphone hears.

namespace {

constexpr int kWidth = 800, kHeight = 600;
constexpr int kMovieWidth = 550, kMovieHeight = 400;
constexpr char kServer[] = "build/release/tools/meetingserver/meetingserver";
constexpr char kCompiler[] = "build/release/tools/scriptc/scriptc";
constexpr char kWithDevices[] = "tools/testkit/withdevices";

struct Look {
    uint32_t colour;
    int hertz;
};
constexpr Look kAnn = { 0x00d000, 500 }, kBen = { 0xe000e0, 800 }, kBenAnew = { 0xe0e000, 1100 };
constexpr uint32_t kShared = 0x00e0e0;
constexpr uint32_t kButton = 0x2f6fde;

// "Allow" in the question about the devices, which lies in the middle of the window. Where
// there is no question, these clicks do nothing.
constexpr char kAllow[] = "mousemove 314 306 click 1 mousemove 409 376 click 1";

class Server {
public:
    Server()
    {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            abort();
        m_process = Spawn({ "sh", "-c", std::string("exec ") + kServer + " 0 >&3" }, ends[1]);
        close(ends[1]);
        std::string address;
        for (char letter; read(ends[0], &letter, 1) == 1 && letter != '\n';)
            address += letter;
        close(ends[0]);
        m_port = address.substr(address.rfind(':') + 1);
    }
    ~Server() { End(); }

    std::string Address() const { return "rtmfp://localhost:" + m_port + "/meeting"; }
    void End()
    {
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }
    void Return() { m_process = Spawn({ "sh", "-c", std::string("exec ") + kServer + " " + m_port + " >&2" }); }

private:
    pid_t m_process = -1;
    std::string m_port;
};

std::string Compile(const std::string& source, const std::string& name, bool usesNetwork)
{
    const std::string movie = RunningProgram::Folder() + "/" + name + ".swf", blocks = "build/release/generated/";
    std::vector<std::string> command = { kCompiler, source, "-i", blocks + "Builtin/Abc.abc", "-i",
        blocks + "Player/Abc.abc", "--movie", movie, "--class", name };
    if (usesNetwork)
        command.push_back("--network");
    waitpid(Spawn(command), nullptr, 0);
    return movie;
}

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

bool IsNear(uint32_t colour, uint32_t other)
{
    constexpr int kMostApart = 48; // what video leaves of a colour
    for (int shift = 0; shift < 24; shift += 8) {
        if (std::abs(int(colour >> shift & 255) - int(other >> shift & 255)) > kMostApart)
            return false;
    }
    return true;
}

// Samples a second that the program plays: with its echo canceller, and stereo without.
constexpr int kVoiceRate = 16000, kFilmRate = 2 * 44100;

class Person {
public:
    explicit Person(const std::string& name, int soundRate = kVoiceRate)
        : m_name(name)
        , m_home(RunningProgram::Folder() + "/" + name)
        , m_soundRate(soundRate)
        , m_screen(kWidth, kHeight)
    {
    }

    void Start(const std::string& address, Look look);                    // until there is a window
    void Come(const std::string& movie, const Server& server, Look look); // until he sees himself
    void Vanish() { m_program.reset(); }
    bool Sees(uint32_t colour);
    bool Hears(int hertz) const;
    bool Meets(Look other)
    {
        return WaitUntil(kPatienceMs, [&] { return Sees(other.colour) && Hears(other.hertz); });
    }
    void OpenWindow(uint32_t colour);
    int CountClicks(); // on that window, since the last time
    void Drive(const std::string& commands)
    {
        setenv("DISPLAY", DisplayString(m_screen.display), 1);
        m_program->Drive(commands);
    }
    void ClickOnShare(bool isSharing);            // until the button says so
    void BeginRecording(const std::string& path); // and some seconds of it
    void EndRecording(const std::string& path);   // until the film is complete
    RunningProgram& Program() { return *m_program; }

private:
    std::string HeardFile() const { return m_home + "/heard.raw"; }

    const std::string m_name;
    const std::string m_home;
    const int m_soundRate;
    XServer m_screen;
    std::optional<RunningProgram> m_program;
};

void Person::Start(const std::string& address, Look look)
{
    setenv("DISPLAY", DisplayString(m_screen.display), 1);
    setenv("SPEAKERS", ("file:" + HeardFile()).c_str(), 1);
    char colour[8];
    snprintf(colour, sizeof colour, "%06x", look.colour);
    const std::vector<std::string> arguments
        = { m_home, colour, std::to_string(look.hertz), RunningProgram::Program(), address };
    m_program.emplace(m_screen, arguments, kWithDevices);
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] {
        if (m_program->WaitForWindow(kMovieWidth, kMovieHeight))
            return true;
        Drive(kAllow);
        return false;
    }));
    Drive("windowmove %w 0 0 windowsize %w " + std::to_string(kWidth) + " " + std::to_string(kHeight));
}

void Person::Come(const std::string& movie, const Server& server, Look look)
{
    Start(movie + "?name=" + m_name + "&server=" + server.Address(), look);
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] {
        Drive(kAllow);
        return Sees(look.colour);
    }));
}

bool Person::Sees(uint32_t colour)
{
    constexpr int kStep = 25, kEnough = 6;
    int found = 0;
    for (int y = kStep; y < kHeight; y += kStep) {
        for (int x = kStep; x < kWidth && found < kEnough; x += kStep)
            found += IsNear(m_program->PixelAt(x, y), colour);
    }
    return found >= kEnough;
}

void Person::ClickOnShare(bool isSharing)
{
    // "Stop sharing" is shorter than "Share my screen".
    const auto says = [&] { return IsNear(m_program->PixelAt(555, 573), kButton) != isSharing; };
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] {
        Drive("mousemove --window %w 630 573 click 1");
        return WaitUntil(kPatienceMs / 4, says);
    }));
}

// "Record", and "Stop", which stands there afterwards.
constexpr char kRecord[] = "mousemove --window %w 500 573 click 1";

void Person::BeginRecording(const std::string& path)
{
    constexpr std::chrono::seconds kLength(4);
    Drive(kRecord);
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return m_program->WaitForDialog(); }));
    Drive("key ctrl+a type " + path);
    Drive("key Return");
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return m_program->WaitForNoDialog(); }));
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return std::filesystem::exists(path); }));
    std::this_thread::sleep_for(kLength);
}

// A recording keeps much room for its tables, and gives back at its end what it didn't need.
void Person::EndRecording(const std::string& path)
{
    constexpr uintmax_t kRoom = 10'000'000;
    EXPECT_GT(std::filesystem::file_size(path), kRoom);
    Drive(kRecord);
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return std::filesystem::file_size(path) < kRoom; }));
}

// Whether some tenth of the last two seconds is mostly that tone.
bool Person::Hears(int hertz) const
{
    const int rate = m_soundRate, part = rate / 10;
    constexpr double kQuiet = 200;
    std::ifstream in(HeardFile(), std::ios::binary | std::ios::ate);
    const std::streamoff size = in.tellg();
    in.seekg(std::max<std::streamoff>(size / 2 - 2 * rate, 0) * 2);
    std::vector<int16_t> samples(size_t(2 * rate));
    in.read(reinterpret_cast<char*>(samples.data()), std::streamsize(samples.size() * 2));
    const int count = int(in.gcount() / 2);
    for (int begin = 0; begin + part <= count; begin += part) {
        double energy = 0, across = 0, along = 0;
        for (int i = 0; i < part; i++) {
            const double sample = samples[size_t(begin + i)], angle = 2 * M_PI * hertz * i / rate;
            energy += sample * sample;
            across += sample * std::cos(angle);
            along += sample * std::sin(angle);
        }
        const double ofTone = (across * across + along * along) * 2 / part;
        if (energy > kQuiet * kQuiet * part && ofTone > energy / 3) // another may sound, too
            return true;
    }
    return false;
}

// One of another program, which a window manager would tell of.
void Person::OpenWindow(uint32_t colour)
{
    Display* const display = m_screen.display;
    const Window root = DefaultRootWindow(display);
    const Window window = XCreateSimpleWindow(display, root, 0, 0, 500, 400, 0, 0, colour);
    XStoreName(display, window, "Drawing");
    XSelectInput(display, window, ButtonPressMask);
    XMapWindow(display, window);
    XChangeProperty(display, root, XInternAtom(display, "_NET_CLIENT_LIST_STACKING", False), XA_WINDOW, 32,
        PropModeReplace, reinterpret_cast<const unsigned char*>(&window), 1);
    XSync(display, False);
}

int Person::CountClicks()
{
    int count = 0;
    for (XEvent event; XCheckMaskEvent(m_screen.display, ButtonPressMask, &event);)
        count++;
    return count;
}

// Ben works on the window that Ann shows, but only once she lets him.
void WorkOnShare(Person& ann, Person& ben)
{
    constexpr char kClickOnWindow[] = "mousemove --window %w 150 200 click 1";
    constexpr char kAsk[] = "mousemove --window %w 380 573 click 1";
    constexpr char kLetHim[] = "search --onlyvisible --name ^Your.screen$ mousemove --window %1 40 76 click 1";
    // "Asking…" is shorter than what the button says before and afterwards.
    const auto isAsking = [&] { return !IsNear(ben.Program().PixelAt(315, 560), kButton); };
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return !isAsking(); }));
    ann.CountClicks(); // her own
    ben.Drive(kClickOnWindow);
    ben.Drive(kAsk);
    ASSERT_TRUE(WaitUntil(kPatienceMs, isAsking));
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] {
        ann.Drive(kLetHim);
        return !isAsking();
    }));
    EXPECT_EQ(ann.CountClicks(), 0);
    // There is no window manager that would keep it in front.
    ann.Drive("search --name ^Drawing$ windowraise %1");
    ben.Drive(kClickOnWindow);
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return ann.CountClicks() == 1; }));
}

} // namespace

TEST(Meeting, GoesOnWhateverHappens)
{
    const std::string movie = Compile("@demo/meeting", "Meeting", true);
    Server server;
    Person ann("Ann"), ben("Ben");
    ann.OpenWindow(kShared);
    ann.Come(movie, server, kAnn);
    ben.Come(movie, server, kBen);
    ASSERT_TRUE(ann.Meets(kBen));
    ASSERT_TRUE(ben.Meets(kAnn));

    const std::string film = RunningProgram::Folder() + "/film.mp4";
    ann.BeginRecording(film);

    // Ann shows a window for a while. In the question of what to share: windows, the first, share.
    ann.ClickOnShare(true);
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return ann.Program().WaitForDialog(); }));
    EXPECT_TRUE(ben.Sees(kAnn.colour)); // until she has chosen
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] {
        ann.Drive("mousemove 212 175 click 1 mousemove 208 234 click 1 mousemove 470 506 click 1");
        return WaitUntil(kPatienceMs / 4, [&] { return ben.Sees(kShared); });
    }));
    WorkOnShare(ann, ben);
    ann.ClickOnShare(false);
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return !ben.Sees(kShared) && ben.Sees(kAnn.colour); }));

    // What Ann records is seen and heard later, by whoever opens it: also what she has shown herself.
    ann.EndRecording(film);
    std::ofstream(RunningProgram::Folder() + "/Film.sl3") << kFilm;
    Person viewer("Viewer", kFilmRate);
    viewer.Start(Compile(RunningProgram::Folder() + "/Film.sl3", "Film", false), kBenAnew);
    EXPECT_TRUE(viewer.Meets(kAnn));
    EXPECT_TRUE(viewer.Meets(kBen));
    EXPECT_TRUE(WaitUntil(kPatienceMs, [&] { return viewer.Sees(kShared); }));
    viewer.Vanish();

    ben.Vanish();
    ben.Come(movie, server, kBenAnew);
    EXPECT_TRUE(ann.Meets(kBenAnew));
    EXPECT_TRUE(ben.Meets(kAnn));

    // Without the server, everybody's picture fades.
    server.End();
    ASSERT_TRUE(WaitUntil(kPatienceMs, [&] { return !ann.Sees(kBenAnew.colour) && !ben.Sees(kAnn.colour); }));
    server.Return();
    EXPECT_TRUE(ann.Meets(kBenAnew));
    EXPECT_TRUE(ben.Meets(kAnn));
    std::filesystem::remove_all(RunningProgram::Folder());
}
