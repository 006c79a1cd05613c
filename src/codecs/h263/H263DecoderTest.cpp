/*
 * Tests the decoder through its create, decode, option and destroy functions, on streams put
 * together bit by bit with H263TestStream. Most tests first decode a key picture of flat 8 x 8
 * steps, then an inter picture, and compare pixels with values computed independently from the
 * same steps. Code tables, quantiser rows and vector arithmetic are also checked directly. Status
 * codes are compared as bare numbers, so they are pinned for callers too.
 */
#include "codecs/h263/H263Codec.h"
#include "codecs/h263/H263TestStream.h"
#include "codecs/h263/MotionVectors.h"
#include "memory/PageHeap.h"
#include "tools/testkit/HeapTest.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <utility>

namespace {

// Holds one frame, which TearDown destroys. A test that destroys it earlier has to set it to null,
// or it would be destroyed twice.
class H263Decoding : public testing::Test {
protected:
    void SetUp() override
    {
        // The heap is made by whichever test comes first and then stays for the others.
        if (!PageHeap::Get())
            PageHeap::Create();
        // Without this table Decode refuses every picture. A test that releases it has to acquire
        // it again, to balance TearDown.
        h263_dequant_table_acquire();
    }
    void TearDown() override
    {
        h263_decoder_destroy(frame);
        h263_dequant_table_release();
    }
    void Open(int width, int height) { frame = h263_decoder_create(width, height); }
    // Takes the stream by value, so a constant one can be decoded several times.
    int Decode(H263TestStream stream)
    {
        const std::vector<uint8_t>& bytes = stream.Bytes();
        return h263_decoder_decode(frame, bytes.data(), bytes.size(), nullptr);
    }
    int Luma(int x, int y) const { return frame->planes->y[y * frame->yPitch + x]; }
    int Chroma(int x, int y) const { return frame->planes->u[y * frame->chromaPitch + x]; }

    // Four macroblocks whose luma rises by 10 a block, and chroma by 20.
    void DecodeSteps(int deblocking = 0)
    {
        Open(32, 32);
        H263TestStream stream(kH263I, 32, 32, 5, 1, deblocking);
        for (int i = 0; i < 4; i++) {
            // Luma also rises by 40 for each row of blocks: the last block of the last macroblock
            // is 50 + 10 * 3 + 40 * 3 = 200.
            const auto at
                = [&](int block) { return uint8_t(50 + 10 * (i % 2 * 2 + block % 2) + 40 * (i / 2 * 2 + block / 2)); };
            const uint8_t chroma = uint8_t(60 + 20 * i);
            stream.Flat({ at(0), at(1), at(2), at(3), chroma, chroma });
        }
        ASSERT_EQ(Decode(stream), 0);
    }
    // The expected luma at any position. Clamping repeats the outermost pixels, as the decoder's
    // extended edges do, so x = -16 reads like x = 0 and x = 40 like x = 31.
    static int StepsAt(int x, int y)
    {
        const auto block = [](int position) { return std::clamp(position, 0, 31) / 8; };
        return 50 + 10 * block(x) + 40 * block(y);
    }
    // By a vector in half pixels.
    static int StepsMoved(int x, int y, int moveX, int moveY)
    {
        const int left = x + (moveX >> 1);
        const int top = y + (moveY >> 1);
        const int right = left + (moveX & 1);
        const int bottom = top + (moveY & 1);
        // Only when both parts are odd do four pixels count. Otherwise the two corners used below
        // differ in one direction at most, and for a whole-pixel move they are the same pixel,
        // which (2a + 1) / 2 returns unchanged.
        if (moveX & moveY & 1) {
            return (StepsAt(left, top) + StepsAt(right, top) + StepsAt(left, bottom) + StepsAt(right, bottom) + 2) / 4;
        }
        return (StepsAt(left, top) + StepsAt(right, bottom) + 1) / 2;
    }

    VideoFrame* frame = nullptr;
};

} // namespace

