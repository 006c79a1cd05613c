// What a window shows on its button in the taskbar.

#include "host/NativeWindowHost.h"
#include "memory/ZyrelFileString.h"

#include <algorithm>
#include <iterator>
#include <string_view>

// By the state's number.
static constexpr const char* kProgressStates[] = { "none", "indeterminate", "normal", "error", "paused" };
static_assert(std::size(kProgressStates) == TaskbarOverlay::kStates);

void NativeWindowHost::SetProgressValue(double value)
{
    if (m_taskbar.Get())
        m_taskbar->SetProgressCompleted(uint32_t(std::clamp(value, 0.0, double(UINT32_MAX))));
}

void NativeWindowHost::SetProgressMaximum(double maximum)
{
    if (m_taskbar.Get())
        m_taskbar->SetProgressTotal(uint32_t(std::clamp(maximum, 0.0, double(UINT32_MAX))));
}

void NativeWindowHost::SetProgressState(int state)
{
    if (m_taskbar.Get())
        m_taskbar->SetProgressState(state);
}

void NativeWindowHost::SetProgressStateByName(const char* name)
{
    const auto found = std::ranges::find(
        kProgressStates, std::string_view(name), [](const char* each) { return std::string_view(each); });
    if (found != std::end(kProgressStates))
        SetProgressState(int(found - kProgressStates));
}

const char* NativeWindowHost::GetProgressStateName()
{
    return kProgressStates[m_taskbar.Get() ? m_taskbar->GetProgressState() : 0];
}

void NativeWindowHost::SetOverlayText(const char* text)
{
    if (m_taskbar.Get())
        m_taskbar->SetOverlayText(ZyrelFileString(text).GetUTF16());
}
