#pragma once

#include "Player/slots/system.h"
#include "scriptapi/events/EventDispatcher.h"

class ScreenShareHooks;

class ApplicationControllerObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
};

// Content that may script the root movie may also hand on what a participant does with mouse and
// keyboard.
class ApplicationControllerClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    ApplicationControllerObject* make();
    bool get_controlling();
    void set_controlling(bool isControlling);
    void nameController(String* name);
    void sendMouse(double x, double y, int32_t event);
    void sendKey(int32_t keyCode, bool isUp);
    void sendText(String* text);
    void imePosition(double x, double y);
    void imeCaretMessageFrequency(double intervalMs);
    void requireOwner() { } // for script, whose rights are checked before

private:
    ScreenShareHooks& share() const; // or NoScreenShare
};
