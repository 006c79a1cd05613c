#pragma once

#include "capture/camera/DeviceEventHooks.h"

// What cameras and microphones tell their scripts alike.
class DeviceEvents : public DeviceEventHooks {
public:
    void DispatchStatus(VMObject* device, const char* code, const char* level) override;
    void DispatchActivity(VMObject* device, bool isActive) override;
    bool HearsActivity(VMObject* device) override;
};
