#pragma once

#include "HarmlessBases.h"

#include <cstdint>
#include <vector>

HARMLESS_BASES_BEGIN

class VMObject;
struct ScreenCue;

// Tells the SL3 object that stands for a device what happens to it; scriptapi/ implements it.
class DeviceEventHooks {
public:
    virtual ~DeviceEventHooks() = default;

    virtual void DispatchStatus(VMObject* device, const char* code, const char* level) { }
    virtual void DispatchActivity(VMObject* device, bool isActive) { }
    virtual void DispatchFrame(VMObject* device, int bytes, bool isKeyFrame) { } // a picture was sent
    // Of what is shared, and whether the only window of it is minimised.
    virtual void DispatchSize(VMObject* device, int width, int height, bool isMinimized, bool isWholeScreen) { }
    virtual void DispatchStopControl(VMObject* device) { } // the user takes the mouse back
    virtual void DispatchCue(VMObject* device, const ScreenCue& cue) { }
    virtual bool HearsCues(VMObject* device) { return false; }
    virtual bool HearsActivity(VMObject* device) { return false; }
    // Of a microphone; the position counts samples, too.
    virtual void DispatchSamples(VMObject* device, const std::vector<int16_t>& samples, double position) { }
    virtual bool HearsSamples(VMObject* device) { return false; }
};

HARMLESS_BASES_END
