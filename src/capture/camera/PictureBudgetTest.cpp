#include "capture/camera/PictureBudget.h"

#include <algorithm>
#include <gtest/gtest.h>

// A camera's pictures on a line that carries nothing else.
TEST(PictureBudget, FitsPicturesToTheCameraAndToTheLine)
{
    constexpr uint32_t kAnySize = 0, kFast = 1000000;
    const struct {
        uint32_t bandwidth, pictureBytes, lineRate; // bytes a second
        double leastRate, mostRate;                 // that is sent
    } cases[] = {
        { 15000, 1000, kFast, 9900, 10100 }, // ten pictures a second, as they come
        { 15000, 4000, kFast, 14000, 16000 },
        { kAnySize, 4000, kFast, 39000, 40100 },
        { 60000, 4000, 30000, 18000, 30000 },
        { kAnySize, 4000, 30000, 18000, 30000 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.bandwidth << " " << c.pictureBytes << " " << c.lineRate);
        PictureBudget budget;
        constexpr uint64_t kBegin = 1000000, kEnd = kBegin + 120000, kCameraMs = 100;
        double freeMs = 0, sent = 0, late = 0; // until when the line is busy
        for (uint64_t now = kBegin; now < kEnd; now += kCameraMs) {
            const double waits = std::max(freeMs - double(now), 0.0);
            late += waits > 500;
            if (!budget.HasRoom(now, c.bandwidth, uint32_t(waits)))
                continue;
            budget.Note(now, c.pictureBytes);
            sent += c.pictureBytes;
            freeMs = std::max(freeMs, double(now)) + c.pictureBytes * 1000.0 / c.lineRate;
        }
        EXPECT_EQ(late, 0);
        EXPECT_GE(sent / 120, c.leastRate);
        EXPECT_LE(sent / 120, c.mostRate);
    }
}
