/*
 * Checks the row pipeline and the output stage against calculations made here. Analyse runs the
 * decoder's stages backwards over a random image and stores the coefficients in a plane, and
 * JxrRowPipeline::Step then has to bring the same samples back. The output tests do without the
 * pipeline: they write samples straight into a plane, run Format and Write, and compare with a
 * table of values or with a second way of blending chroma.
 */
#include "codecs/jxr/JxrRowPipeline.h"
#include "codecs/jxr/JxrOutput.h"
#include "codecs/jxr/JxrTestAnalysis.h"
#include "memory/PageHeap.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <random>

using namespace JxrTestAnalysis;

namespace {

constexpr int kColumns = 4; // of macroblocks
constexpr int kRows = 5;

// Describes an image of a single tile; a test that wants edges between tiles replaces the starts.
// The page heap is created here because each test makes its header before it allocates a plane.
JxrImageHeader MakeHeader(int columns, int rows, int overlap = 0, bool hasHardTiles = false)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    JxrImageHeader header {};
    header.overlap = overlap;
    header.hasHardTiles = hasHardTiles;
    header.extendedWidth = uint32_t(columns) * 16;
    header.extendedHeight = uint32_t(rows) * 16;
    header.columns.starts = { 0, columns };
    header.rows.starts = { 0, rows };
    return header;
}

// Samples of a channel, or the first values of its blocks.
struct Raster {
    Raster(int newWidth, int newHeight)
        : width(newWidth)
        , height(newHeight)
        , values(size_t(newWidth * newHeight))
    {
    }
    // At doesn't check its arguments, so the overlaps ask this first wherever a point may lie on
    // the outer edge.
    bool Holds(int x, int y) const { return x >= 0 && x < width && y >= 0 && y < height; }
    int32_t& At(int x, int y) { return values[size_t(y * width + x)]; }

    const int width;
    const int height;
    std::vector<int32_t> values;
};

// Whether a hard edge lies above a row, or left of a column.
using IsHard = std::function<bool(int)>;

// Blocks of 4x4 overlap around each point where four of them meet.
void Overlap(Raster& raster, const IsHard& isHardAcross, const IsHard& isHardDown)
{
    for (int y = 0; y <= raster.height; y += 4) {
        for (int x = 0; x <= raster.width; x += 4) {
            // Filters four samples in a line across an edge. Asking for the first one is enough:
            // the edge they cross is an inner one, so they can miss the raster only sideways, and
            // then all four do.
            const auto line = [&](int fromX, int fromY, int stepX, int stepY) {
                if (raster.Holds(fromX, fromY))
                    ForwardRow(raster.At(fromX, fromY), raster.At(fromX + stepX, fromY + stepY),
                        raster.At(fromX + 2 * stepX, fromY + 2 * stepY),
                        raster.At(fromX + 3 * stepX, fromY + 3 * stepY));
            };
            // Where two hard edges cross, each of the four corners has its 2x2 samples filtered on
            // their own. Around (16, 16) these squares start at 14 or 16 in both directions, so
            // none of them reaches over an edge.
            if (isHardAcross(y) && isHardDown(x)) {
                for (int i = 0; i < 4; i++) {
                    const int left = x - 2 + i % 2 * 2;
                    const int top = y - 2 + i / 2 * 2;
                    if (raster.Holds(left, top))
                        ForwardRow(raster.At(left, top), raster.At(left + 1, top), raster.At(left, top + 1),
                            raster.At(left + 1, top + 1));
                }
            } else if (isHardAcross(y)) {
                // The filter runs along the hard edge instead of over it: two lines above and two
                // below, each from x - 2 to x + 1.
                for (int i = -2; i < 2; i++)
                    line(x - 2, y + i, 1, 0);
            } else if (isHardDown(x)) {
                for (int i = -2; i < 2; i++)
                    line(x + i, y - 2, 0, 1);
            } else {
                int32_t square[16];
                // No test with Holds is needed, since the outer edges count as hard and this point
                // therefore lies inside, with all its 16 samples.
                for (int i = 0; i < 16; i++)
                    square[i] = raster.At(x - 2 + i % 4, y - 2 + i / 4);
                ForwardSquare(square);
                for (int i = 0; i < 16; i++)
                    raster.At(x - 2 + i % 4, y - 2 + i / 4) = square[i];
            }
        }
    }
}

