/*
 * Checks both directions of the conversion between 4:2:0 pictures and pixels. TestPicture makes
 * random planes and a converter, and its Convert sends them through the frame functions; the
 * results are compared with a formula written out here, with the plain form, or with known
 * colours. The tests for the other direction compare the fast and the plain run of ConvertRgbToYuv
 * and look at how it fills up to the aligned size. The generators have fixed seeds, so a failing
 * round comes back with the same samples.
 */
#include "codecs/yuv/RgbToYuv.h"
#include "codecs/yuv/YuvToRgbConverter.h"
#include "memory/PageHeap.h"
#include "runtime/Avx2.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace {

// A frame of random samples that owns its planes.
class TestPicture {
public:
    // The frame points at the planes member and the destructor destroys the converter, so a
    // picture has to stay where it was made and must not be copied. With legal set and a limited
    // range, samples keep to 16..235 for luma and 16..240 for chroma; otherwise they take any
    // byte.
    TestPicture(int width, int height, int matrix, bool fullRange, std::mt19937& random, bool legal = true)
    {
        if (!PageHeap::Get())
            PageHeap::Create();
        // The remainder runs from 0 to top - 16, so 16 + it ends exactly at top: for luma,
        // random() % 220 gives 16..235.
        const auto fill = [&](std::vector<uint8_t>& plane, size_t size, int top) {
            plane.resize(size);
            for (uint8_t& sample : plane)
                sample = legal && !fullRange ? uint8_t(16 + random() % (top - 15)) : uint8_t(random());
        };
        // Odd sizes round up, so the last column and row have chroma too: 13 x 7 pixels come with
        // 7 x 4 samples.
        const int chromaWidth = (width + 1) / 2;
        const int chromaHeight = (height + 1) / 2;
        fill(y, size_t(width * height), 235);
        fill(u, size_t(chromaWidth * chromaHeight), 240);
        fill(v, size_t(chromaWidth * chromaHeight), 240);
        planes = { y.data(), u.data(), v.data(), nullptr };
        frame.converter = YuvToRgbConverter::Create(matrix, fullRange);
        frame.width = width;
        frame.height = height;
        frame.planes = &planes;
        frame.yPitch = frame.alphaPitch = width;
        frame.chromaPitch = chromaWidth;
    }
    ~TestPicture() { YuvToRgbConverter::Destroy(frame.converter); }

    // Pixels begin as 1, which no opaque pixel equals, so a test can tell which ones were written.
    std::vector<uint32_t> Convert(int field = 0)
    {
        std::vector<uint32_t> pixels(size_t(frame.width * frame.height), 1);
        PixelBufferDesc output = Describe(pixels);
        EXPECT_EQ(video_frame_field_to_rgb(&frame, &output, field), 0);
        return pixels;
    }
    // Only points into the vector, which must outlive the description and keep its size.
    PixelBufferDesc Describe(std::vector<uint32_t>& pixels) const
    {
        return { kPixelsBgra32, frame.width, frame.height, 0, frame.width * 4,
            reinterpret_cast<uint8_t*>(pixels.data()) };
    }
    void SetPixel(uint8_t luma, uint8_t cb, uint8_t cr)
    {
        std::fill(y.begin(), y.end(), luma);
        std::fill(u.begin(), u.end(), cb);
        std::fill(v.begin(), v.end(), cr);
    }

    std::vector<uint8_t> y, u, v, a;
    VideoPlanes planes;
    VideoFrame frame {};
};

int Channel(uint32_t pixel, int shift)
{
    return int(pixel >> shift & 0xFF);
}

} // namespace

