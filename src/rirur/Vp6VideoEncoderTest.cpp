#include "rirur/Vp6VideoEncoder.h"

#include "capture/FrameBuffer.h"
#include "memory/TCMessage.h"
#include "runtime/Clock.h"
#include "tools/testkit/HeapTest.h"
#include "vp6/Vp6Codec.h"

#include <cstdlib>
#include <memory>

namespace {

class Vp6Messages : public HeapTest {
protected:
    Vp6Messages()
    {
        Paint(96, 64);
        encoder = new TVp6Compressor(nullptr);
    }
    ~Vp6Messages() override { encoder->Release(); }

    void Paint(int width, int height)
    {
        frame.SetSize(width, height, 3);
        for (int i = 0; i < height * frame.rowBytes; i++)
            frame.data[i] = uint8_t(60 + i % frame.rowBytes / 3 + i / frame.rowBytes);
    }
    std::unique_ptr<TCMessage> Encode()
    {
        settings.frameSerial++;
        const VideoEncodeRequest request = { &settings, frame.width, frame.height, 10, &frame, 3 };
        int measure;
        const uint64_t end = GetClockMs() + 10000;
        std::unique_ptr<TCMessage> message;
        while (!message && GetClockMs() < end) {
            message.reset(encoder->CreateVideoMessage(request, measure, true));
            PlatformSleep(2);
        }
        return message;
    }

    // As viewers see it; like the frame with its bottom row first.
    std::vector<uint8_t> Decode(TCMessage& message) const
    {
        std::vector<uint8_t> colours(size_t(frame.width) * size_t(frame.height) * 4);
        const std::unique_ptr<VideoFrame, decltype(&vp6_decoder_destroy)> viewer(
            vp6_decoder_create(), vp6_decoder_destroy);
        PixelBufferDesc shown = { kPixelsBgra32, frame.width, frame.height, true, frame.width * 4, colours.data() };
        EXPECT_EQ(vp6_decoder_decode(viewer.get(), message.Payload() + 2, message.Length() - 2), 0);
        EXPECT_EQ(vp6_decoder_get_frame(viewer.get(), &shown, frame.width, frame.height, nullptr, nullptr), 0);
        std::vector<uint8_t> pixels(size_t(frame.rowBytes) * size_t(frame.height));
        for (int y = 0; y < frame.height; y++) {
            for (int i = 0; i < frame.width * 3; i++)
                pixels[size_t(y * frame.rowBytes + i)] = colours[size_t(y * frame.width + i / 3) * 4 + size_t(i % 3)];
        }
        return pixels;
    }
    int64_t Difference(TCMessage& message) const // the mean one of a sample
    {
        const std::vector<uint8_t> pixels = Decode(message);
        int64_t difference = 0;
        for (size_t i = 0; i < pixels.size(); i++)
            difference += std::abs(pixels[i] - frame.data[i]);
        return difference / int64_t(pixels.size());
    }

    FrameBuffer frame { 0 };
    CameraSettings settings;
    TVp6Compressor* encoder;
};

} // namespace

TEST_F(Vp6Messages, HoldThePictureAndBeginWithAWholeOne)
{
    settings.quality = 95;
    const std::unique_ptr<TCMessage> first = Encode();
    ASSERT_TRUE(first);
    EXPECT_EQ(first->Payload()[0], 0x14);
    const std::unique_ptr<TCMessage> second = Encode();
    ASSERT_TRUE(second);
    EXPECT_EQ(second->Payload()[0], 0x24);
    encoder->RequestKeyFrame();
    const std::unique_ptr<TCMessage> third = Encode();
    ASSERT_TRUE(third);
    EXPECT_EQ(third->Payload()[0], 0x14);

    EXPECT_LT(Difference(*first), 6);
}

// What scripts ask for when they only know the bandwidth.
TEST_F(Vp6Messages, AreFineWithoutAQuality)
{
    settings.quality = 0;
    for (int bandwidth : { 0, 100000 }) {
        settings.bandwidth = bandwidth;
        const std::unique_ptr<TCMessage> message = Encode();
        ASSERT_TRUE(message);
        EXPECT_LT(Difference(*message), 6);
        encoder->Release();
        encoder = new TVp6Compressor(nullptr);
    }
}

// A stream has no room for more than 4080 pixels a side, and takes as many.
TEST_F(Vp6Messages, ShowLargePicturesAsLargeAsTheyCan)
{
    settings.quality = 95;
    const auto paint = [&](int width, int height) {
        frame.SetSize(width, height, 3);
        for (int y = 0; y < height; y++) {
            for (int i = 0; i < width * 3; i++)
                frame.data[y * frame.rowBytes + i] = uint8_t(i / 3 * 150 / width + y * 100 / height);
        }
    };
    paint(5120, 80);
    const std::unique_ptr<TCMessage> message = Encode();
    ASSERT_TRUE(message);
    paint(4080, 64);
    EXPECT_LT(Difference(*message), 3);
}

// Each pixel is the mean of what it covers.
TEST(Vp6ShrunkPicture, HoldsAllOfTheLargeOne)
{
    constexpr int kSide = 4080;
    int width = kSide * 3 / 2;
    int height = 24;
    std::vector<uint8_t> picture(Vp6ShrunkPicture::RowBytes(width) * size_t(height));
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            uint8_t* const pixel = &picture[size_t(y) * Vp6ShrunkPicture::RowBytes(width) + size_t(x) * 3];
            pixel[0] = uint8_t(x % 3 * 90);
            pixel[1] = uint8_t(y % 3 * 90);
            pixel[2] = 255;
        }
    }
    Vp6ShrunkPicture().Fit(picture, width, height);
    EXPECT_EQ(width, kSide);
    EXPECT_EQ(height, 16);
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            // Three pixels become two: (0 + 90 / 2) / 1.5, and (90 / 2 + 180) / 1.5.
            const uint8_t* const pixel = &picture[size_t(y) * Vp6ShrunkPicture::RowBytes(width) + size_t(x) * 3];
            ASSERT_EQ(pixel[0], x % 2 ? 150 : 30) << x << ", " << y;
            ASSERT_EQ(pixel[1], y % 2 ? 150 : 30);
            ASSERT_EQ(pixel[2], 255);
        }
    }
}

// Else viewers would see the rest of the last macroblocks, too.
TEST_F(Vp6Messages, TellWhereThePictureEnds)
{
    settings.quality = 95;
    const struct {
        int width, height;
        uint8_t crop;
    } cases[] = { { 160, 120, 0x08 }, { 90, 50, 0x6e }, { 96, 64, 0 } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.width);
        Paint(c.width, c.height);
        const std::unique_ptr<TCMessage> message = Encode();
        ASSERT_TRUE(message);
        EXPECT_EQ(message->Payload()[1], c.crop);
        EXPECT_LT(Difference(*message), 6);
    }
}