// No code may be the beginning of another, and the codes together must fill the space of 13-bit
// words except for the stated remainder. A wrong or missing entry changes that sum.
TEST(H263Tables, CodesAreCompleteButForZeros)
{
    const struct {
        const uint32_t* codes;
        int count;
        int freeOf8192;
    } lists[] = {
        { kH263IntraTypeCodes, 9, 7 * 16 },
        { kH263InterTypeCodes, 21, 16 },
        { kH263LumaPatternCodes, 16, 256 },
        { kH263VectorCodes, 64, 5 },
        { kH263RunLevelCodes, 103, 16 },
    };
    for (const auto& list : lists) {
        int used = 0;
        for (int i = 0; i < list.count; i++) {
            // Codes are stored with a 1 above their highest bit, which gives the length: binary
            // 101 is the two bits 01. A code of 3 bits takes up 8192 >> 3 = 1024 words.
            const int length = 31 - __builtin_clz(list.codes[i]);
            used += 8192 >> length;
            for (int j = 0; j < list.count; j++) {
                const int longer = 31 - __builtin_clz(list.codes[j]);
                // Cuts the longer code down to the length of the shorter one; if they are equal, a
                // reader couldn't tell them apart.
                EXPECT_FALSE(i != j && longer >= length && list.codes[j] >> (longer - length) == list.codes[i]);
            }
        }
        EXPECT_EQ(8192 - used, list.freeOf8192);
    }
}

TEST_F(H263Decoding, Quantisers)
{
    h263_quant_table_acquire();
    EXPECT_EQ(H263QuantRow(10)[24], 0);
    EXPECT_EQ(H263QuantRow(10)[25], 1);
    EXPECT_EQ(H263QuantRow(10)[-25], -1);
    h263_quant_table_release();
    EXPECT_EQ(H263QuantRow(10), nullptr);
    // An even quantiser takes one off: 10 * 3 - 1 = 29, while 11 * 3 stays 33. The last case would
    // be 31 * 2047 and is held at 2047.
    EXPECT_EQ(H263DequantRow(10)[1], 29);
    EXPECT_EQ(H263DequantRow(11)[-1], -33);
    EXPECT_EQ(H263DequantRow(31)[1023], 2047);
}

TEST_F(H263Decoding, Headers)
{
    // A refused header has to leave type, width and height at 0, which is why the failing cases
    // name only their status. The first number of a good start is 32 plus the version.
    const struct {
        TestBits bits;
        int status;
        int type, width, height;
        size_t size = 64;
    } cases[] = {
        { TestBits().Add(33, 22).Add(7, 8).Add(0, 3).Add(100, 8).Add(80, 8).Add(0, 2).Add(5, 6).Add(0, 1), 0, 0, 100,
            80 },
        { TestBits().Add(32, 22).Add(7, 8).Add(1, 3).Add(300, 16).Add(80, 16).Add(2, 2).Add(5, 6).Add(0, 1), 0, 2, 300,
            80 },
        { TestBits().Add(33, 22).Add(7, 8).Add(2, 3).Add(1, 2).Add(5, 6).Add(0x155, 10), 0, 1, 352, 288 },
        { TestBits().Add(34, 22).Add(7, 8).Add(2, 3).Add(1, 2).Add(5, 6).Add(0, 1), 12 },            // version 2
        { TestBits().Add(33, 22).Add(7, 8).Add(7, 3).Add(1, 2).Add(5, 6).Add(0, 1), 12 },            // no such size
        { TestBits().Add(33, 22).Add(7, 8).Add(0, 3).Add(5, 16).Add(1, 2).Add(5, 6).Add(0, 1), 12 }, // no width
        { TestBits().Add(33, 22).Add(7, 8).Add(2, 3).Add(3, 2).Add(5, 6).Add(0, 1), 12 },            // no such type
        { TestBits().Add(1, 10), 12 },
        // 16384 x 16384, for which there would have to be 128 KB; then they are there, and it wants two gigabytes
        { TestBits().Add(32, 22).Add(7, 8).Add(1, 3).Add(16384, 16).Add(16384, 16).Add(0, 2).Add(5, 6).Add(0, 1), 12 },
        { TestBits().Add(32, 22).Add(7, 8).Add(1, 3).Add(16384, 16).Add(16384, 16).Add(0, 2).Add(5, 6).Add(0, 1), 12, 0,
            0, 0, 1 << 20 },
    };
    // The frame's own size has no bearing on peeking: 352 x 288 is reported through a 16 x 16
    // frame.
    Open(16, 16);
    for (const auto& c : cases) {
        int32_t type = 0, width = 0, height = 0;
        std::vector<uint8_t> bytes = c.bits.Bytes();
        // Pads with zero bytes. The size matters for the two largest cases: 1024 x 1024
        // macroblocks at a bit each are 128 KB, more than 64 bytes but less than the megabyte of
        // the last case.
        bytes.resize(c.size);
        EXPECT_EQ(h263_decoder_peek_header(frame, bytes.data(), bytes.size(), &type, &width, &height), c.status);
        EXPECT_EQ(type, c.type);
        EXPECT_EQ(width, c.width);
        EXPECT_EQ(height, c.height);
    }
}