// The same for blocks of 2x2.
void OverlapSmall(Raster& raster, const IsHard& isHardAcross, const IsHard& isHardDown)
{
    for (int y = 0; y <= raster.height; y += 2) {
        for (int x = 0; x <= raster.width; x += 2) {
            // Hard edges part each of the four values here from the other three, so there is no
            // pair to filter.
            if (isHardAcross(y) && isHardDown(x))
                continue;
            // With the case of two hard edges gone, at most one of this loop and the next one
            // runs.
            for (int i = -1; isHardAcross(y) && i < 1; i++) {
                if (raster.Holds(x, y + i))
                    ForwardPair(raster.At(x - 1, y + i), raster.At(x, y + i));
            }
            for (int i = -1; isHardDown(x) && i < 1; i++) {
                if (raster.Holds(x + i, y))
                    ForwardPair(raster.At(x + i, y - 1), raster.At(x + i, y));
            }
            if (!isHardAcross(y) && !isHardDown(x))
                ForwardSmallSquare(raster.At(x - 1, y - 1), raster.At(x, y - 1), raster.At(x - 1, y), raster.At(x, y));
        }
    }
}

// What the low-pass transform makes of a macroblock's first values.
void TransformFirstValues(int32_t* values, int count)
{
    if (count == 16) {
        Forward4x4(values);
        return;
    }
    Turn(values[0], values[1], values[2], values[3]);
    if (count == 8) {
        Turn(values[4], values[5], values[6], values[7]);
        // Joins the two groups of 2x2 by a difference and a rounded mean: 10 and 17 become 7 and
        // 10 + (8 >> 1) = 14. Nothing is lost, as 14 - 4 gives 10 again and 10 + 7 gives 17.
        values[4] -= values[0];
        values[0] += (values[4] + 1) >> 1;
    }
}

// Codes a channel into the plane's macroblocks.
void Analyse(const JxrImageHeader& header, JxrPlane& plane, int channel, Raster samples)
{
    const int columns = plane.BlockColumns(channel);
    const int rows = plane.BlockRows(channel);
    // Makes a test for positions in samples or blocks, where size is the extent of a macroblock in
    // that unit. The remainder comes before the division: with a size of 16, position 20 would
    // otherwise give 1 and pass for a tile that starts there. The result refers to header and
    // starts, which have to outlive it.
    const auto hardAt = [&](const std::vector<int>& starts, int size) -> IsHard {
        return [&header, &starts, size](int position) {
            return position == 0 || position == starts.back() * size
                || (header.hasHardTiles && position % size == 0
                    && std::binary_search(starts.begin(), starts.end(), position / size));
        };
    };
    if (header.overlap >= 1)
        Overlap(samples, hardAt(header.rows.starts, rows * 4), hardAt(header.columns.starts, columns * 4));

    Raster firstValues(samples.width / 4, samples.height / 4);
    // With 4 block columns and rows, block (5, 2) lies in macroblock column 1 of row 0, as block 2
    // * 4 + 1 = 9.
    const auto valuesOf = [&](int blockX, int blockY) {
        return plane.At(channel, blockX / columns, blockY / rows).values
            + (blockY % rows * columns + blockX % columns) * 16;
    };
    for (int y = 0; y < firstValues.height; y++) {
        for (int x = 0; x < firstValues.width; x++) {
            int32_t* const values = valuesOf(x, y);
            for (int i = 0; i < 16; i++)
                values[i] = samples.At(x * 4 + i % 4, y * 4 + i / 4);
            Forward4x4(values);
            // What the plane holds in values[0] is provisional. The last loop replaces it once the
            // first values have been overlapped and transformed among themselves.
            firstValues.At(x, y) = values[0];
        }
    }
    // Small chroma has two block columns a macroblock, so its first values overlap in groups of
    // 2x2 instead of 4x4.
    if (header.overlap >= 2) {
        (columns == 4 ? Overlap : OverlapSmall)(
            firstValues, hardAt(header.rows.starts, rows), hardAt(header.columns.starts, columns));
    }
    for (int row = 0; row < header.MacroblockRows(); row++) {
        for (int column = 0; column < header.MacroblockColumns(); column++) {
            int32_t values[16];
            const int count = columns * rows;
            for (int i = 0; i < count; i++)
                values[i] = firstValues.At(column * columns + i % columns, row * rows + i / columns);
            TransformFirstValues(values, count);
            for (int i = 0; i < count; i++)
                plane.At(channel, column, row).values[i * 16] = values[i];
        }
    }
}

} // namespace

