#include "capture/camera/PictureBudget.h"

#include <algorithm>
#include <deque>
#include <gtest/gtest.h>

// A camera's pictures on a line that carries nothing else. It takes some of them at once, and then has them wait
// further on, where nobody sees them.
TEST(PictureBudget, FitsPicturesToTheCameraAndToTheLine)
{
    constexpr uint32_t kAnySize = 0, kFast = 1000000;
    const struct {
        uint32_t bandwidth, pictureBytes, keyFrameBytes, lineRate; // bytes a second
        double leastRate, mostRate;                                // that is sent
    } cases[] = {
        { 15000, 1000, 1000, kFast, 9900, 10100 }, // ten pictures a second, as they come
        { 15000, 4000, 4000, kFast, 14000, 16000 }, { kAnySize, 4000, 4000, kFast, 39000, 40100 },
        { kAnySize, 4000, 50000, 250000, 70000, 71000 }, // a large key frame alone doesn't fill a line
        { 60000, 4000, 4000, 30000, 18000, 30000 }, { kAnySize, 1500, 4000, 10000, 6000, 10000 },
        { kAnySize, 4000, 4000, 30000, 18000, 30000 },
        { kAnySize, 8000, 8000, 30000, 18000, 30000 }, // each takes longer than the camera for the next
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.bandwidth << " " << c.pictureBytes << " " << c.lineRate);
        constexpr uint64_t kBegin = 1000000, kEnd = kBegin + 120000, kCameraMs = 100;
        constexpr int kKeyFrameInterval = 15, kHiddenMs = 600;
        struct Picture {
            uint64_t madeMs;
            double leftMs;
        };
        std::deque<Picture> leaving;
        PictureBudget budget;
        double freeMs = 0, sent = 0; // until when the line is busy
        int count = 0, late = 0;
        for (uint64_t now = kBegin; now < kEnd; now += kCameraMs) {
            late += freeMs - double(now) > 500;
            while (!leaving.empty() && leaving.front().leftMs <= double(now))
                leaving.pop_front();
            if (!budget.HasRoom(now, c.bandwidth, leaving.empty() ? 0 : uint32_t(now - leaving.front().madeMs)))
                continue;
            const uint32_t bytes = count++ % kKeyFrameInterval ? c.pictureBytes : c.keyFrameBytes;
            budget.Note(now, bytes);
            sent += bytes;
            freeMs = std::max(freeMs, double(now)) + bytes * 1000.0 / c.lineRate;
            leaving.push_back({ now, freeMs - kHiddenMs });
        }
        EXPECT_LE(late, 240) << "of 1200 times";
        EXPECT_GE(sent / 120, c.leastRate);
        EXPECT_LE(sent / 120, c.mostRate);
    }
}