TEST_F(H263Decoding, FlatBlocksAndSkips)
{
    DecodeSteps();
    for (int i = 0; i < 32 * 32; i++)
        ASSERT_EQ(Luma(i % 32, i / 32), StepsAt(i % 32, i / 32));
    EXPECT_EQ(Chroma(15, 15), 120);
    // Skipping everything has to repeat the key picture, which shows that it became the reference.
    ASSERT_EQ(Decode(H263TestStream(kH263P, 32, 32).Skip().Skip().Skip().Skip()), 0);
    for (int i = 0; i < 32 * 32; i++)
        ASSERT_EQ(Luma(i % 32, i / 32), StepsAt(i % 32, i / 32));
}

TEST_F(H263Decoding, VectorsReachOutOfThePicture)
{
    // Half pixels. -32 and 31 are the ends of the range, the former reading 16 pixels out of the
    // picture at the top left.
    const MotionVector vectors[] = { { -32, -32 }, { 31, 31 }, { 3, -5 }, { -1, 6 }, { 8, 7 } };
    for (const MotionVector vector : vectors) {
        DecodeSteps();
        H263TestStream stream(kH263DisposableP, 32, 32);
        // The first macroblock has no neighbours, so the difference that is sent is the vector
        // itself.
        stream.Inter(kH263Inter, 0).Vector(vector.x, vector.y).Skip().Skip().Skip();
        ASSERT_EQ(Decode(stream), 0);
        for (int i = 0; i < 256; i++)
            ASSERT_EQ(Luma(i % 16, i / 16), StepsMoved(i % 16, i / 16, vector.x, vector.y)) << vector.x;
        h263_decoder_destroy(frame);
        frame = nullptr;
    }
    DecodeSteps();
}

TEST(H263Vectors, ChromaTakesAQuarterOfTheSum)
{
    const auto chroma = [](MotionVector a, MotionVector b = {}, MotionVector c = {}, MotionVector d = {}) {
        return ChromaVector({ { a, b, c, d } });
    };
    // The sums count sixteenths of a chroma pixel, the results halves. Four times 3 is 12, a half;
    // 17 is about a whole pixel and gives 2; -30 gives -4. Then 2 still rounds to nothing, while 3
    // is already a half.
    MacroblockVectors same;
    same.SetAll({ 3, -5 });
    EXPECT_EQ(ChromaVector(same), (MotionVector { 1, -3 }));
    EXPECT_EQ(chroma({ 17, -30 }), (MotionVector { 2, -4 }));
    EXPECT_EQ(chroma({ 2, 3 }), (MotionVector { 0, 1 }));
    EXPECT_EQ(WrapVector(31 + 1), -32);
    EXPECT_EQ(WrapVector(-32 - 1), 31);
}

// Four vectors in the second macroblock of each row; all differences that make
// their neighbours' median show in the pixels.
TEST_F(H263Decoding, FourVectorsArePredictedFromTheirNeighbours)
{
    DecodeSteps();
    H263TestStream stream(kH263P, 32, 32);
    stream.Inter(kH263Inter, 0).Vector(4, 2);                                          // 4,2
    stream.Inter(kH263Inter4V, 0).Vector(0, 0).Vector(2, 0).Vector(0, 4).Vector(1, 1); // from the left
    stream.Inter(kH263Inter, 0).Vector(0, 0);
    stream.Inter(kH263Inter4V, 0).Vector(1, 0).Vector(0, 0).Vector(0, 0).Vector(0, -2);
    ASSERT_EQ(Decode(stream), 0);
    // The first row: 4,2 - then 4,2 - 6,2 - median of (left 4,2; 4,2; 6,2) + 0,4 = 4,6 -
    // median of (4,6; 4,2; 6,2) + 1,1 = 5,3.
    // The second: left 0; above 4,2; above right 4,6 of the bottom left block: 4,2.
    // Its neighbour: left 4,2; above 4,6; none to the right: 4,2 + 1,0 = 5,2. Then
    // 5,2; above 5,3; none: 5,2. Then 4,2; 5,2; 5,2: 5,2. Last 5,2 + 0,-2 = 5,0.
    const struct {
        // Whole vectors as they should come out of the prediction, not the differences sent above.
        int x, y;
        MotionVector vector;
    } blocks[] = {
        { 0, 0, { 4, 2 } },
        { 8, 8, { 4, 2 } },
        { 16, 0, { 4, 2 } },
        { 24, 0, { 6, 2 } },
        { 16, 8, { 4, 6 } },
        { 24, 8, { 5, 3 } },
        { 0, 16, { 4, 2 } },
        { 16, 16, { 5, 2 } },
        { 24, 16, { 5, 2 } },
        { 16, 24, { 5, 2 } },
        { 24, 24, { 5, 0 } },
    };
    for (const auto& block : blocks) {
        for (int i = 0; i < 64; i++) {
            const int x = block.x + i % 8;
            const int y = block.y + i / 8;
            ASSERT_EQ(Luma(x, y), StepsMoved(x, y, block.vector.x, block.vector.y)) << x << "," << y;
        }
    }
}

