/*
 * Most tests here send a picture through the encoder and its bytes through the decoder, then
 * measure how far the decoder's luma lies from the luma the encoder holds. The fixture keeps both
 * codecs and the last stream between calls, so Open comes first and Decode reads what the Encode
 * before it left. Inter pictures build on earlier ones, so a test that checks quality decodes each
 * picture before it encodes the next. The rate control and the picture header are also driven
 * directly, without a codec.
 */
#include "codecs/h263/H263Bits.h"
#include "codecs/h263/H263Codec.h"
#include "codecs/h263/H263RateControl.h"
#include "codecs/h263/H263TestPictures.h"
#include "memory/PageHeap.h"

#include <gtest/gtest.h>

namespace {

class H263Encoding : public testing::Test {
protected:
    void SetUp() override
    {
        // TearDown leaves the heap alone, so a later test finds it and must not make another.
        if (!PageHeap::Get())
            PageHeap::Create();
        h263_quant_table_acquire();
        h263_dequant_table_acquire();
    }
    void TearDown() override
    {
        h263_encoder_destroy(encoder);
        h263_decoder_destroy(decoder);
        h263_quant_table_release();
        h263_dequant_table_release();
    }
    // Overwrites both pointers without freeing what they held: a test that opens again destroys
    // the old pair first.
    void Open(int newWidth, int newHeight, H263EncoderParams params = {})
    {
        width = newWidth;
        height = newHeight;
        encoder = h263_encoder_create(width, height);
        decoder = h263_decoder_create(width, height);
        ASSERT_EQ(h263_encoder_set_params(encoder, &params), 0);
    }
    // The status; the picture then is in stream and type.
    int Encode(std::vector<uint8_t> pixels, bool key, int bytes = 0, int quality = 80, int room = 200000)
    {
        stream.assign(size_t(room), 0);
        // Goes in as the room and comes back as the bytes written, to which the stream is then
        // cut.
        int32_t size = room;
        const PixelBufferDesc source { kPixelsBgr24, width, height, 0, width * 3, pixels.data() };
        const int status
            = h263_encoder_encode(encoder, &source, key, bytes, quality, 15, stream.data(), &size, &estimate, &type);
        stream.resize(size_t(size));
        return status;
    }
    // The signal's distance from the noise, in dB.
    double Decode()
    {
        EXPECT_EQ(h263_decoder_decode(decoder, stream.data(), stream.size(), nullptr), 0);
        // Starts above zero so that equal pictures give a finite result: 64 by 64 pixels without
        // any difference come to about 104 dB.
        double noise = 0.01;
        for (int i = 0; i < width * height; i++) {
            const int column = i % width;
            const int row = i / width;
            // The encoder's rows are whole macroblocks long, so a width of 150 has a pitch of 160.
            const int difference = decoder->planes->y[row * decoder->yPitch + column]
                - encoder->encoderY[row * ((width + 15) & ~15) + column];
            noise += difference * difference;
        }
        return 10 * std::log10(255.0 * 255 * width * height / noise);
    }

    int width = 0, height = 0;
    VideoFrame* encoder = nullptr;
    VideoFrame* decoder = nullptr;
    std::vector<uint8_t> stream;
    int32_t estimate = -1;
    int32_t type = -1;
};

} // namespace

// The decoder must follow the encoder's own reconstruction: what they differ by
// would add up over so many pictures.
TEST_F(H263Encoding, DecoderFollowsForManyPictures)
{
    for (int noSearch : { 0, 1 }) {
        // Neither side is a multiple of 16, so the macroblocks at the right and bottom edges are
        // only partly picture.
        Open(150, 70, { .disposableRun = 1, .noMotionSearch = noSearch, .useAdjustedQuant = 1 });
        size_t total = 0;
        for (int i = 0; i < 150; i++) {
            ASSERT_EQ(Encode(MakeMovingPicture(width, height, i), i == 0), 0);
            // With a disposable run of 1, the types behind the key picture alternate: i = 1 gives
            // 2 - 0 = 2, i = 2 gives 2 - 1 = 1.
            ASSERT_EQ(type, i == 0 ? 0 : 2 - (i + 1) % 2);
            ASSERT_GT(Decode(), 34) << i;
            total += stream.size();
        }
        EXPECT_LT(total, noSearch ? 600000u : 450000u);
        h263_encoder_destroy(encoder);
        h263_decoder_destroy(decoder);
    }
    // TearDown destroys what the pointers hold, and the loop has already destroyed its last pair.
    Open(16, 16);
}

TEST_F(H263Encoding, StillPicturesAreSkippedAndRefreshed)
{
    Open(64, 64, { .noMotionSearch = 1 });
    std::vector<uint8_t> grey(64 * 64 * 3, 200);
    ASSERT_EQ(Encode(grey, true), 0);
    const double quality = Decode();
    // An error of 1 in every pixel would already mean 48 dB, so flat grey has to come back almost
    // exactly.
    EXPECT_GT(quality, 60);
    int larger = 0;
    for (int i = 0; i < 132; i++) {
        ASSERT_EQ(Encode(grey, false), 0);
        EXPECT_EQ(Decode(), quality);
        // With all 16 macroblocks skipped that makes 74 bits, or 10 bytes; an eleventh byte means
        // that something was coded.
        larger += stream.size() > 10; // 58 bits of header and one for each macroblock
    }
    EXPECT_GT(larger, 5); // refreshed apart from each other
    EXPECT_LE(larger, 16);
}

