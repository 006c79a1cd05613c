#pragma once

#include "HarmlessBases.h"
#include "memory/CharString.h"

#include <cstdint>
#include <string>
#include <vector>

HARMLESS_BASES_BEGIN

class CameraDevice;
class CameraManager;
class CorePlayer;
class VideoEncoder;

// What scripts choose for sharing.
struct ScreenShareOptions {
    enum CaptureType : uint32_t { kDesktop = 1, kApplications = 2, kWindows = 4 };

    bool simplifiedSharing = false;    // the picker offers neither windows nor applications
    bool secureDesktopSharing = false; // of the desktop, only programs that may be shared
    bool sharingMenuEnabled = true;    // the icon in the tray, and buttons on shared windows
    bool minimizeWhenSharing = true;
    bool pauseMenuItemEnabled = true;
    bool allowParticipantViewSelection = false; // the picker offers the next one
    bool changeParticipantView = true;          // participants see the share as large as it goes
    bool suppressDialog = false;                // the next request takes what was chosen last
    uint32_t disabledCaptureTypes = 0;          // that the picker doesn't offer
    std::string cursorMessage;                  // viewers hear by this name where the cursor is; empty: they don't
    double cursorIntervalMs = 500;
    double caretIntervalMs = 0; // viewers hear where one types; 0: they don't
};

// The share that runs, as scripts see it.
struct ScreenShareFacts {
    enum State { kOff, kSharing, kPaused };

    State state = kOff;
    int mode = 0; // 0 the desktop, 1 windows, 2 applications, 3 the secure desktop, 4 an area
    int width = 0;
    int height = 0;
    bool isWholeScreen = false; // rather than one window
    bool isMinimized = false;   // that window is
    int screen = 1;             // the monitor's number; the main one is 1
    int windowCount = 0;
};

struct SharedCursor {
    int x = 0; // in the picture
    int y = 0;
    int shape = 1; // among the system's cursors; 1 the arrow
    bool isLeftDown = false;

    bool operator==(const SharedCursor& other) const = default;
};

// Where the user types, on the screen.
struct SharedCaret {
    bool isPresent = false;
    int x = -1; // -1: nobody can tell
    int y = -1;
    int height = 0;

    bool operator==(const SharedCaret& other) const = default;
};

// What the user works with, when others see it.
struct ScreenCue {
    enum Kind { kProgram, kPresentation, kText };

    Kind kind = kProgram;
    std::string application; // its file, in lower case; the name of an office program
    bool is32Bit = true;     // or nobody can tell
    std::string document;    // from here on of presentations and texts
    int place = 0;           // the slide or the page, from 1
    std::string slide;       // its title
    bool isSlideShow = false;

    bool operator==(const ScreenCue& other) const = default;
};

// What cameras and scripts need of screen sharing; rirur/ implements it. In the base nobody
// shares, and "Screen" and "Stage" are no cameras. Main thread.
class ScreenShareHooks {
public:
    virtual ~ScreenShareHooks() = default;

    ScreenShareOptions options;
    void SetCaretInterval(double ms)
    {
        if (ms >= 0) // nor is it a number
            options.caretIntervalMs = ms;
    }
    // So often a second, but not more often than there are pictures. An empty name: viewers don't hear.
    void SetCursorMessage(const char* name, double rate, double pictureRate);
    void SetAccuracy(int percent); // of what tells pictures apart; below 0: the usual
    void ForgetChanges();          // all that scripts have chosen

    // The sources behind "Screen" and "Stage"; each owns its device. Null: none.
    virtual CameraManager* CreateScreenSource(CameraDevice* device) { return nullptr; }
    virtual CameraManager* CreateStageSource(CameraDevice* device) { return nullptr; }
    virtual bool HasSource() { return false; }
    // For codec 4. Null: there is none, and another codec is used.
    virtual VideoEncoder* CreateVp6Encoder(CorePlayer* player, CameraDevice* device) { return nullptr; }

    // ---- The picker. kind: "fullScreen", "applications" or "windows"

    virtual void ShowShareDialog(const char* kind, const char* site) { }
    // False while it is open. Status 2 cancelled, 3 shared.
    virtual bool PollShareDialogResult(int& status, CharString& kind) { return false; }
    virtual void CloseShareDialog() { }
    virtual void ForgetChoice() { } // the user is asked before anything is shared again

    // Programs that may be shared, or may not: their files' names in lower case.
    enum ApplicationList { kWhitelist, kBlacklist };
    virtual void SetApplicationList(ApplicationList list, std::vector<std::string> names) { }
    virtual std::vector<std::string> GetApplicationList(ApplicationList list) { return {}; }

    // Pictures are compared in every so many rows: 2, 4, 8, 16, 32 or 64.
    virtual void SetCompareStep(int rows) { }

    // ---- The share that runs

    virtual void Tick() { } // each frame of a player: what the user asked for in the tray happens here
    virtual ScreenShareFacts Facts() { return {}; }
    virtual SharedCursor Cursor() { return {}; }
    virtual bool FindCaret(SharedCaret& caret) { return false; }
    virtual bool FindFrontProgram(ScreenCue& cue) { return false; }
    virtual void SetPaused(bool isPaused) { }
    virtual int StopCount() { return 0; }                           // how often the user has ended a share
    virtual int StopControlCount() { return 0; }                    // and taken the mouse back from a participant
    virtual bool TakeChooseWindowRequest() { return false; }        // the user wants to share something else
    virtual bool TakeHelpRequest(CharString& url) { return false; } // and to read about it

    // ---- Another participant's hands. Nothing happens without a running share

    enum MouseEvent { kLeftDown, kLeftUp, kMove, kRightDown, kRightUp, kMiddleDown, kMiddleUp };
    // x and y: fractions of what is shared
    virtual void InjectMouseEvent(double x, double y, MouseEvent event) { }
    virtual bool HasUserJustMoved() { return false; } // the mouse at this machine
    virtual void InjectKeyEvent(int key, bool isUp) { }
    virtual void InjectImeText(const char* text) { } // UTF-8
    virtual void SetControllerName(const char* name) { }

    // Of the own player's window: where its user composes texts for another screen; -1: anywhere.
    virtual void SetImePosition(double x, double y) { }
};

HARMLESS_BASES_END