// One escaped coefficient at quantiser 2, in the layouts of both versions, with the ends of the
// ranges included. Version 1 has an extra bit in front that chooses 11-bit levels over 7-bit ones.
TEST_F(H263Decoding, EscapedLevels)
{
    const struct {
        int version;
        std::function<void(TestBits&)> add;
        int level;
    } cases[] = {
        { 0, [](TestBits& bits) { bits.Add(1, 1).Add(0, 6).Add(0x80, 8); }, -128 },
        { 0, [](TestBits& bits) { bits.Add(1, 1).Add(0, 6).Add(0x11, 8); }, 17 },
        { 1, [](TestBits& bits) { bits.Add(0, 1).Add(1, 1).Add(0, 6).Add(0x7F, 7); }, -1 },
        { 1, [](TestBits& bits) { bits.Add(1, 1).Add(1, 1).Add(0, 6).Add(70, 11); }, 70 },
        { 1, [](TestBits& bits) { bits.Add(1, 1).Add(1, 1).Add(0, 6).Add(0x400, 11); }, -1024 },
    };
    for (const auto& c : cases) {
        Open(16, 16);
        ASSERT_EQ(Decode(H263TestStream(kH263I, 16, 16).Flat({ 128, 128, 128, 128, 90, 90 })), 0);
        H263TestStream stream(kH263P, 16, 16, 2, c.version);
        // Pattern 32 codes only the first luma block.
        stream.Inter(kH263Inter, 32).Vector(0, 0).bits.AddCode(kH263RunLevelCodes[kH263Escape]);
        c.add(stream.bits);
        ASSERT_EQ(Decode(stream), 0);
        // Level 17 gives 2 * 35 - 1 = 69, a flat residual of 9 and so a pixel of 137. Level -1024
        // passes the limit of -2048 and ends at black.
        const int coefficient = c.level < 0 ? -(2 * (-2 * c.level + 1) - 1) : 2 * (2 * c.level + 1) - 1;
        const int expected = std::clamp(128 + ((std::clamp(coefficient, -2048, 2047) * 4 + 16) >> 5), 0, 255);
        EXPECT_EQ(Luma(0, 0), expected) << c.level;
        EXPECT_EQ(Luma(7, 7), expected);
        // The neighbouring block isn't coded and has to keep its prediction.
        EXPECT_EQ(Luma(8, 0), 128);
        h263_decoder_destroy(frame);
        frame = nullptr;
    }
}

TEST_F(H263Decoding, RunsOutOfABlockAreLeftOut)
{
    Open(16, 16);
    H263TestStream stream(kH263I, 16, 16);
    // A key macroblock with only its first block coded, and a mean of 50. The first run leads from
    // 1 to 41, the second from 42 to 82, past 63.
    stream.bits.AddCode(kH263IntraTypeCodes[0]).AddCode(kH263LumaPatternCodes[8]).Add(50, 8);
    for (int i = 0; i < 3; i++) // runs of 40, of which the second leads out
        stream.bits.AddCode(kH263RunLevelCodes[kH263Escape]).Add(0, 2).Add(40, 6).Add(5, 7);
    // What follows the broken block is read as other data, so an error is fine as long as it isn't
    // the one for a malformed stream.
    ASSERT_NE(Decode(stream), 12);
    H263TestStream good(kH263P, 16, 16);
    good.Inter(kH263Inter, 32).Vector(0, 0);
    for (int i = 0; i < 2; i++)
        good.bits.AddCode(kH263RunLevelCodes[kH263Escape]).Add(0, 2).Add(40, 6).Add(5, 7);
    ASSERT_EQ(Decode(good), 0);
    // The starting grey: the level stored at position 40 before the run led out must not reach the
    // picture.
    EXPECT_EQ(Luma(0, 0), 127);
}

