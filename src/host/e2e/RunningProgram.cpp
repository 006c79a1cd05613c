/*
 * Starts a program on an X display of its own, drives it through xdotool and reads its windows,
 * pixels, exit code and costs back for end-to-end tests. XServer comes first, because it sets the
 * environment that spawned programs inherit and opens the display the window queries use.
 * WaitForWindow then stores the topmost window in m_window, on which the pixel reads, the dialog
 * checks and the "%w" of Drive depend. The waiting methods poll through WaitUntil, so a condition
 * runs many times and has to bear windows that come and go.
 */
#include "host/e2e/RunningProgram.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>

#include <X11/Xlib.h>
#include <X11/Xutil.h>

// ---- Processes

bool WaitUntil(int ms, const std::function<bool()>& isTrue)
{
    // The steady clock keeps the limit right when the system time is changed.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
    // The condition is tested before the limit, so 0 ms still means one try; Wait(0) relies on
    // this.
    while (!isTrue()) {
        if (std::chrono::steady_clock::now() >= end)
            return false;
        usleep(1000);
    }
    return true;
}

// ---- The server

XServer::XServer(int width, int height)
    : m_screen(std::to_string(width) + "x" + std::to_string(height))
{
    // Programs started later inherit this HOME, and without the XDG variables they fall back to
    // folders below it, so the user's own settings stay out of the test.
    setenv("HOME", RunningProgram::Folder().c_str(), 1);
    for (const char* folder : { "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME" })
        unsetenv(folder);
    // A window that goes while it is looked at is no reason to end.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    display = XOpenDisplay(nullptr);
}

XServer::~XServer()
{
    // Members are destroyed after this body, so the connection closes while m_screen still exists.
    if (display)
        XCloseDisplay(display);
}

// ---- The program

std::string RunningProgram::Program()
{
    return std::filesystem::absolute(HOUSE_PROGRAM);
}

std::string RunningProgram::Folder()
{
    // The process id keeps test runs at the same time apart, while calls within one run share a
    // folder.
    const std::filesystem::path folder
        = std::filesystem::temp_directory_path() / ("parlavo_e2e_" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    return folder;
}

std::string RunningProgram::WriteMovie(const char* name, const Bytes& movie)
{
    const std::string path = Folder() + "/" + name;
    // The temporary stream closes at the end of this statement, so the file is written out before
    // its path is handed on.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.data()), std::streamsize(movie.size()));
    return path;
}

RunningProgram::RunningProgram(XServer& server, const std::vector<std::string>& arguments, const std::string& program)
    : m_server(server)
{
    std::vector<std::string> all = { program };
    all.insert(all.end(), arguments.begin(), arguments.end());
    m_process = Spawn(all);
}

RunningProgram::~RunningProgram()
{
    // This also reaps a program that has already ended; only one still running is killed, and then
    // waited for so that no zombie stays.
    if (Wait(0) == kStillRuns) {
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }
}

int RunningProgram::Wait(int ms)
{
    int status = 0;
    // Once the end has been reported, further calls answer 0, whatever the first answer was.
    if (m_process <= 0)
        return 0;
    if (!WaitUntil(ms, [&] { return waitpid(m_process, &status, WNOHANG) == m_process; }))
        return kStillRuns;
    // The system may give a reaped id to another process, so it is forgotten here and the
    // destructor won't kill it.
    m_process = 0;
    // An exit with 3 gives 3, an end by SIGKILL gives -9; kStillRuns lies far below any signal
    // number.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

unsigned long RunningProgram::TopWindow()
{
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(m_server.display, DefaultRootWindow(m_server.display), &root, &parent, &children, &count))
        return 0;
    Window top = 0;
    // XQueryTree lists children from bottom to top, so the last viewable one is the topmost.
    for (unsigned i = 0; i < count; i++) {
        XWindowAttributes attributes;
        if (XGetWindowAttributes(m_server.display, children[i], &attributes) && attributes.map_state == IsViewable)
            top = children[i];
    }
    XFree(children);
    return top;
}

bool RunningProgram::FindWindow()
{
    m_window = TopWindow();
    return m_window != 0;
}

bool RunningProgram::WaitForWindow()
{
    return WaitUntil(kPatienceMs, [&] { return FindWindow(); });
}

bool RunningProgram::WaitForDialog()
{
    return WaitUntil(kPatienceMs, [&] {
        const unsigned long top = TopWindow();
        XWindowAttributes attributes;
        // Anything on top other than m_window counts, so WaitForWindow has to have found the main
        // window before the dialog opens.
        if (!top || top == m_window || !XGetWindowAttributes(m_server.display, top, &attributes))
            return false;
        Window focus = 0;
        int revertTo;
        XGetInputFocus(m_server.display, &focus, &revertTo);
        // Menus and toasts bypass the window manager and may never get the focus, so being on top
        // is enough for them; a dialog must have it, or keys sent next would go elsewhere.
        return attributes.override_redirect || focus == top;
    });
}

bool RunningProgram::WaitForNoDialog()
{
    return WaitUntil(kPatienceMs, [&] { return TopWindow() == m_window; });
}

bool RunningProgram::WaitForWindow(int width, int height, int ms)
{
    // The window is looked up anew on each try, so m_window follows when the program replaces it.
    return WaitUntil(ms, [&] {
        XWindowAttributes attributes;
        return FindWindow() && XGetWindowAttributes(m_server.display, m_window, &attributes)
            && attributes.width == width && (height == 0 || attributes.height == height);
    });
}

static Picture Take(Display* display, Window window)
{
    Picture picture;
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(display, window, &attributes))
        return picture;
    XImage* image
        = XGetImage(display, window, 0, 0, unsigned(attributes.width), unsigned(attributes.height), AllPlanes, ZPixmap);
    if (!image)
        return picture;
    picture.width = image->width;
    picture.height = image->height;
    for (int y = 0; y < image->height; y++) {
        // Pixels go in row by row, with the top byte set to opaque because X leaves it without
        // meaning.
        for (int x = 0; x < image->width; x++)
            picture.pixels.push_back(uint32_t(XGetPixel(image, x, y)) | 0xff000000);
    }
    XDestroyImage(image);
    return picture;
}

