#include "capture/camera/CaptureFormat.h"

#include <gtest/gtest.h>

TEST(CaptureFormat, ChoosesBySizeAndRateInTurns)
{
    const std::vector<CaptureFormat> formats = ListCaptureFormats(
        { { 640, 480, 30 }, { 320, 240, 30 }, { 320, 240, 30 }, { 320, 240, 10 }, { 160, 120, 60 }, { 1280, 720, 0 } });
    ASSERT_EQ(formats.size(), 5u);
    EXPECT_EQ(formats[0].framesPerSecond, 30);
    const struct {
        CaptureRequest request;
        int width;
        int rate;
    } cases[] = {
        { { 320, 240, 15, true }, 320, 30 },
        { { 320, 240, 10, true }, 320, 10 },
        { { 320, 240, 60, false }, 160, 60 },
        { { 320, 240, 60, true }, 320, 30 },
        { { 300, 220, 15, true }, 320, 30 },
        { { 1920, 1080, 15, true }, 1280, 30 },
        { { 1, 1, 0, true }, 160, 60 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.request.width << " " << c.request.framesPerSecond);
        const CaptureFormat* const chosen = ChooseCaptureFormat(formats, c.request);
        ASSERT_TRUE(chosen);
        EXPECT_EQ(chosen->width, c.width);
        EXPECT_EQ(chosen->framesPerSecond, c.rate);
    }
    EXPECT_EQ(ChooseCaptureFormat({}, cases[0].request), nullptr);
}

TEST(CaptureFormat, TakesOtherSizesOfItsCamera)
{
    const CaptureFormat format { { 640, 480, 30, 160, 120, 640, 480, 8, 8 } }; // from 160 x 120 on, in steps of 8
    const struct {
        PictureSize wanted;
        PictureSize given;
    } cases[] = {
        { { 330, 200 }, { 336, 248 } },
        { { 160, 240 }, { 320, 240 } },
        { { 640, 240 }, { 640, 480 } }, // fits already
        { { 20, 10 }, { 160, 120 } },
        { { 1920, 1080 }, { 640, 480 } },
    };
    for (const auto& c : cases) {
        const CaptureFormat result = NegotiateFormat(format, c.wanted.width, c.wanted.height);
        EXPECT_EQ(result.width, c.given.width) << c.wanted.width;
        EXPECT_EQ(result.height, c.given.height) << c.wanted.width;
    }
}