TEST_F(H263Encoding, KeepsToItsBudget)
{
    Open(176, 144, { .disposableRun = 0, .noMotionSearch = 0, .useAdjustedQuant = 1 });
    int64_t total = 0;
    for (int i = 0; i < 100; i++) {
        ASSERT_EQ(Encode(MakeMovingPicture(width, height, i), i == 0, 3000), 0);
        // The first 20 pictures, the key picture among them, give the quantiser time to settle and
        // don't count.
        if (i >= 20)
            total += int64_t(stream.size());
        EXPECT_GT(Decode(), 25) << i; // with quantisers that change on the way
    }
    EXPECT_NEAR(double(total) / 80, 3000, 1000); // from 2 to 3 is a large step for a quantiser
    total = 0;
    for (int i = 100; i < 200; i++) {
        ASSERT_EQ(Encode(MakeMovingPicture(width, height, i), false, 1092), 0);
        if (i >= 120)
            total += int64_t(stream.size());
    }
    EXPECT_NEAR(double(total) / 80, 1092, 200);

    // With so small a budget the key picture makes others go.
    H263EncoderParams params { .rateCap = 1, .quality = 90 };
    // As a cap, quality 90 stands for quantiser 4, so the rate control can't coarsen its way down
    // to 300 bytes and has to drop pictures instead.
    h263_encoder_set_params(encoder, &params);
    ASSERT_EQ(Encode(MakeMovingPicture(width, height, 0), true, 300), 0);
    int dropped = 0;
    for (int i = 0; i < 10; i++) {
        ASSERT_EQ(Encode(MakeMovingPicture(width, height, i), false, 300), 0);
        dropped += stream.empty();
    }
    EXPECT_GT(dropped, 5);
}

TEST(H263RateControl, QuantiserOfQuality)
{
    const int cases[][2] = { { 0, 31 }, { 50, 16 }, { 75, 9 }, { 80, 7 }, { 90, 4 }, { 100, 1 } };
    for (const auto& [quality, quantiser] : cases)
        EXPECT_EQ(H263QuantiserOfQuality(quality), quantiser);
    H263RateControl rate;
    rate.SetUp(8000, 4, 0, true);
    rate.StartPicture(true);
    for (int i = 0; i < 2; i++)
        rate.EndMacroblock();
    rate.EndRow(8000); // twice what half of the picture may take
    EXPECT_EQ(rate.TakeStep(), 2);
    EXPECT_EQ(rate.TakeStep(), 1); // 5 * 1.6
    // Leaves a balance of -8000, below the limit of -4000. The drop pays 8000 back, so the second
    // question finds 0.
    rate.EndPicture(16000);
    EXPECT_TRUE(rate.DropsPicture());
    EXPECT_FALSE(rate.DropsPicture());
    rate.StartPicture(false);
    // The key picture had left estimates of 3 and 2 (10 / 4 rounded, then half of it), but the
    // first inter picture starts afresh from 5.
    EXPECT_EQ(rate.Quantiser(), 5);
}

TEST_F(H263Encoding, Refusals)
{
    Open(48, 48);
    std::vector<uint8_t> noise = MakeMovingPicture(48, 48, 3);
    EXPECT_EQ(Encode(noise, true, 0, 100, 100), 2);
    H263EncoderParams params {};
    params.size = 24;
    EXPECT_EQ(h263_encoder_set_params(encoder, &params), 16);
    // The pitch of 96 is right for two bytes a pixel, which leaves the format as the reason to
    // refuse.
    PixelBufferDesc source { kPixels15, 48, 48, 0, 96, noise.data() };
    int32_t size = 100;
    EXPECT_EQ(h263_encoder_encode(encoder, &source, 1, 0, 50, 10, stream.data(), &size, nullptr, &type), 6);
}

TEST_F(H263Encoding, WritesTheShortestSize)
{
    const struct {
        // 255 is the largest side that fits in a byte, and one side of 256 is enough to need the
        // longer form.
        int width, height, code;
    } cases[] = { { 256, 100, 1 }, { 255, 255, 0 }, { 320, 240, 5 }, { 128, 96, 4 } };
    for (const auto& c : cases) {
        uint8_t bytes[32] = {};
        H263BitWriter writer(bytes, sizeof(bytes));
        const H263PictureHeader header { 9, c.width, c.height, 0, 0, kH263P, 1, 12 };
        h263_write_picture_header(writer, header);
        writer.AlignToByte();
        // The two bytes hold bits 24 to 39, so shifting by 7 brings bits 30 to 32 to the bottom.
        EXPECT_EQ((bytes[3] << 8 | bytes[4]) >> 7 & 7, c.code); // behind 30 bits
        H263BitReader reader(bytes, sizeof(bytes));
        EXPECT_EQ(h263_read_start_code(reader), 1);
        H263PictureHeader back;
        EXPECT_EQ(h263_read_picture_header(reader, back), 0);
        EXPECT_EQ(back.width, c.width);
        EXPECT_EQ(back.height, c.height);
        EXPECT_EQ(back.pictureType, kH263P);
        EXPECT_EQ(back.quantiser, 12);
    }
}
