#include "config/CoreGlobals.h"

#include <atomic>

static std::atomic<CoreGlobals*> s_current;

CoreGlobals* CoreGlobals::Current()
{
    return s_current;
}

void CoreGlobals::PlatformInit()
{
    s_current = this;
    services.PlatformInit(*this);
}

void CoreGlobals::PlatformTeardown()
{
    services.PlatformTeardown(*this);
    s_current = nullptr;
}
