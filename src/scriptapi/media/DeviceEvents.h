#pragma once

#include "capture/DeviceEventHooks.h"

class DeviceInstance;
class EventDispatcherObject;

// What cameras and microphones tell their scripts alike.
class DeviceEvents : public DeviceEventHooks {
public:
    void listen(EventDispatcherObject* object, DeviceInstance& device); // in place of the one that did before

    void DispatchStatus(VMObject* device, const char* code, const char* level) override;
    void DispatchActivity(VMObject* device, bool isActive) override;
    bool HearsActivity(VMObject* device) override;
};