// Whatever overlaps with what: with steps of 1 the image comes back to the last bit.
TEST(JxrRowPipeline, GivesTheCodedImageBack)
{
    // The fixed seed gives the same images in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const int colour : { kJxrGrey, kJxrYuv444, kJxrYuv422, kJxrYuv420 }) {
        for (int overlap = 0; overlap < 3; overlap++) {
            for (const bool hasHardTiles : { false, true }) {
                SCOPED_TRACE(testing::Message() << colour << " overlap " << overlap << " hard tiles " << hasHardTiles);
                JxrImageHeader header = MakeHeader(kColumns, kRows, overlap, hasHardTiles);
                // Adds tile edges after column 1 and row 2. They affect the overlap only in the
                // runs with hard tiles; in the others the image must come back just the same.
                header.columns.starts = { 0, 1, kColumns };
                header.rows.starts = { 0, 2, kRows };
                JxrPlane plane;
                plane.colour = uint8_t(colour);
                plane.channels = colour == kJxrGrey ? 1 : 3;
                // Macroblocks start out zero-filled, so their quantisers are 0 and JxrStepSize
                // gives 1. The plane keeps all the rows at once because Analyse fills it
                // completely before the first Step.
                ASSERT_EQ(plane.Allocate(kColumns, kRows), kJxrOk);
                std::vector<Raster> images;
                for (int channel = 0; channel < plane.channels; channel++) {
                    Raster image(kColumns * plane.BlockColumns(channel) * 4, kRows * plane.BlockRows(channel) * 4);
                    for (int32_t& value : image.values)
                        value = int32_t(random() % 256) - 128;
                    Analyse(header, plane, channel, image);
                    images.push_back(image);
                }

                JxrRowPipeline pipeline(header, plane, 0, kRows);
                int expectedRow = 0;
                // Row 0 is ready at step 3 and row 4 at step 7. The last three steps have no
                // decoded row of their own and just push the remaining ones through.
                for (int step = 0; step < kRows + 3; step++) {
                    const int row = pipeline.Step(step);
                    ASSERT_EQ(row, step < 3 ? -1 : expectedRow);
                    if (row < 0)
                        continue;
                    expectedRow++;
                    for (int channel = 0; channel < plane.channels; channel++) {
                        const int columns = plane.BlockColumns(channel);
                        const int height = plane.BlockRows(channel) * 4;
                        // Compares a row as soon as Step hands it out, since that is when a caller
                        // may use it; a later step would be too late to finish it.
                        for (int i = 0; i < images[size_t(channel)].width * height; i++) {
                            const int x = i % images[size_t(channel)].width;
                            const int y = i / images[size_t(channel)].width;
                            // Here y counts from the top of the row. With 4 block columns, x = 21
                            // and y = 6 mean macroblock column 1, block 1 * 4 + 1 = 5 and value 5
                            // * 16 + 2 * 4 + 1 = 89.
                            const int block = y / 4 * columns + x / 4 % columns;
                            ASSERT_EQ(plane.At(channel, x / 4 / columns, row).values[block * 16 + y % 4 * 4 + x % 4],
                                images[size_t(channel)].At(x, row * height + y))
                                << "channel " << channel << " row " << row << " at " << x << "," << y;
                        }
                    }
                }
                EXPECT_EQ(expectedRow, kRows);
            }
        }
    }
}

