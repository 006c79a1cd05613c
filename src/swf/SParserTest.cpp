#include "swf/SParser.h"

#include "swf/Geometry.h"
#include "tools/moviemaker/TagWriter.h"

#include <gtest/gtest.h>

namespace {

// Keeps the bytes alive that a reader points at.
struct Reader : SParser {
    explicit Reader(Bytes data)
        : bytes(std::move(data))
    {
        Attach(bytes.data(), 0, int(bytes.size()));
    }
    Bytes bytes;
};

TEST(SParser, ReadsBitFieldsAndGivesBackWholeBytes)
{
    Reader reader({ 0b10110110, 7 });
    reader.InitBits();
    EXPECT_EQ(reader.GetBits(3), 5u);
    EXPECT_EQ(reader.GetSBits(3), -3);
    reader.EndBits();
    EXPECT_EQ(reader.GetByte(), 7);

    Reader wide({ 0xff, 0x12, 0x34, 0x56, 0x78, 0x9a });
    wide.InitBits();
    EXPECT_EQ(wide.GetBits(4), 0xfu);
    EXPECT_EQ(wide.GetBits(32), 0xf1234567u);
    EXPECT_EQ(wide.GetBits(0), 0u);
    EXPECT_EQ(wide.GetSBits(4), -8);
    EXPECT_FALSE(wide.IsUnsafe());
    EXPECT_EQ(wide.GetBits(9), 0u);
    EXPECT_TRUE(wide.IsUnsafe());
}

TEST(SParser, KnowsTagsThatAreNotThereYetFromThoseThatNeverWillBe)
{
    const struct {
        Bytes bytes;
        int limit;
        int code;
        int length;
    } cases[] = {
        { { 0x43, 0, 1, 2, 3 }, 5, 1, 3 },
        { { 0x43, 0, 1, 2, 3 }, 4, SParser::kNotYet, 0 },
        { { 0x43, 0, 1, 2 }, 4, SParser::kNoTag, 0 },
        { { 0x3f, 4, 4, 0, 0, 0, 1, 2, 3, 4 }, 10, 16, 4 },
        { { 0x3f, 4, 0xff, 0xff, 0xff, 0xff, 1 }, 7, SParser::kNoTag, 0 },
        { { 0x3f, 4, 0xff, 0xff, 0xff, 0x7f, 1 }, 7, SParser::kNoTag, 0 },
        { { 0x3f, 4, 4, 0 }, 3, SParser::kNotYet, 0 },
        { { 0x3f }, 1, SParser::kNoTag, 0 },
        { { 0x3f, 0 }, 1, SParser::kNotYet, 0 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.bytes));
        Reader reader(c.bytes);
        EXPECT_EQ(reader.GetTag(c.limit), c.code);
        if (c.code >= 0)
            EXPECT_EQ(reader.BytesLeft(), c.length);
        else
            EXPECT_EQ(reader.Position(), 0);
    }
}

TEST(SParser, StopsAtTheEndOfTheTag)
{
    Reader reader({ 1, 2, 3, 4, 'a', 'b', 0, 'c' });
    reader.SetEnd(4);
    EXPECT_EQ(reader.GetWord(), 0x0201);
    EXPECT_EQ(reader.GetDWord(), 0u);
    EXPECT_TRUE(reader.IsUnsafe());
    EXPECT_EQ(reader.Position(), 2);
    uint8_t data[8];
    EXPECT_EQ(reader.GetData(data, 8), 2);
    EXPECT_EQ(reader.GetData(data, 8), 0);

    Reader text({ 'a', 'b', 0, 'c' });
    EXPECT_STREQ(text.GetString(), "ab");
    EXPECT_FALSE(text.IsUnsafe());
    EXPECT_STREQ(text.GetString(), "");
    EXPECT_TRUE(text.IsUnsafe());
}

TEST(SParser, ReadsWhatTheMovieMakerWrites)
{
    TagWriter out;
    out.Rect({ -20, 11000, 0, 8000 }).Matrix(TwipsMatrix::Scale(0.5, -2, -7, 1 << 20)).Matrix({});
    out.Matrix({ 1, 0.25, -0.25, 1, 0, 0 }).ColorTransform({ { 128, 256, 0, 64 }, { 0, -255, 3, 255 } }, true);
    out.ColorTransform({}, false).Color(0x80123456, true).Color(0x80123456, false).EncodedU32(300);
    Reader reader(out.bytes);

    IntRect rect;
    reader.GetRect(rect);
    EXPECT_EQ(rect, (IntRect { -20, 11000, 0, 8000 }));
    Matrix2D matrix;
    reader.GetMatrix(matrix);
    EXPECT_EQ(matrix.Fixed()->a, 0x8000);
    EXPECT_EQ(matrix.Fixed()->d, -0x20000);
    EXPECT_EQ(matrix.Fixed()->b, 0);
    EXPECT_EQ(matrix.tx, -7);
    EXPECT_EQ(matrix.ty, 1 << 20);
    reader.GetMatrix(matrix);
    EXPECT_TRUE(MatrixIsIdentity(matrix));
    reader.GetMatrix(matrix);
    EXPECT_EQ(matrix.Fixed()->b, 0x4000);
    EXPECT_EQ(matrix.Fixed()->c, -0x4000);
    ColorTransformData color;
    reader.GetColorTransform(color, true);
    EXPECT_EQ(color.rMul, 128);
    EXPECT_EQ(color.aMul, 64);
    EXPECT_EQ(color.gAdd, -255);
    EXPECT_EQ(color.aAdd, 255);
    reader.GetColorTransform(color, false);
    EXPECT_EQ(color.flags, 0);
    EXPECT_EQ(reader.GetColor(true), 0x80123456u);
    EXPECT_EQ(reader.GetColor(false), 0xff123456u);
    EXPECT_EQ(reader.GetEncodedU32(), 300u);
    EXPECT_EQ(reader.BytesLeft(), 0);
    EXPECT_FALSE(reader.IsUnsafe());
}

} // namespace
