#include "platform/kernel/DisplayPower.h"
#include "platform/kernel/Handles.h"

#include <mutex>

namespace {

struct DisplayPower {
    std::mutex lock;
    int requests = 0; // that ask for the display
    void (*changed)(bool keepOn) = nullptr;
};

DisplayPower& Display()
{
    static DisplayPower* display = new DisplayPower;
    return *display;
}

void Count(int step)
{
    DisplayPower& display = Display();
    void (*changed)(bool);
    bool keepOn;
    {
        std::lock_guard hold(display.lock);
        const bool was = display.requests > 0;
        display.requests += step;
        keepOn = display.requests > 0;
        changed = was != keepOn ? display.changed : nullptr;
    }
    if (changed)
        changed(keepOn);
}

// Each kind of request counts how often it was set.
class PowerRequest : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::PowerRequest;

    PowerRequest()
        : HandleObject(kKind)
    {
    }
    ~PowerRequest() override { Count(-m_counts[PowerRequestDisplayRequired]); }

    bool Change(POWER_REQUEST_TYPE type, int step)
    {
        if (type < PowerRequestDisplayRequired || type > PowerRequestExecutionRequired)
            return false;
        {
            std::lock_guard hold(Display().lock);
            if (m_counts[type] + step < 0)
                return false;
            m_counts[type] += step;
        }
        if (type == PowerRequestDisplayRequired)
            Count(step);
        return true;
    }

private:
    int m_counts[4] = {};
};

BOOL ChangeRequest(HANDLE request, POWER_REQUEST_TYPE type, int step)
{
    const ObjectRef<PowerRequest> object = FindObject<PowerRequest>(request);
    if (!object)
        return FALSE;
    if (object->Change(type, step))
        return TRUE;
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
}

} // namespace

void SetDisplayPowerCallback(void (*changed)(bool keepOn))
{
    DisplayPower& display = Display();
    bool keepOn;
    {
        std::lock_guard hold(display.lock);
        display.changed = changed;
        keepOn = display.requests > 0;
    }
    if (changed)
        changed(keepOn);
}

HANDLE WINAPI PowerCreateRequest(PREASON_CONTEXT)
{
    const HANDLE request = AddHandle(new PowerRequest);
    return request ? request : INVALID_HANDLE_VALUE;
}

BOOL WINAPI PowerSetRequest(HANDLE request, POWER_REQUEST_TYPE type)
{
    return ChangeRequest(request, type, 1);
}

BOOL WINAPI PowerClearRequest(HANDLE request, POWER_REQUEST_TYPE type)
{
    return ChangeRequest(request, type, -1);
}
