#include "capture/camera/ScreenShareHooks.h"

#include "runtime/PlayerTrace.h"

#include <algorithm>

void ScreenShareHooks::SetCursorMessage(const char* name, double rate, double pictureRate)
{
    constexpr double kSecondMs = 1000;
    if (!(rate > 0))
        rate = 1;
    if (pictureRate > 0)
        rate = std::min(rate, pictureRate);
    options.cursorMessage = name;
    options.cursorIntervalMs = kSecondMs / rate;
}

// The better, the fewer rows lie between those that are compared.
void ScreenShareHooks::SetAccuracy(int percent)
{
    constexpr int kUsual = 16;
    constexpr struct {
        int from;
        int rows;
    } kSteps[] = { { 95, 2 }, { 80, 4 }, { 40, 8 }, { 20, 16 }, { 10, 32 }, { 0, 64 } };
    const auto step = std::ranges::find_if(kSteps, [percent](const auto& each) { return percent >= each.from; });
    const int rows = step == std::end(kSteps) ? kUsual : step->rows;
    PlayerTrace("Camera.setQuality accuracy = %d\n", rows);
    SetCompareStep(rows);
}

void ScreenShareHooks::ForgetChanges()
{
    constexpr int kUsualAccuracy = -1;
    options = {};
    SetAccuracy(kUsualAccuracy);
    SetApplicationList(kWhitelist, {});
    SetApplicationList(kBlacklist, {});
}
