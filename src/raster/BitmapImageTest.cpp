#include "raster/BitmapImage.h"

#include "codecs/yuv/YuvToRgbConverter.h"
#include "tools/testkit/HeapTest.h"

#include <cstring>

class BitmapImageTest : public HeapTest { };

TEST_F(BitmapImageTest, RowsArePaddedToWords)
{
    EXPECT_EQ(BitmapRowBytes(kBitmap1, 1), 4u);
    EXPECT_EQ(BitmapRowBytes(kBitmap4, 9), 8u);
    EXPECT_EQ(BitmapRowBytes(kBitmap16, 3), 8u);
    EXPECT_EQ(BitmapRowBytes(kBitmap32, 3), 12u);
}

TEST_F(BitmapImageTest, ReadsPixelsOfAllFormats)
{
    ColorTable table;
    table.count = 16;
    for (int i = 0; i < 16; i++)
        table.colors[i] = 0xff000000 | uint32_t(i);
    const struct {
        int format;
        std::vector<uint8_t> row;
        int x;
        uint32_t color;
    } cases[] = {
        { kBitmap1, { 0x00, 0x40 }, 9, 0xff000001 },
        { kBitmap2, { 0x00, 0x2c }, 5, 0xff000002 }, // bits 5 and 4 of the second byte
        { kBitmap4, { 0x12, 0x34 }, 3, 0xff000004 },
        { kBitmap8, { 0, 7 }, 1, 0xff000007 },
        { kBitmap8, { 0, 99 }, 1, 0 }, // beyond the table
        { kBitmap16, { 0x00, 0x30 }, 0, 0xff5f0000 },
        { kBitmap32, { 1, 2, 3, 4 }, -5, 0x04030201 },
        { kBitmap8, { 1, 0, 0, 0, 0, 0, 0, 0, 0, 9 }, 500, 0xff000009 },
    };
    for (const auto& c : cases) {
        BitmapImage image;
        ASSERT_TRUE(image.Init(c.format, 10, 1, &table));
        memcpy(image.pixels, c.row.data(), c.row.size());
        EXPECT_EQ(image.GetPixel(c.x, 0), c.color) << "format " << c.format;
    }
}

TEST_F(BitmapImageTest, KnowsATransparentBorder)
{
    BitmapImage image;
    image.Init(kBitmap32, 4, 4);
    uint32_t* pixels = reinterpret_cast<uint32_t*>(image.pixels);
    pixels[5] = 0xffffffff;
    pixels[4] = 0x00ffffff; // a colour that cannot be seen
    image.ScanTransparentBorder();
    EXPECT_TRUE(image.transparentBorder);
    EXPECT_EQ(image.GetPixel(0, 1), 0u);
    pixels[7] = 0xff000000;
    image.borderScanned = false;
    image.ScanTransparentBorder();
    EXPECT_FALSE(image.transparentBorder);
}

// A few bytes may ask for more memory than there is.
TEST_F(BitmapImageTest, StaysWithoutPixelsWhenItIsTooLarge)
{
    std::string gif("GIF89a\xff\xff\xff\xff\0\0\0,\0\0\0\0\1\0\1\0\0\2\2L\1\0;", 30);
    const struct {
        int tagCode;
        std::string data;
    } cases[] = { { 36, std::string("\5\xff\xff\xff\xff", 5) }, { 21, gif } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.tagCode);
        BitmapImage image;
        image.source.data = reinterpret_cast<const uint8_t*>(c.data.data());
        image.source.length = int(c.data.size());
        image.source.tagCode = c.tagCode;
        image.EnsureDecoded(true);
        EXPECT_EQ(image.width, 65535);
        EXPECT_EQ(image.AcquireBits(), nullptr);
        image.ReleaseBits();
        image.EnsureDecoded();
        EXPECT_FALSE(image.HasPixels());
        EXPECT_EQ(image.GetPixel(7, 7), 0u);
    }
}

TEST_F(BitmapImageTest, ShowsVideoPictures)
{
    constexpr int kWidth = 6, kHeight = 4;
    std::vector<uint8_t> luma(kWidth * kHeight), chroma(kWidth * kHeight / 4, 128);
    for (int i = 0; i < kWidth * kHeight; i++)
        luma[size_t(i)] = uint8_t(i < 2 * kWidth ? 16 : 235);
    VideoPlanes planes = { luma.data(), chroma.data(), chroma.data(), nullptr };
    VideoFrame frame = {};
    frame.converter = YuvToRgbConverter::Create(kBt601, false);
    frame.width = kWidth;
    frame.height = kHeight;
    frame.planes = &planes;
    frame.yPitch = kWidth;
    frame.chromaPitch = kWidth / 2;

    BitmapImage image;
    image.Init(kBitmap8, 3, 3);
    ASSERT_TRUE(image.CopyFromVideoFrame(nullptr, frame));
    EXPECT_EQ(image.width, kWidth);
    EXPECT_EQ(image.GetPixel(5, 1), 0xff000000u);
    EXPECT_EQ(image.GetPixel(0, 2) | 0x010101, 0xffffffffu);
    const uint8_t* pixels = image.pixels;
    ASSERT_TRUE(image.CopyFromVideoFrame(nullptr, frame));
    EXPECT_EQ(image.pixels, pixels);

    // Pixels that others own are read where they are, let go, and never written.
    const auto shared = std::make_shared<std::vector<uint32_t>>(kWidth * kHeight, 0xff123456);
    image.ShowPixels(shared, shared->data(), kWidth, kHeight);
    EXPECT_EQ(image.GetPixel(3, 3), 0xff123456u);
    ASSERT_TRUE(image.CopyFromVideoFrame(nullptr, frame));
    EXPECT_EQ(shared->at(0), 0xff123456u);
    EXPECT_EQ(image.GetPixel(5, 1), 0xff000000u);
    EXPECT_EQ(shared.use_count(), 1);
    YuvToRgbConverter::Destroy(frame.converter);
}
