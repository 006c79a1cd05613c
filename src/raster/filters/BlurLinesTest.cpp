/*
 * Checks the line blur against a slow, direct computation of the same box. Fixed small lines pin
 * down the rounding and the narrow limits, then random sizes, widths and pass counts go through
 * the byte rows, pixel rows and columns, with and without AVX2. BlurPlainly sums each box from
 * scratch and is the reference for all three.
 */
#include "raster/filters/BlurLines.h"
#include "memory/PageHeap.h"
#include "runtime/Avx2.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

// The definition, for one line.
Bytes BlurPlainly(Bytes line, double width, int passes)
{
    const int length = int(line.size());
    // The callers limit the width to half the length as well, so both sides blur with the same
    // box.
    width = std::min({ width, 254.0, length * 0.5 });
    if (width <= 1)
        return line;
    int weight = 1;
    // Ends with the smallest power of two above the width: for 3 that is 4, at 2 bits, so the
    // weight is 32. From 128 on it stays 1.
    for (int bits = 7; bits >= 1; bits--)
        weight = (1 << bits) > width ? 1 << (7 - bits) : weight;
    const double half = width * 0.5 - 0.5;
    const int reach = int(half);
    const int edge = int(half * weight - reach * weight);
    for (int pass = 0; pass < passes; pass++) {
        Bytes out;
        for (int i = 0; i < length; i++) {
            int sum = 0;
            // The weights are not reduced here as Setup does for whole and half pixels. Numerator
            // and divisor shrink alike there, so the truncated quotients agree.
            for (int j = -reach - 1; j <= reach + 1; j++)
                sum += (std::abs(j) <= reach ? weight : edge) * line[size_t(std::clamp(i + j, 0, length - 1))];
            out.push_back(uint8_t(sum / (weight * (2 * reach + 1) + 2 * edge)));
        }
        line = out;
    }
    return line;
}

Bytes BlurLine(const Bytes& line, double width, int passes)
{
    Bytes out(line.size());
    const uint8_t* from = line.data();
    uint8_t* to = out.data();
    // The second of the fixed limits shows here: two samples allow a width of 1, which leaves the
    // line as it is but still copies it.
    LineBlur(std::min(width, double(line.size()) / 2), passes, int(line.size())).BlurRows(&from, &to, 1);
    return out;
}

struct LineBlurCase {
    int length;
    int lines;
    double width;
    int passes;
};

Bytes RandomBytes(std::mt19937& random, int count)
{
    Bytes bytes;
    // About a third of the bytes are 255, which drives the sums towards their upper limit.
    for (int i = 0; i < count; i++)
        bytes.push_back(uint8_t(random() % 3 ? random() : 255));
    return bytes;
}

// The lines lie one after another.
template <class Sample> Bytes BlurAll(const LineBlurCase& c, const Bytes& samples)
{
    // For bytes this uses the first quarter of the samples, for pixels all of them.
    Bytes out(size_t(c.length * c.lines) * sizeof(Sample));
    std::vector<const Sample*> from;
    std::vector<Sample*> to;
    for (int j = 0; j < c.lines; j++) {
        from.push_back(reinterpret_cast<const Sample*>(samples.data()) + j * c.length);
        to.push_back(reinterpret_cast<Sample*>(out.data()) + j * c.length);
    }
    LineBlur(c.width, c.passes, c.length).BlurRows(from.data(), to.data(), c.lines);
    return out;
}

TEST(BlurLines, SpreadsOnePixel)
{
    // Each test may run first or alone, so each makes the heap if there is none.
    if (!PageHeap::Get())
        PageHeap::Create();
    EXPECT_EQ(BlurLine({ 0, 0, 0, 255, 0, 0, 0 }, 3, 1), (Bytes { 0, 0, 85, 85, 85, 0, 0 }));
    // The weights are 1, 2, 1 with total 4: 255 / 4 gives 63 and 510 / 4 gives 127.
    EXPECT_EQ(BlurLine({ 0, 0, 0, 255, 0, 0, 0 }, 2, 1), (Bytes { 0, 0, 63, 127, 63, 0, 0 }));
    EXPECT_EQ(BlurLine({ 1, 255 }, 9, 1), (Bytes { 1, 255 }));
}

TEST(BlurLines, GivesTheBytesOfTheDefinition)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    // A fixed seed, so a failing round comes back on the next run.
    std::mt19937 random(1);
    for (int round = 0; round < 80; round++) {
        // Alternates the two implementations. The last round, 79, leaves the switch off.
        g_withoutAvx2 = round % 2 == 0;
        const int length = 1 + int(random() % 300);
        // Up to 37 lines, so a full group of 32 byte rows may be followed by a short one, and
        // columns may spill into the second 32 bytes.
        const int lines = 1 + int(random() % 37);
        const int hundredths = int(random() % 30000);
        const double width
            = round % 3 ? hundredths / 100.0 : hundredths / 100; // whole ones are summed in their own way
        const int passes = 1 + int(random() % 3);
        SCOPED_TRACE(testing::Message() << length << "x" << lines << " width " << width << " passes " << passes);
        const Bytes samples = RandomBytes(random, length * lines * 4);
        const LineBlurCase c = { length, lines, std::min(width, length * 0.5), passes };
        const Bytes rows = BlurAll<uint8_t>(c, samples), pixels = BlurAll<uint32_t>(c, samples);
        Bytes columns = samples; // as many as there are lines, one byte after another
        std::vector<uint8_t*> places;
        for (int i = 0; i < length; i++)
            places.push_back(&columns[size_t(i * lines)]);
        LineBlur(c.width, passes, length).BlurColumns(places.data(), lines);
        for (int j = 0; j < lines; j++) {
            Bytes line, channel, column;
            for (int i = 0; i < length; i++) {
                line.push_back(samples[size_t(j * length + i)]);
                // One byte of each pixel stands for the other three, which pass through the same
                // lanes.
                channel.push_back(samples[size_t(j * length + i) * 4 + 2]);
                column.push_back(samples[size_t(i * lines + j)]);
            }
            line = BlurPlainly(line, width, passes);
            channel = BlurPlainly(channel, width, passes);
            column = BlurPlainly(column, width, passes);
            for (int i = 0; i < length; i++) {
                ASSERT_EQ(rows[size_t(j * length + i)], line[size_t(i)]);
                ASSERT_EQ(pixels[size_t(j * length + i) * 4 + 2], channel[size_t(i)]);
                ASSERT_EQ(columns[size_t(i * lines + j)], column[size_t(i)]);
            }
        }
    }
}

} // namespace