// Against the written-out formula with its factors, for every matrix and awkward sizes.
TEST(YuvToRgb, FastFormFollowsItsFormula)
{
    // Matrix, range and alpha follow from the bits of the round: 4 * 2 * 2 = 16 combinations, each
    // met four times with other sizes. Widths go up to 40, so there can be up to two blocks of 16
    // columns and a rest, and odd heights end in a row without a partner.
    std::mt19937 random(1);
    for (int round = 0; round < 64; round++) {
        TestPicture picture(1 + random() % 40, 1 + random() % 5, round % 4, round & 4, random, false);
        if (round & 8) {
            // The picture is made without alpha. The plane gets the size of the luma plane because
            // both have the same pitch, and its address is taken only after the resize.
            picture.a.resize(picture.y.size());
            for (uint8_t& alpha : picture.a)
                alpha = uint8_t(random());
            picture.planes.a = picture.a.data();
        }
        const YuvFactors& factors = picture.frame.converter->Factors();
        const std::vector<uint32_t> pixels = picture.Convert();
        for (int i = 0; i < int(pixels.size()); i++) {
            const int x = i % picture.frame.width;
            const int y = i / picture.frame.width;
            const int chroma = y / 2 * picture.frame.chromaPitch + x / 2;
            const int u = picture.u[chroma] - 128;
            const int v = picture.v[chroma] - 128;
            // The product is halved before chroma is added, as the fast form does. Taking the
            // offset off before or after halving is the same, since 16 * yGain is even.
            const int luma = (picture.y[i] - factors.yOffset) * factors.yGain >> 1;
            const int alpha = round & 8 ? picture.a[i] : 255;
            // Shifts before clamping, so a negative sum is rounded down and then becomes 0. The
            // result may not exceed alpha either, which keeps the pixel premultiplied.
            const auto limited = [&](int value) { return uint32_t(std::min(alpha, std::clamp(value >> 6, 0, 255))); };
            const uint32_t expected = uint32_t(alpha) << 24 | limited(luma + v * factors.vToR) << 16
                | limited(luma - v * factors.vToG - u * factors.uToG) << 8 | limited(luma + u * factors.uToB);
            ASSERT_EQ(pixels[i], expected) << round << " " << x << "," << y;
        }
    }
}

// The factors of the standards, and what they make of three colours.
TEST(YuvToRgb, EachMatrixGivesItsColours)
{
    std::mt19937 random(3);
    // The weights are written out once more instead of being read from the converter, so a wrong
    // entry in its table shows. Green's weight is what the other two leave of 1.
    const struct {
        ColorMatrix matrix;
        double red, blue;
    } cases[]
        = { { kBt601, 0.299, 0.114 }, { kBt709, 0.2126, 0.0722 }, { kSmpte240M, 0.212, 0.087 }, { kFcc, 0.30, 0.11 } };
    for (const auto& c : cases) {
        for (const uint32_t color : { 0xe02020u, 0x20c020u, 0x2040d0u }) {
            for (const bool fullRange : { false, true }) {
                const double r = Channel(color, 16) / 255.0, g = Channel(color, 8) / 255.0,
                             b = Channel(color, 0) / 255.0;
                // This encodes the colour by hand. Dividing b - luma by 2 - 2 * blue brings it to
                // -0.5..0.5, which chromaGain then stretches around 128; the extra 0.5 makes the
                // cast round to the nearest.
                const double luma = c.red * r + (1 - c.red - c.blue) * g + c.blue * b;
                const double gain = fullRange ? 255 : 219, chromaGain = fullRange ? 255 : 224;
                TestPicture picture(16, 2, c.matrix, fullRange, random);
                picture.SetPixel(uint8_t((fullRange ? 0.5 : 16.5) + luma * gain),
                    uint8_t(128.5 + (b - luma) / (2 - 2 * c.blue) * chromaGain),
                    uint8_t(128.5 + (r - luma) / (2 - 2 * c.red) * chromaGain));
                // Every pixel has the same colour, so which one is looked at doesn't matter. The
                // tolerance of 3 leaves room for the rounding of the samples and of the factors.
                const uint32_t pixel = picture.Convert()[5];
                for (int shift = 0; shift < 24; shift += 8)
                    EXPECT_NEAR(Channel(pixel, shift), Channel(color, shift), 3) << c.matrix << " " << fullRange;
            }
        }
    }
}