TEST_F(H263Decoding, StuffingInInterPicturesRepeatsTheWholeStart)
{
    DecodeSteps();
    H263TestStream stream(kH263P, 32, 32);
    // Skip bit and stuffing, after which the first macroblock begins again with its own skip bit.
    // A decoder that went straight to the type would be one bit off from here on.
    stream.bits.Add(0, 1).AddCode(kH263InterTypeCodes[kH263InterStuffing]);
    stream.Skip().Skip().Skip().Inter(kH263Inter, 0).Vector(0, 0);
    ASSERT_EQ(Decode(stream), 0);
    EXPECT_EQ(Luma(31, 31), StepsAt(31, 31));
}

TEST_F(H263Decoding, SmoothedPicturesAreNoReference)
{
    DecodeSteps(1);
    // 50 | 60 at quantiser 5: (50 - 240 + 200 ... ) / 8 = 3, as strong as allowed; a quarter of the
    // outer difference is -2, of which half of 3 is used.
    EXPECT_EQ(Luma(6, 0), 51);
    EXPECT_EQ(Luma(7, 0), 53);
    EXPECT_EQ(Luma(8, 0), 57);
    EXPECT_EQ(Luma(9, 0), 59);
    const H263TestStream skips = H263TestStream(kH263DisposableP, 32, 32).Skip().Skip().Skip().Skip();
    ASSERT_EQ(Decode(skips), 0);
    // Copied from the reference, so 50 shows that the smoothed 53 was only for display.
    EXPECT_EQ(Luma(7, 0), 50);
    const H263DecoderOption always { 8, 2 }, unknown { 7, 1 };
    EXPECT_EQ(h263_decoder_set_option(frame, &always), 0);
    EXPECT_EQ(h263_decoder_set_option(frame, &unknown), 16);
    // Option 8 with value 2 smooths whatever the header says. The skipped macroblocks are smoothed
    // by the quantisers the key picture left.
    ASSERT_EQ(Decode(skips), 0);
    EXPECT_EQ(Luma(7, 0), 53);
    ASSERT_EQ(Decode(H263TestStream(kH263P, 32, 32).Skip().Skip().Skip().Skip()), 0);
    EXPECT_EQ(Luma(7, 0), 53);
    const H263DecoderOption never { 8, 1 };
    h263_decoder_set_option(frame, &never);
    ASSERT_EQ(Decode(skips), 0);
    // The picture before was smoothed and is now the reference, which has to be its unsmoothed
    // form.
    EXPECT_EQ(Luma(7, 0), 50);
}

TEST_F(H263Decoding, Failures)
{
    DecodeSteps();
    const VideoPlanes before = *frame->planes;
    EXPECT_EQ(Decode(H263TestStream(kH263I, 32, 16)), 30);
    // Only one of the four macroblocks is there.
    EXPECT_EQ(Decode(H263TestStream(kH263I, 32, 32).Flat({ 1, 1, 1, 1, 1, 1 })), 4);
    H263TestStream invalid(kH263I, 32, 32);
    invalid.bits.Add(0, 9).Add(0x7FFFFFFF, 32);
    for (int i = 0; i < 40; i++)
        invalid.bits.Add(0x55555555, 32);
    EXPECT_NE(Decode(invalid), 0);
    // After the failures the frame still shows the last good picture.
    EXPECT_EQ(frame->planes->y, before.y);
    h263_dequant_table_release();
    EXPECT_EQ(Decode(H263TestStream(kH263P, 32, 32).Skip().Skip().Skip().Skip()), 12);
    h263_dequant_table_acquire();
    EXPECT_EQ(Decode(H263TestStream(kH263P, 32, 32).Skip().Skip().Skip().Skip()), 0);
    // No size, and one that no memory could hold.
    for (const int size : { 0, 32766 }) {
        // Whatever create returns for such sizes is passed on: decode has to answer with a status,
        // and destroy has to take it.
        VideoFrame* none = h263_decoder_create(size, 32766);
        EXPECT_EQ(h263_decoder_decode(none, nullptr, 0, nullptr), 49);
        h263_decoder_destroy(none);
    }
}

// Memory runs out while the first decoder is made.
TEST_F(H263Decoding, BeginsAgainOnceThereIsMemory)
{
    // Clears away what the failed attempt left, then a whole picture has to decode. The frame is
    // null before each destroy, so TearDown can't meet it again.
    const auto decodeAnew = [&] {
        h263_decoder_destroy(std::exchange(frame, nullptr));
        DecodeSteps();
        h263_decoder_destroy(std::exchange(frame, nullptr));
    };
    RunOutOfMemory(
        9, [&] { Open(32, 32); }, decodeAnew);
}