Picture RunningProgram::Show()
{
    constexpr int kQuietMs = 100;
    Picture last = Take(m_server.display, m_window);
    WaitUntil(kPatienceMs, [&] {
        usleep(kQuietMs * 1000);
        Picture next = Take(m_server.display, m_window);
        // After the swap, last holds the newer picture and next the older one.
        std::swap(last, next);
        // Finds two neighbouring pixels that differ; an empty or single-coloured picture counts as
        // not painted yet. If the time runs out, the latest picture is returned all the same.
        const bool isPainted = std::ranges::adjacent_find(last.pixels, std::not_equal_to()) != last.pixels.end();
        return isPainted && last.pixels == next.pixels;
    });
    return last;
}

static uint32_t PixelOf(Display* display, Window window, int x, int y)
{
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(display, window, &attributes))
        return 0;
    // In a window 800 wide, -1 becomes 799, while -801 becomes -1 and is refused below. The answer
    // 0 thus means black or no pixel.
    x += x < 0 ? attributes.width : 0;
    y += y < 0 ? attributes.height : 0;
    if (x < 0 || y < 0 || x >= attributes.width || y >= attributes.height)
        return 0;
    XImage* image = XGetImage(display, window, x, y, 1, 1, AllPlanes, ZPixmap);
    if (!image)
        return 0;
    const uint32_t rgb = uint32_t(XGetPixel(image, 0, 0)) & 0xffffff;
    XDestroyImage(image);
    return rgb;
}

uint32_t RunningProgram::PixelAt(int x, int y)
{
    return PixelOf(m_server.display, m_window, x, y);
}

uint32_t RunningProgram::ScreenPixelAt(int x, int y)
{
    // An image of the root window includes the windows visible on it.
    return PixelOf(m_server.display, DefaultRootWindow(m_server.display), x, y);
}

bool RunningProgram::WaitForPixel(int x, int y, uint32_t rgb, int ms)
{
    return WaitUntil(ms, [&] { return PixelAt(x, y) == rgb; });
}

void RunningProgram::Drive(const std::string& commands)
{
    std::vector<std::string> arguments = { "xdotool" };
    std::string word;
    // The added blank ends the last word: "key Return" gives xdotool, key and Return. Only a word
    // that is exactly "%w" is replaced.
    for (const char c : commands + " ") {
        if (c != ' ') {
            word += c;
            continue;
        }
        arguments.push_back(word == "%w" ? std::to_string(m_window) : word);
        word.clear();
    }
    const pid_t tool = Spawn(arguments);
    // Waits until xdotool has ended, so the next call comes after its events were sent.
    waitpid(tool, nullptr, 0);
}

// ---- What it costs

std::string RunningProgram::CommandLine() const
{
    std::ifstream file("/proc/" + std::to_string(m_process) + "/cmdline");
    std::string line(std::istreambuf_iterator<char>(file), {});
    // The kernel ends each argument with a zero byte; without them the arguments run together.
    std::erase(line, 0);
    return line;
}

double RunningProgram::ProcessorSeconds() const
{
    double nanoseconds = 0;
    std::error_code error; // the program may end meanwhile
    for (const auto& thread :
        std::filesystem::directory_iterator("/proc/" + std::to_string(m_process) + "/task", error)) {
        double used = 0;
        // The first number in schedstat is the thread's time on a processor in nanoseconds; used
        // stays 0 if the thread has gone.
        std::ifstream(thread.path() / "schedstat") >> used;
        nanoseconds += used;
    }
    return nanoseconds / 1e9;
}

double RunningProgram::MemoryMB() const
{
    std::ifstream file("/proc/" + std::to_string(m_process) + "/smaps_rollup");
    double kilobytes = 0;
    for (std::string line; std::getline(file, line);) {
        // Adds up the private lines, given in kB; strtod skips the blanks and stops at the unit.
        // 1024 and 2048 kB make 3 MB.
        if (line.starts_with("Private_"))
            kilobytes += strtod(line.c_str() + line.find(':') + 1, nullptr);
    }
    return kilobytes / 1024;
}
