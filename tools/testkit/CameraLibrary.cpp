#include "tools/testkit/TestCamera.h"

#include <cstdlib>
#include <ctime>

// Preloaded into a program, this gives it a camera: a face that moves to and fro before the
// colour that TEST_CAMERA names (RRGGBB). With two ("RRGGBB,RRGGBB") each is there for a second
// of the machine's clock, so that others can tell how late they see it.

static constexpr int kWidth = 640, kHeight = 480;

static void PaintFace(uint8_t* out, int frame, uint32_t ground)
{
    constexpr int kWay = 60; // frames from one side to the other
    constexpr int kRadius = 110;
    constexpr uint32_t kSkin = 0xffe0a0, kInk = 0x1f2933;
    const int middleX = kWidth / 2 + (std::abs(frame % (2 * kWay) - kWay) - kWay / 2) * 4, middleY = kHeight / 2;
    for (int i = 0; i < kWidth * kHeight; i++)
        memcpy(out + 3 * i, &ground, 3);
    for (int y = -kRadius; y <= kRadius; y++) {
        for (int x = -kRadius; x <= kRadius; x++) {
            const auto isIn = [&](int spotX, int spotY, int radius) {
                return (x - spotX) * (x - spotX) + (y - spotY) * (y - spotY) < radius * radius;
            };
            if (!isIn(0, 0, kRadius))
                continue;
            const bool isEye = isIn(-40, -30, 13) || isIn(40, -30, 13);
            const bool isMouth = y > 25 && isIn(0, 10, 65) && !isIn(0, -5, 65);
            const uint32_t colour = isEye || isMouth ? kInk : kSkin;
            memcpy(out + 3 * ((middleY + y) * kWidth + middleX + x), &colour, 3);
        }
    }
}

static struct DrawnCamera : TestCamera {
    DrawnCamera()
    {
        const char* const named = getenv("TEST_CAMERA");
        char* rest = nullptr;
        colours[0] = colours[1] = named ? uint32_t(strtoul(named, &rest, 16)) : 0;
        if (rest && *rest == ',')
            colours[1] = uint32_t(strtoul(rest + 1, nullptr, 16));
        name = "Drawn face";
        sizes = { { kWidth, kHeight, { 15, 30 } } };
        waits = true;
        paintFrame = [this](uint8_t* out, int frame) { PaintFace(out, frame, colours[time(nullptr) % 2]); };
        g_testCameras.push_back(this);
    }

    uint32_t colours[2];
} s_camera;