TEST(YuvToRgb, PlainFormIsNear)
{
    std::mt19937 random(2);
    for (int round = 0; round < 32; round++) {
        // Samples have to be legal here: the plain form clamps them to the limited range before
        // use and the fast one doesn't. A luma of 0 would count as 16 in the one and lie about 18
        // levels lower in the other. A width of 33 makes two blocks and a single column.
        TestPicture picture(33, 2, round % 4, round & 4, random);
        const std::vector<uint32_t> fast = picture.Convert();
        std::vector<uint32_t> plain(66);
        const YuvRows rows { { picture.y.data(), picture.y.data() + 33 }, {}, picture.u.data(), picture.v.data(),
            { plain.data(), plain.data() + 33 }, 2 };
        picture.frame.converter->ConvertRowsPlain(rows, 33, 1);
        for (size_t i = 0; i < plain.size(); i++) {
            for (int shift = 0; shift < 32; shift += 8)
                ASSERT_NEAR(Channel(fast[i], shift), Channel(plain[i], shift), 3) << round << " " << i;
            // A single sample uses the same tables as the plain rows, so it must match exactly and
            // not just nearly.
            uint32_t one;
            YuvToRgbConverter::SamplePixelArgb(picture.frame, int(i % 33), int(i / 33), &one);
            ASSERT_EQ(one, plain[i]);
        }
    }
}

// V and U in turn in one plane, and a picture that stands on its head.
TEST(YuvToRgb, OtherLayouts)
{
    std::mt19937 random(6);
    TestPicture picture(13, 7, 0, false, random);
    // Taken pixel by pixel while the planes are still separate. Interleaved chroma goes through
    // the plain form, so its result is compared with these and not with the fast picture.
    std::vector<uint32_t> plain;
    for (int i = 0; i < 13 * 7; i++) {
        uint32_t pixel;
        YuvToRgbConverter::SamplePixelArgb(picture.frame, i % 13, i / 13, &pixel);
        plain.push_back(pixel);
    }
    std::vector<uint32_t> turned(plain.size());
    PixelBufferDesc output = picture.Describe(turned);
    // The picture's first row now belongs in the last row of the buffer, so row y of turned is row
    // 6 - y of upright.
    output.bottomUp = 1;
    const std::vector<uint32_t> upright = picture.Convert();
    video_frame_to_rgb(&picture.frame, &output);
    for (int y = 0; y < 7; y++)
        EXPECT_TRUE(std::equal(&turned[size_t(y * 13)], &turned[size_t(y * 13)] + 13, &upright[size_t((6 - y) * 13)]));

    std::vector<uint8_t> chroma;
    for (size_t i = 0; i < picture.u.size(); i++) {
        chroma.push_back(picture.v[i]);
        chroma.push_back(picture.u[i]);
    }
    // The converter knows this layout only by u lying one byte behind v. A row of chroma now takes
    // 14 bytes for its 7 pairs, hence the doubled pitch.
    picture.planes.v = chroma.data();
    picture.planes.u = chroma.data() + 1;
    picture.frame.chromaPitch *= 2;
    EXPECT_EQ(picture.Convert(), plain);
    std::vector<uint32_t> run(10);
    // Begins at an odd column and ends at the right edge, 3 + 10 = 13, so it passes through both
    // the single pixel and the paired ones.
    YuvToRgbConverter::ConvertRowArgb(picture.frame, 3 << 16, 5 << 16, 10, run.data());
    EXPECT_TRUE(std::equal(run.begin(), run.end(), plain.begin() + 5 * 13 + 3));
}

