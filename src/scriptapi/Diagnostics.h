#pragma once

#include "scriptapi/PlayerObjects.h"

class DiagnosticsClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    uint32_t get_memoryUsage();
    uint32_t get_upTime();
    uint32_t get_systemMemory();
    uint32_t get_systemFreeMemory();
    uint32_t get_coreCount();
    void enableLogging(bool enable);
    void setLogSize(uint32_t kilobytes);
    double get_cpuTime();
};
