#include "tools/testkit/TestCamera.h"

#include <cstdlib>

// Preloaded into a program, this gives it a camera: a face that moves to and fro before the
// colour that TEST_CAMERA names (RRGGBB).

static constexpr int kWidth = 640, kHeight = 480;

static uint32_t PaintFace(int x, int y, int frame, uint32_t ground)
{
    constexpr int kWay = 60; // frames from one side to the other
    constexpr uint32_t kSkin = 0xffe0a0, kInk = 0x1f2933;
    const int dx = x - kWidth / 2 - (std::abs(frame % (2 * kWay) - kWay) - kWay / 2) * 4, dy = y - kHeight / 2;
    const auto isIn = [&](int middleX, int middleY, int radius) {
        return (dx - middleX) * (dx - middleX) + (dy - middleY) * (dy - middleY) < radius * radius;
    };
    if (!isIn(0, 0, 110))
        return ground;
    const bool isEye = isIn(-40, -30, 13) || isIn(40, -30, 13);
    const bool isMouth = dy > 25 && isIn(0, 10, 65) && !isIn(0, -5, 65);
    return isEye || isMouth ? kInk : kSkin;
}

static struct DrawnCamera : TestCamera {
    DrawnCamera()
    {
        const char* const colour = getenv("TEST_CAMERA");
        const uint32_t ground = colour ? uint32_t(strtoul(colour, nullptr, 16)) : 0;
        name = "Drawn face";
        sizes = { { kWidth, kHeight, { 15, 30 } } };
        paint = [ground](int x, int y, int frame) { return PaintFace(x, y, frame, ground); };
        g_testCameras.push_back(this);
    }
} s_camera;