TEST(YuvToRgb, KnownColours)
{
    // The forms differ at the bright end. White has 219 * 149 >> 1 = 16315, and >> 6 makes that
    // 254 in the fast form, while the plain table rounds 219 * 255 / 219 to 255.
    const struct {
        uint8_t y, u, v;
        uint32_t fast, plain;
    } cases[] = {
        { 16, 128, 128, 0xFF000000, 0xFF000000 },
        { 126, 128, 128, 0xFF808080, 0xFF808080 },
        { 235, 128, 128, 0xFFFEFEFE, 0xFFFFFFFF },
        { 81, 90, 240, 0xFFFE0000, 0xFFFF0000 },
    };
    std::mt19937 random(3);
    TestPicture picture(2, 2, 0, false, random);
    for (const auto& c : cases) {
        picture.SetPixel(c.y, c.u, c.v);
        EXPECT_EQ(picture.Convert()[0], c.fast);
        uint32_t plain;
        YuvToRgbConverter::SamplePixelArgb(picture.frame, 1, 1, &plain);
        EXPECT_EQ(plain, c.plain);
    }
    uint16_t word;
    picture.SetPixel(81, 90, 240);
    // The position is in 1/65536 pixels here, unlike that of SamplePixelArgb above. Red sits one
    // bit higher with 16 bits, because green has six bits there.
    YuvToRgbConverter::SamplePixel16(picture.frame, 1 << 16, 0, &word, kPixels15);
    EXPECT_EQ(word, 31 << 10);
    YuvToRgbConverter::SamplePixel16(picture.frame, 1 << 16, 0, &word, kPixels16);
    EXPECT_EQ(word, 31 << 11);
}

TEST(YuvToRgb, PartsOfPictures)
{
    std::mt19937 random(4);
    for (int height : { 4, 5, 6, 7 }) {
        SCOPED_TRACE(height);
        TestPicture picture(19, height, 0, false, random);
        const std::vector<uint32_t> whole = picture.Convert();
        for (int field : { 1, 2 }) {
            // Fields are pictures of their own, with every second row of chroma.
            const std::vector<uint32_t> pixels = picture.Convert(field);
            // A field has height / 2 rows, so the last row of an odd picture belongs to neither:
            // with 5 rows, row 4 stays at 1 even for field 1.
            for (int row = 0; row < height; row++) {
                const bool written = row % 2 == field - 1 && row / 2 < height / 2;
                EXPECT_EQ(pixels[size_t(row * 19)] != 1, written) << row;
            }
        }
        std::vector<uint32_t> run(7);
        // The 9 is a fraction of a row and must not change anything.
        YuvToRgbConverter::ConvertRowArgb(picture.frame, 3 << 16, (2 << 16) + 9, 7, run.data());
        EXPECT_TRUE(std::equal(run.begin(), run.end(), whole.begin() + 2 * 19 + 3));
        // Columns 13 to 19 are asked for and 18 is the last. The run isn't cut short: all seven
        // pixels turn black.
        YuvToRgbConverter::ConvertRowArgb(picture.frame, 13 << 16, 0, 7, run.data());
        EXPECT_EQ(run, std::vector<uint32_t>(7, 0xFF000000)); // a column too many
        std::vector<uint32_t> untouched(whole.size(), 7);
        // One row too few for the picture, so nothing at all may be written, not even the rows
        // that would fit.
        PixelBufferDesc small = picture.Describe(untouched);
        small.height--;
        video_frame_to_rgb(&picture.frame, &small);
        EXPECT_EQ(untouched, std::vector<uint32_t>(whole.size(), 7));
        small.format = kPixelsBgr24;
        EXPECT_EQ(video_frame_to_rgb(&picture.frame, &small), 50);
    }
    // Has neither converter nor planes, and a sample of it still has to give opaque black.
    VideoFrame empty {};
    uint32_t pixel = 0;
    YuvToRgbConverter::SamplePixelArgb(empty, 0, 0, &pixel);
    EXPECT_EQ(pixel, 0xFF000000);
}

