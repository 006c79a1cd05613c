#pragma once

#include "capture/camera/ScreenShareHooks.h"
#include "scriptapi/media/Camera.h"

// The camera that shows what the user shares. Options and the running share are the process's;
// how pictures are encoded is the camera's.
class ScreenCameraObject final : public CameraObject {
public:
    using CameraObject::CameraObject;

    void set_accuracy(int32_t value);
    double get_adjustedFPS();
    bool get_cursorCapture();
    String* get_cursorDataMessage();
    void set_cursorDataMessage(String* name);
    double get_cursorInterval() { return share().options.cursorIntervalMs; }
    void set_cursorInterval(double ms);
    bool get_pause();
    void set_pause(bool isPaused);
    int32_t get_sharedScreen();
    int32_t captureMode();
    int32_t get_numSharedWindows();
    void closeDialog();

    int32_t setting(int32_t which);
    void setSetting(int32_t which, int32_t value);
    bool option(int32_t which);
    void setOption(int32_t which, bool isOn);
    void disableType(int32_t bits);
    String* programText(int32_t which);
    void setPrograms(int32_t which, String* names);
    void requireOwner() { } // for script, whose rights are checked before
    void requireDomain();
    void askAnew(String* kind);

private:
    ScreenShareHooks& share() const;
    ScreenShareHooks& shareWithSource() const; // or NoScreenShare
    ScreenShareHooks* shareToChange() const;   // null: the caller doesn't own the stage
    bool mayControl() const;                   // false: another site's share is running
};

class ScreenCameraClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    ScreenCameraObject* getCamera();
    bool get_allowParticipantViewSelection();
    void set_allowParticipantViewSelection(bool isOn);
};
