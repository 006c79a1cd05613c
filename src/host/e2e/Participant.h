#pragma once

#include "host/e2e/RunningProgram.h"

#include <optional>
#include <string>

// People who meet, each with a program and a screen, with the server and the movie of the demo.
//
// A person is known by the colour behind the face that the camera shows, and by the pitch of what
// the microphone hears. To each other they all have one name.

// The demo's server, for as long as this lives.
class RunningServer {
public:
    RunningServer();
    ~RunningServer() { End(); }
    RunningServer(const RunningServer&) = delete;
    RunningServer& operator=(const RunningServer&) = delete;

    std::string Address(const std::string& protocol) const { return protocol + "://localhost:" + m_port + "/meeting"; }
    void End();
    void Return(); // at the same address

private:
    pid_t m_process = -1;
    std::string m_port;
};

// Compiles a script, or a folder of them, into a movie of that class, and answers its path.
std::string CompileMovie(const std::string& source, const std::string& name, bool usesNetwork);

class Participant {
public:
    struct Look {
        uint32_t colour;
        int hertz;
        uint32_t otherColour = colour; // in every other second of the machine's clock
    };

    static constexpr int kWidth = 800, kHeight = 600;
    static constexpr uint32_t kButton = 0x2f6fde; // the colour of the movie's buttons
    // Samples a second that the program plays: with its echo canceller, and stereo without.
    static constexpr int kVoiceRate = 16000, kFilmRate = 2 * 44100;

    explicit Participant(const std::string& name, int soundRate = kVoiceRate);

    // False when it didn't come to that.
    bool Start(const std::string& address, const Look& look, int width); // until its window is so wide
    bool Come(const std::string& movie, const RunningServer& server, const Look& look,
        const std::string& protocol = "rtmfp"); // until the own face is seen
    void Vanish() { m_program.reset(); }
    bool Sees(uint32_t colour);
    bool Hears(int hertz) const;
    bool HasScreenSaver(); // which comes here after a second without keys and mouse
    bool IsWarned();       // by red words in the upper right corner
    bool Meets(const Look& other);
    void OpenWindow(uint32_t colour);
    int CountClicks(); // on that window, since the last time
    void Drive(const std::string& commands);
    bool ClickOnShare(bool isSharing); // until the button says so
    bool ChooseWindow();               // the first, in the question of what to share; the mouse is on "Share" then
    RunningProgram& Program() { return *m_program; }

private:
    std::string HeardFile() const { return m_home + "/heard.raw"; }

    const std::string m_home;
    const int m_soundRate;
    XServer m_screen;
    std::optional<RunningProgram> m_program;
};

bool IsNear(uint32_t colour, uint32_t other); // as far as video leaves colours what they are
