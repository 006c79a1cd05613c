#pragma once

#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/PictureTest.h"
#include "tools/testkit/VirtualScreen.h"

#include <csignal>
#include <functional>
#include <string>
#include <vector>

struct _XDisplay;

constexpr int kPatienceMs = 30000; // for a busy machine; it mostly takes a second

bool WaitUntil(int ms, const std::function<bool()>& isTrue);

// An X server without a screen, for as long as it lives. What starts from then on uses it,
// and folders of its own.
class XServer {
public:
    explicit XServer(int width = 800, int height = 600);
    ~XServer();

    _XDisplay* display = nullptr;

private:
    VirtualScreen m_screen;
};

// The real program, started with a movie and driven with real X events.
class RunningProgram {
public:
    static constexpr int kStillRuns = -1000;

    RunningProgram(XServer& server, const std::vector<std::string>& arguments, const std::string& program = Program());
    ~RunningProgram();

    static std::string Program();                                        // the built one
    static std::string WriteMovie(const char* name, const Bytes& movie); // answers the path
    static std::string Folder();

    unsigned long WindowId() const { return m_window; }
    // At most kPatienceMs, like all that wait
    bool WaitForWindow(int width, int height, int ms = kPatienceMs); // height 0: any
    bool WaitForWindow();                                            // of any size
    bool WaitForDialog();                                            // that takes keys; or for a menu or a toast
    bool WaitForNoDialog();
    Picture Show();                       // the window, once it shows something and has stopped changing
    uint32_t PixelAt(int x, int y);       // 0xRRGGBB; negative: from the right, from the bottom
    uint32_t ScreenPixelAt(int x, int y); // also of dialogs
    bool WaitForPixel(int x, int y, uint32_t rgb, int ms = kPatienceMs);
    void Drive(const std::string& commands); // of xdotool; "%w" is the window
    std::string CommandLine() const;         // as all users see it, without blanks
    double ProcessorSeconds() const;         // used so far
    double MemoryMB() const;                 // of its own, without what it shares
    void Signal(int signal) { kill(m_process, signal); }
    int Wait(int ms = kPatienceMs); // the exit code, minus the signal, or kStillRuns

private:
    unsigned long TopWindow(); // 0: none
    bool FindWindow();

    XServer& m_server;
    pid_t m_process;
    unsigned long m_window = 0;
};