TEST(RgbToYuv, FastFormGivesTheSamePicture)
{
    constexpr int kWidth = 256, kHeight = 256;
    std::mt19937 random(6);
    std::vector<uint8_t> bytes(size_t(kWidth) * kHeight * 4);
    // With a quarter of the bytes at 250, about one block of 2 x 2 in 256 has that green in all
    // four pixels. The widest picture has 16384 blocks, so the case comes up some 60 times.
    for (uint8_t& byte : bytes)
        byte = random() % 4 ? uint8_t(random()) : 250; // whose share of green lies between two numbers
    for (int format : { kPixelsBgr24, kPixelsBgra32 }) {
        // The AVX2 loop needs 18 columns: it does none of 1 or 17, 16 of 18, 32 of 35 and 240 of
        // 256. This tries the seam between both forms as well as each alone.
        for (int width : { 1, 17, 18, 35, kWidth }) {
            const PixelBufferDesc source { format, width, kHeight, 0, kWidth * (format == kPixelsBgr24 ? 3 : 4),
                bytes.data() };
            // The switch is global, so it is put back before returning; otherwise later
            // conversions would keep it.
            const auto convert = [&](bool withoutAvx2) {
                std::vector<uint8_t> planes(size_t(kWidth) * kHeight * 3 / 2);
                uint8_t* const u = planes.data() + kWidth * kHeight;
                g_withoutAvx2 = withoutAvx2;
                ConvertRgbToYuv(source, kWidth, kHeight, planes.data(), u, u + kWidth * kHeight / 4);
                g_withoutAvx2 = false;
                return planes;
            };
            ASSERT_EQ(convert(false), convert(true)) << width;
        }
    }
}

TEST(RgbToYuv, RepeatsTheEnds)
{
    std::mt19937 random(5);
    for (int format : { kPixelsBgr24, kPixelsBgra32 }) {
        for (int bottomUp : { 0, 1 }) {
            // Three rows of 12 bytes serve both formats: 24-bit pixels use nine of them and leave
            // three as padding, so a mix-up of width and pitch would show.
            std::vector<uint8_t> bytes(3 * 12);
            for (uint8_t& byte : bytes)
                byte = uint8_t(random());
            const PixelBufferDesc source { format, 3, 3, bottomUp, 12, bytes.data() };
            uint8_t y[256], u[64], v[64];
            ConvertRgbToYuv(source, 16, 16, y, u, v);
            for (int i = 0; i < 256; i++) {
                // Beyond the third column or row the last one is repeated, so the index simply
                // stops at 2.
                const int column = std::min(i % 16, 2);
                const int row = std::min(i / 16, 2);
                const uint8_t* pixel
                    = &bytes[size_t((bottomUp ? 2 - row : row) * 12 + column * (format == kPixelsBgr24 ? 3 : 4))];
                const double luma = 16 + (65.738 * pixel[2] + 129.057 * pixel[1] + 25.064 * pixel[0]) / 256;
                // The sample drops its fraction, which alone accounts for a difference of nearly
                // 1.
                ASSERT_NEAR(y[i], luma, 1.01);
                // Chroma sample 1 covers columns 2 and 3, both taken from source column 2, as are
                // all further to the right. The same holds for rows, so every sample beyond equals
                // the one at index 1.
                const int chroma = std::min(i / 16 / 2, 1) * 8 + std::min(i % 16 / 2, 1);
                ASSERT_EQ(u[i / 32 * 8 + i % 16 / 2], u[chroma]);
                ASSERT_EQ(v[i / 32 * 8 + i % 16 / 2], v[chroma]);
            }
        }
    }
    // One pixel fills the whole 2 x 2 block. Luma is 16 + 25.064 * 255 / 256 = 40.97, cut to 40; u
    // reaches its upper end, 128 + 112; v is 128 - 18.21, cut to 109.
    uint8_t blue[] = { 255, 0, 0 };
    uint8_t y[4], u[1], v[1];
    ConvertRgbToYuv({ kPixelsBgr24, 1, 1, 0, 3, blue }, 2, 2, y, u, v);
    EXPECT_EQ(y[3], 40);
    EXPECT_EQ(u[0], 240);
    EXPECT_EQ(v[0], 109);
}