TEST(JxrOutput, FormatsSamples)
{
    // The samples are one a channel, and their number sets the channels of the plane. A scaled 4
    // for one bit gives (4 + 4) >> 3 = 1, but 3 gives 7 >> 3 = 0. For signed words, -20000 * 2
    // leaves the range and is clipped to -32768. Ink as it is skips the colour conversion and has
    // 128 added to all four channels.
    const struct {
        const char* what;
        JxrBitDepth depth;
        JxrColourFormat colour;
        int planeColour;
        bool isScaled;
        int shiftBits;
        std::vector<int32_t> samples;
        std::vector<int32_t> expected;
    } cases[] = {
        { "lowest byte", kJxrBits8, kJxrGrey, kJxrGrey, true, 0, { -1024 }, { 0 } },
        { "highest byte", kJxrBits8, kJxrGrey, kJxrGrey, true, 0, { 1016 }, { 255 } },
        { "above it", kJxrBits8, kJxrGrey, kJxrGrey, true, 0, { 1024 }, { 255 } },
        { "one bit", kJxrBit1White, kJxrGrey, kJxrGrey, true, 0, { 4 }, { 1 } },
        { "one bit, black", kJxrBit1Black, kJxrGrey, kJxrGrey, true, 0, { 3 }, { 0 } },
        { "shifted words", kJxrBits16, kJxrGrey, kJxrGrey, false, 4, { 100 }, { 34368 } },
        { "rounded words", kJxrBits16, kJxrGrey, kJxrGrey, true, 0, { 4 }, { 32769 } },
        { "signed words", kJxrBits16Signed, kJxrGrey, kJxrGrey, false, 1, { -20000 }, { -32768 } },
        { "32 bits", kJxrBits32Signed, kJxrGrey, kJxrGrey, false, 8, { -3 }, { -768 } },
        { "halves", kJxrHalf, kJxrGrey, kJxrGrey, false, 0, { -5 }, { 0x8005 } },
        { "5 bits", kJxrBits5, kJxrRgb, kJxrNComponent, false, 0, { -17, 0, 15 }, { 0, 16, 31 } },
        { "5, 6 and 5 bits", kJxrBits565, kJxrRgb, kJxrNComponent, false, 0, { 1, 1, 40 }, { 16, 33, 31 } },
        { "10 bits", kJxrBits10, kJxrRgb, kJxrNComponent, false, 0, { -512, 1, 600 }, { 0, 513, 1023 } },
        { "a shared exponent", kJxrBits8, kJxrRgbe, kJxrNComponent, false, 0, { 300, 100, 0 }, { 172, 50, 0, 2 } },
        { "ink", kJxrBits8, kJxrCmyk, kJxrCmyk, false, 0, { -64, 6, 9, 100 }, { 203, 193, 194, 4 } },
        { "ink as it is", kJxrBits8, kJxrCmykDirect, kJxrCmyk, false, 0, { -64, 6, 9, 100 }, { 64, 134, 137, 228 } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        JxrImageHeader header = MakeHeader(1, 1);
        header.depth = c.depth;
        header.colour = c.colour;
        JxrPlane plane;
        plane.colour = uint8_t(c.planeColour);
        plane.channels = int(c.samples.size());
        plane.isScaled = c.isScaled;
        plane.shiftBits = uint8_t(c.shiftBits);
        ASSERT_EQ(plane.Allocate(1, 1), kJxrOk);
        // Fills the whole macroblock with one value, so that the first and the last one written
        // must both match.
        for (int channel = 0; channel < plane.channels; channel++)
            std::fill_n(plane.At(channel, 0, 0).values, 256, c.samples[size_t(channel)]);
        JxrOutput output(header, plane, 0, 1);
        ASSERT_EQ(output.Format(0), kJxrOk);
        // With a shared exponent this is 4, one more than the plane has channels.
        ASSERT_EQ(output.Channels(), int(c.expected.size()));
        for (int channel = 0; channel < output.Channels(); channel++) {
            int32_t values[256];
            output.Write(channel, 0, values, 1);
            EXPECT_EQ(values[0], c.expected[size_t(channel)]) << channel;
            EXPECT_EQ(values[255], c.expected[size_t(channel)]) << channel;
        }
    }
    // 13 bits of mantissa, and 4 for an exponent of 0.
    EXPECT_EQ(JxrPackFloat(4 << 13, 13, 4), 0x3F800000);             // 1
    // 9 << 12 is 36864, which splits into exponent 4 and a mantissa of 4096, half of 8192. The
    // exponent becomes 4 + 127 - 4 = 127, and the sign goes into the top bit.
    EXPECT_EQ(JxrPackFloat(-(9 << 12), 13, 4), int32_t(0xBFC00000)); // -1.5
    EXPECT_EQ(JxrPackFloat(1 << 12, 13, 4), 0x3D800000);             // 1/16, too small for a leading 1
    // A bias of 128 is beyond what the function takes, so the number that gave 1 above gives 0.
    EXPECT_EQ(JxrPackFloat(4 << 13, 13, 128), 0);
}

// Compares doubled chroma with a direct calculation from a table, over the seams between
// macroblocks in both directions and at the outer edges.
TEST(JxrOutput, PlacesSmallChroma)
{
    // Parts of the sample before, the same one twice and the one behind, in eighths.
    static constexpr int kParts[8][4] = { { 0, 8, 4, 4 }, { 1, 7, 5, 3 }, { 2, 6, 6, 2 }, { 3, 5, 7, 1 },
        { 4, 4, 8, 0 }, { 0, 8, 4, 4 }, { 0, 8, 4, 4 }, { 0, 8, 4, 4 } };
    // Gives value i of a line twice as long as the one passed in. With a centering of 1, i = 5
    // takes (5 * line[2] + 3 * line[3] + 4) >> 3. Beyond either end the outermost sample is used
    // again.
    const auto place = [](const std::vector<int32_t>& line, int centering, int i) {
        const int last = int(line.size()) - 1;
        const int here = i / 2;
        const int* parts = kParts[centering];
        return i % 2 ? (parts[2] * line[size_t(here)] + parts[3] * line[size_t(std::min(here + 1, last))] + 4) >> 3
                     : (parts[0] * line[size_t(std::max(here - 1, 0))] + parts[1] * line[size_t(here)] + 4) >> 3;
    };
    std::mt19937 random(1);
    for (const int colour : { kJxrYuv422, kJxrYuv420 }) {
        for (int centering = 0; centering < 8; centering++) {
            SCOPED_TRACE(testing::Message() << colour << " centering " << centering);
            JxrImageHeader header = MakeHeader(2, 2);
            // An RGB output isn't planar, so Format doubles the chroma, and 32 signed bits add no
            // offset and don't clip values this small.
            header.colour = kJxrRgb;
            header.depth = kJxrBits32Signed;
            JxrPlane plane;
            plane.colour = uint8_t(colour);
            plane.channels = 3;
            plane.centeringX = uint8_t(centering);
            // Counts against centeringX, so that the two differ in each run of 4:2:0 and taking
            // one for the other would show.
            plane.centeringY = uint8_t(colour == kJxrYuv420 ? 7 - centering : 0);
            ASSERT_EQ(plane.Allocate(2, 2), kJxrOk);
            const int height = plane.BlockRows(1) * 8; // of both rows
            std::vector<std::vector<int32_t>> chroma(size_t(height), std::vector<int32_t>(16));
            for (int i = 0; i < 16 * height; i++) {
                const int x = i % 16;
                const int y = i / 16;
                const int rowHeight = height / 2;
                int32_t* const values = plane.At(1, x / 8, y / rowHeight).values;
                // Goes into the plane and a plain raster alike. x = 13 and y = 5 mean macroblock
                // column 1, block 1 * 2 + 1 = 3 and value 48 + 4 + 1 = 53.
                chroma[size_t(y)][size_t(x)] = values[(y % rowHeight / 4 * 2 + x % 8 / 4) * 16 + y % 4 * 4 + x % 4]
                    = int32_t(random() % 1000);
            }
            JxrOutput output(header, plane, 0, 2);
            for (int row = 0; row < 2; row++) {
                ASSERT_EQ(output.Format(row), kJxrOk);
                for (int column = 0; column < 2; column++) {
                    int32_t red[256], green[256];
                    output.Write(0, column, red, 1);
                    output.Write(1, column, green, 1);
                    for (int i = 0; i < 256; i++) {
                        std::vector<int32_t> line(16);
                        const int y = row * 16 + i / 16;
                        // Blends downwards first and then along the line, in the order Upsample
                        // has. Both steps round, so the other order could give a different last
                        // bit.
                        for (size_t x = 0; x < 16; x++) {
                            std::vector<int32_t> down;
                            for (const auto& chromaLine : chroma)
                                down.push_back(chromaLine[x]);
                            line[x] = colour == kJxrYuv420 ? place(down, plane.centeringY, y) : down[size_t(y)];
                        }
                        // With neither Y nor V the difference of the two is U.
                        ASSERT_EQ(green[i] - red[i], place(line, centering, column * 16 + i % 16)) << row << " " << i;
                    }
                }
            }
        }
    }
}
