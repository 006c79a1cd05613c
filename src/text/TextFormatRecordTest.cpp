#include "text/TextFormatRecord.h"

#include "display/ShownMovie.h"
#include "text/FormatTable.h"
#include "tools/testkit/HeapTest.h"

#include <gtest/gtest.h>

namespace {

struct TextFormatRecordTest : testing::Test {
    TestPlayer player; // brings the heaps
};

TEST_F(TextFormatRecordTest, ComparesWhatIsSeen)
{
    TextFormatRecord a, b;
    b.ascent = 5;
    b.flags |= kFormatMeasured;
    EXPECT_TRUE(a.Equals(b));
    EXPECT_EQ(a.Hash(), b.Hash());
    b.SetUrl("http://x/", true);
    EXPECT_FALSE(a.Equals(b));
    EXPECT_TRUE(a.SameRendering(b));

    FormatTable<TextFormatRecord> table;
    EXPECT_EQ(table.Add(a), 0u);
    EXPECT_EQ(table.Add(b), 1u);
    for (int i = 2; i < 100; i++) {
        b.SetUrl(std::to_string(i).c_str(), true);
        EXPECT_EQ(table.Add(b), uint32_t(i));
    }
    EXPECT_EQ(table.Add(a), 0u);
    EXPECT_EQ(table.Add(b), 99u);

    a.SetTarget("One");
    b = a;
    b.SetTarget("oNE");
    EXPECT_TRUE(a.Equals(b));
    EXPECT_EQ(a.Hash(), b.Hash());
    b.SetTarget("two"); // many links may differ in this alone
    EXPECT_NE(a.Hash(), b.Hash());
}

TEST_F(TextFormatRecordTest, ForgetsWhatThereWasNoMemoryFor)
{
    std::unique_ptr<FormatTable<TextFormatRecord>> table;
    const TextFormatRecord format;
    const auto add = [&] {
        table = std::make_unique<FormatTable<TextFormatRecord>>();
        table->Add(format);
    };
    RunOutOfMemory(3, add, [&] { EXPECT_EQ(table->Add(format), 0u); });
}

TEST_F(TextFormatRecordTest, CutsLongTexts)
{
    const std::string text(300, 'x');
    TextFormatRecord format;
    format.SetTarget(text.c_str());
    EXPECT_EQ(strlen(format.target), 31u);
    format.SetUrl(text.c_str(), false);
    EXPECT_EQ(format.url.Length(), 128);
    format.SetUrl(text.c_str(), true);
    EXPECT_EQ(format.url.Length(), 300);
    format.SetFontName(text.c_str(), 5);
    EXPECT_EQ(format.font->NameFor(5).Length(), 127);
    EXPECT_TRUE(format.font->NameFor(6).IsEmpty());
}

TEST_F(TextFormatRecordTest, TakesSizesOfScripts)
{
    const struct {
        int size;
        bool large;
        int height, readBack;
    } cases[] = {
        { 12, false, -240, 12 },
        { 0, false, -20, 1 },
        { -5, true, -20, 1 },
        { 200, false, -2540, 127 },
        { 200, true, -4000, 200 },
        { INT32_MAX, true, -INT32_MAX, INT32_MAX / 20 },
    };
    for (const auto& c : cases) {
        TextFormatData data;
        data.mask = TextFormatData::kSize;
        data.size = c.size;
        TextFormatRecord format;
        data.ApplyTo(format, 8, c.large);
        EXPECT_EQ(format.height, c.height) << c.size;
        data.CaptureFrom(format, 8);
        EXPECT_EQ(data.size, c.readBack) << c.size;
    }
    TextFormatRecord format;
    TextFormatData data;
    data.CaptureFrom(format, 8);
    EXPECT_EQ(data.size, 0);
    format.height = 300;
    data.CaptureFrom(format, 8);
    EXPECT_EQ(data.size, 30);
}

TEST_F(TextFormatRecordTest, NullClearsLinksOfNewerContentOnly)
{
    for (int version : { 6, 7 }) {
        TextFormatRecord format;
        format.SetUrl("there", true);
        TextFormatData data;
        data.mask = TextFormatData::kUrl | TextFormatData::kTarget;
        data.urlIsNull = data.targetIsNull = true;
        data.ApplyTo(format, version, false);
        EXPECT_EQ(format.url.IsEmpty(), version == 7);
    }
}

} // namespace
