/*
 * Builds small PNG, GIF and JPEG XR files in memory, decodes them and compares the pixels with
 * values known beforehand or with another way of decoding. Chunk and Png write PNG files with
 * correct lengths and checksums, JxrFile wraps a codestream in its container, and Decode turns any
 * of the decoders into a list of pixels that is empty on failure. Some tests then damage the bytes
 * to see that a decoder stops in time. Others run the fast row routines against their plain twins
 * on random input, with a fixed seed so that a failure repeats.
 */
#include "codecs/jxr/JxrTestStream.h"
#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "raster/images/GifDecoder.h"
#include "raster/images/JxrImageDecoder.h"
#include "raster/images/PngDecoder.h"
#include "raster/images/PngFilters.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>
#include <vector>
#include <zlib.h>

namespace {

using Bytes = std::vector<uint8_t>;
using Pixels = std::vector<uint32_t>;

// Highest byte first: 300 becomes 0, 0, 1, 44.
void AddBig32(Bytes& out, uint32_t value)
{
    for (int shift = 24; shift >= 0; shift -= 8)
        out.push_back(uint8_t(value >> shift));
}

Bytes Chunk(const std::string& type, const Bytes& data)
{
    Bytes out;
    AddBig32(out, uint32_t(data.size()));
    out.insert(out.end(), type.begin(), type.end());
    out.insert(out.end(), data.begin(), data.end());
    // The checksum covers type and data but not the length, hence the 4 bytes skipped; the length
    // counts the data alone.
    AddBig32(out, uint32_t(crc32(0, out.data() + 4, uInt(out.size() - 4))));
    return out;
}

// An aggregate, so a test case lists the first members in order and leaves the rest to their
// defaults. Nothing is checked, which lets tests describe impossible images.
struct Png {
    int width, height, depth, colorType;
    Bytes rows;      // with their filters
    Bytes more = {}; // chunks before the pixels
    int interlace = 0;
    size_t piece = SIZE_MAX; // how much of the pixels lies in one chunk
    Bytes behind = {};       // chunks behind them

    Bytes Write() const
    {
        Bytes header;
        AddBig32(header, uint32_t(width));
        AddBig32(header, uint32_t(height));
        header.insert(header.end(), { uint8_t(depth), uint8_t(colorType), 0, 0, uint8_t(interlace) });
        // Room for the worst case; the real length is known only after compressing.
        Bytes packed(compressBound(rows.size()));
        uLongf length = packed.size();
        compress(packed.data(), &length, rows.data(), rows.size());
        packed.resize(length);
        Bytes out = { 0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n' };
        const auto add = [&out](const Bytes& part) { out.insert(out.end(), part.begin(), part.end()); };
        add(Chunk("IHDR", header));
        add(more);
        // Stepping by what is left at most keeps i from overflowing when piece is SIZE_MAX. With
        // pieces of 1777, 4000 bytes become 1777, 1777 and 446.
        for (size_t i = 0; i < packed.size(); i += std::min(piece, packed.size() - i))
            add(Chunk("IDAT", Bytes(packed.data() + i, packed.data() + i + std::min(piece, packed.size() - i))));
        add(behind);
        add(Chunk("IEND", {}));
        return out;
    }
};

template <class Decoder> Pixels Decode(Decoder decoder)
{
    // These tests have no fixture that sets up the heap, so the first call does it for the whole
    // program.
    if (!PageHeap::Get())
        PageHeap::Create();
    BitmapImage image;
    Pixels out;
    // ReadHeader must come before Decode. Either failure gives an empty list, which is what tests
    // of refused files expect.
    if (!decoder.ReadHeader() || !decoder.Decode(image))
        return out;
    for (int i = 0; i < image.width * image.height; i++)
        out.push_back(image.GetPixel(i % image.width, i / image.width));
    return out;
}

TEST(PngDecoder, ReadsEveryKindOfPixel)
{
    // The rows of "filters" use filters 1 to 4 in turn, then an unknown one whose bytes count as
    // they stand. Row one is 10 and 10 + 5 = 15, row two adds the row above: 11 and 16. Row three
    // adds the rounded-down mean of left and above: 10 + 5 = 15, then 10 + 15 = 25. In
    // "interlaced" only four of the seven passes have pixels, and the others leave no rows, so 3
    // comes before 2.
    const struct {
        const char* name;
        Png png;
        // Alpha is the top byte, then red, green and blue, already multiplied by alpha: 255 * 128
        // >> 8 = 127, or 0x7f. An empty list means that the file is refused.
        Pixels pixels;
    } cases[] = {
        { "filters", { 2, 5, 8, 0, { 1, 10, 5, 2, 1, 1, 3, 10, 10, 4, 1, 1, 5, 7, 8 } },
            { 0xff0a0a0a, 0xff0f0f0f, 0xff0b0b0b, 0xff101010, 0xff0f0f0f, 0xff191919, 0xff101010, 0xff1a1a1a,
                0xff070707, 0xff080808 } },
        { "1 bit", { 10, 1, 1, 0, { 0, 0x81, 0x40 } },
            { ~0u, 0xff000000, 0xff000000, 0xff000000, 0xff000000, 0xff000000, 0xff000000, ~0u, 0xff000000, ~0u } },
        { "half transparent", { 1, 1, 8, 6, { 0, 255, 0, 0, 128 } }, { 0x807f0000 } },
        { "16 bits", { 1, 1, 16, 2, { 0, 0x12, 9, 0x34, 9, 0x56, 9 } }, { 0xff123456 } },
        { "colour key", { 2, 1, 8, 2, { 0, 0, 0, 0, 1, 2, 3 }, Chunk("tRNS", { 0, 0, 0, 0, 0, 0 }) },
            { 0, 0xff010203 } },
        { "interlaced", { 3, 2, 8, 0, { 0, 1, 0, 3, 0, 2, 0, 4, 5, 6 }, {}, 1 },
            { 0xff010101, 0xff020202, 0xff030303, 0xff040404, 0xff050505, 0xff060606 } },
        { "palette", { 2, 1, 4, 3, { 0, 0x10 }, Chunk("PLTE", { 1, 2, 3, 4, 5, 6 }) }, { 0xff040506, 0xff010203 } },
        { "no palette", { 2, 1, 4, 3, { 0, 0x10 } }, {} },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Bytes file = c.png.Write();
        EXPECT_EQ(Decode(PngDecoder(file.data(), int(file.size()), 13)), c.pixels);
    }
}

TEST(PngDecoder, CorrectsGamma)
{
    // In units of 1/100000: 0xb18f is 45455, about 1 / 2.2, and 0x186a0 is 100000, so linear
    // samples. Linear 64 becomes 255 * (64 / 255) ^ (1 / 2.2) = 136, or 0x88. With version 12
    // plain samples come out one lower, 63 and 254.
    const Bytes plain = Chunk("gAMA", { 0, 0, 0xb1, 0x8f }), linear = Chunk("gAMA", { 0, 1, 0x86, 0xa0 });
    // Here the gamma chunk lies behind the pixels.
    const Png key = { 2, 1, 8, 0, { 0, 64, 255 }, Chunk("tRNS", { 0, 64 }), 0, SIZE_MAX, linear };
    const struct {
        Png png;
        int swfVersion;
        Pixels pixels;
    } cases[] = {
        { { 2, 1, 8, 0, { 0, 64, 255 }, plain }, 12, { 0xff3f3f3f, 0xfffefefe } },
        { { 2, 1, 8, 0, { 0, 64, 255 }, plain }, 13, { 0xff404040, 0xffffffff } },
        { { 2, 1, 8, 0, { 0, 64, 255 }, linear }, 13, { 0xff888888, 0xffffffff } },
        { key, 13, { 0, 0xffffffff } }, // the key is compared first
    };
    for (const auto& c : cases) {
        const Bytes file = c.png.Write();
        EXPECT_EQ(Decode(PngDecoder(file.data(), int(file.size()), c.swfVersion)), c.pixels);
    }
}

// A few rows at a time, unless something behind them counts for all.
TEST(PngDecoder, DecodesInPartsAsAtOnce)
{
    constexpr int kWidth = 300, kHeight = 200, kRow = kWidth * 4 + 1;
    std::mt19937 random(1);
    // A row is 1201 bytes, its filter and 300 pixels of 4. Random bytes hardly compress, so the
    // pixels spread over well over a hundred chunks of 1777.
    Png png = { kWidth, kHeight, 8, 6, Bytes(size_t(kRow * kHeight)) };
    std::generate(png.rows.begin(), png.rows.end(), [&] { return uint8_t(random()); });
    // The first byte of each row must be a real filter, so the random one gives way to 0 to 4 in
    // turn.
    for (size_t row = 0; row < kHeight; row++)
        png.rows[row * kRow] = uint8_t(row % 5);
    png.piece = 1777;
    const Bytes file = png.Write();
    const Pixels pixels = Decode(PngDecoder(file.data(), int(file.size()), 13));
    EXPECT_EQ(pixels.size(), size_t(kWidth * kHeight));
    png.behind = Chunk("gAMA", { 0, 0, 0xb1, 0x8f }); // changes nothing
    const Bytes atOnce = png.Write();
    EXPECT_EQ(Decode(PngDecoder(atOnce.data(), int(atOnce.size()), 13)), pixels);

    // A damaged chunk ends the file; what it held is transparent.
    Bytes damaged = file;
    // One flipped bit in the middle is enough for the checksum to fail.
    damaged[file.size() / 2] ^= 1;
    const Pixels part = Decode(PngDecoder(damaged.data(), int(damaged.size()), 13));
    ASSERT_EQ(part.size(), pixels.size());
    // The damaged chunk starts less than 1800 bytes before the middle, so the first third is
    // certainly intact. The image keeps its full size.
    EXPECT_TRUE(std::equal(part.begin(), part.begin() + kWidth * kHeight / 3, pixels.begin()));
    EXPECT_EQ(part.back(), 0u);
}

TEST(PngDecoder, UndoesFiltersFastAndPlain)
{
    std::mt19937 random(1);
    for (int i = 0; i < 400; i++) {
        const int step = 1 + i % 8;
        // A whole number of pixels, 0 among them. The extra byte in the vectors gives data()
        // something to point at even then.
        const int count = int(random() % 60) / step * step;
        Bytes up(size_t(count) + 1), row(size_t(count) + 1);
        for (Bytes* bytes : { &up, &row })
            std::generate(bytes->begin(), bytes->end(), [&] { return uint8_t(random() % 3 ? random() : 0); });
        Bytes plain = row;
        // 5 is no known filter, and both versions must treat it alike.
        const int filter = int(random() % 6);
        // Every ninth row has none above it, like the first row of an image.
        const uint8_t* above = i % 9 ? up.data() : nullptr;
        UndoPngFilter(filter, row.data(), above, count, step);
        UndoPngFilterPlain(filter, plain.data(), above, count, step);
        ASSERT_EQ(row, plain) << "filter " << filter << ", " << step << " bytes a pixel";
    }
}

TEST(PngDecoder, ConvertsFastAndPlain)
{
    std::mt19937 random(1);
    // An odd length leaves a few pixels over for routines that take several at a time.
    Pixels fast(4099);
    for (uint32_t& pixel : fast)
        pixel = random() % 4 ? uint32_t(random()) : uint32_t(random()) | 0xff000000;
    Pixels plain = fast;
    PremultiplyPngRow(fast.data(), int(fast.size()));
    PremultiplyPngRowPlain(plain.data(), int(plain.size()));
    EXPECT_EQ(fast, plain);

    // Any bytes will do as input here, so the pixels from above serve again.
    const auto* bytes = reinterpret_cast<const uint8_t*>(plain.data());
    Pixels converted(plain.size()), convertedPlain(plain.size());
    ConvertRgbaRow(bytes, converted.data(), int(plain.size()));
    ConvertRgbaRowPlain(bytes, convertedPlain.data(), int(plain.size()));
    EXPECT_EQ(converted, convertedPlain);
}

// Each chunk in turn says that it is longer than the file.
TEST(PngDecoder, StaysInsideTheFile)
{
    const Png png = { 2, 1, 8, 3, { 0, 0, 1 }, Chunk("PLTE", { 9, 9, 9, 8, 8, 8 }), 0, SIZE_MAX, Chunk("tEXt", { 1 }) };
    const Bytes whole = png.Write();
    ASSERT_EQ(Decode(PngDecoder(whole.data(), int(whole.size()), 13)).size(), 2u);
    // Starts behind the signature of 8 bytes. Positions and lengths come from the intact file, as
    // the copies are damaged.
    for (size_t chunk = 8; chunk < whole.size();) {
        const size_t length = size_t(whole[chunk + 2] << 8 | whole[chunk + 3]);
        for (const uint8_t high : { 0x00, 0x7f, 0xff }) {
            // A block of exactly the file's size, so that reading on leaves the allocation.
            const std::unique_ptr<uint8_t[]> file(new uint8_t[whole.size()]); // no byte more
            std::copy(whole.begin(), whole.end(), file.get());
            file[chunk] = high;
            // The lengths claimed are about 16 million, nearly the largest int, and one that is
            // negative as an int.
            file[chunk + 1] = file[chunk + 2] = 0xff;
            // Damage to a late chunk may still leave both pixels, so only more than 2 would be
            // wrong.
            EXPECT_LE(Decode(PngDecoder(file.get(), int(whole.size()), 13)).size(), 2u);
        }
        // Length, type and checksum take 4 bytes each.
        chunk += 12 + length;
    }
}

TEST(PngDecoder, RefusesTooLargeImages)
{
    // At 4 bytes a pixel this would be nearly 2^64 bytes. The header alone must be enough to
    // refuse it, as there are no rows.
    const Bytes file = Png { 0x7fffffff, 0x7fffffff, 8, 6, {} }.Write();
    EXPECT_FALSE(PngDecoder(file.data(), int(file.size()), 13).ReadHeader());
}

TEST(GifDecoder, ShowsTheFirstImageOnItsScreen)
{
    // Colours 0 red, 1 green; the image of 2 x 2 leaves the screen on the right.
    Bytes file = { 'G', 'I', 'F', '8', '9', 'a', 2, 0, 2, 0, 0x80, 0, 0, 255, 0, 0, 0, 255, 0, //
        0x21, 0xf9, 4, 1, 0, 0, 0, 0,                                                          //
        0x2c, 1, 0, 0, 0, 2, 0, 2, 0, 0,                                                       //
        2, 3, 0x0c, 0x10, 0x05, 0 };                                                           // clear, 1, 0, 0, 1, end
    // The codes draw 1, 0 and 0, 1, but only the left column is on the screen, at x = 1. Red is
    // the transparent colour and shows as 0, as does the background.
    EXPECT_EQ(Decode(GifDecoder(file.data(), int(file.size()))), (Pixels { 0, 0xff00ff00, 0, 0 }));
    // Drops the 6 bytes of codes. In the new ones 7 comes while the next free entry is 6, so entry
    // 7 later gets itself as its prefix. The four pixels 1, 1, 1, 0 are complete before that entry
    // is used.
    Bytes endless(file.begin(), file.end() - 6);
    endless.insert(endless.end(), { 2, 2, 0xcc, 0x71, 0 }); // clear, 1, 7, 0, 7: a string that begins with itself
    EXPECT_EQ(Decode(GifDecoder(endless.data(), int(endless.size()))), (Pixels { 0, 0xff00ff00, 0, 0xff00ff00 }))
        << "what comes behind the last pixel isn't read";
    // The height's low byte. A third row needs the last code, whose string never ends, so decoding
    // fails.
    endless[34] = 3; // rows
    EXPECT_EQ(Decode(GifDecoder(endless.data(), int(endless.size()))), Pixels());
    file[21] = 5; // a control block of the wrong size
    EXPECT_EQ(Decode(GifDecoder(file.data(), int(file.size()))), Pixels());
}

// A file with one image of 16 x 16 pixels.
Bytes JxrFile(int format, const Bytes& codestream)
{
    // 8 bytes of header, 2 for the number of entries, 5 entries of 12 and 4 for the next directory
    // make 74. There lie the 16 bytes that name the pixel format, and the codestream follows at
    // 90.
    const uint32_t name = 8 + 2 + 5 * 12 + 4;
    // Each entry is a tag, a type, a count and a value or position.
    const uint32_t entries[5][4] = { { 0xbc01, 1, 16, name }, { 0xbc80, 4, 1, 16 }, { 0xbc81, 4, 1, 16 },
        { 0xbcc0, 4, 1, name + 16 }, { 0xbcc1, 4, 1, uint32_t(codestream.size()) } };
    Bytes file = { 'I', 'I', 0xbc, 1, 8, 0, 0, 0, 5, 0 };
    const auto add = [&file](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; i++)
            file.push_back(uint8_t(value >> 8 * i));
    };
    for (const auto& entry : entries) {
        add(entry[0], 2);
        add(entry[1], 2);
        add(entry[2], 4);
        add(entry[3], 4);
    }
    // No directory follows.
    add(0, 4);
    // The formats share 15 bytes here; the last one tells them apart.
    file.insert(file.end(),
        { 0x24, 0xc3, 0xdd, 0x6f, 0x03, 0x4e, 0xfe, 0x4b, 0xb1, 0x85, 0x3d, 0x77, 0x76, 0x8d, 0xc9,
            kJxrPixelFormats[format].id });
    file.insert(file.end(), codestream.begin(), codestream.end());
    return file;
}

TEST(JxrImageDecoder, PremultipliesColours)
{
    // Indices into kJxrPixelFormats.
    constexpr int kGrey8 = 48, kRgba32 = 11;
    TestBits grey = JxrTestImageHeader({});
    JxrTestPlaneHeader(grey, kJxrGrey, kJxrDcOnly);
    grey.Add(0, 16).Add(1, 32);
    // The level of the whole block: 16 * 20 stands for 20 above the middle, 128 + 20 = 148 or
    // 0x94.
    JxrTestDc(grey, 16 * 20);
    Bytes file = JxrFile(kGrey8, grey.PadTo(grey.Count() + 64).PadToByte().Bytes());
    EXPECT_EQ(Decode(JxrImageDecoder(file.data(), int(file.size()), 13)), Pixels(256, 0xff949494));

    TestBits color = JxrTestImageHeader({ .colour = kJxrRgb, .hasAlpha = true });
    JxrTestPlaneHeader(color, kJxrYuv444, kJxrDcOnly);
    // Alpha is a plane of its own, with a grey header behind that of the colours. Its level also
    // comes last: 128 - 28 = 100.
    JxrTestPlaneHeader(color, kJxrGrey, kJxrDcOnly);
    color.Add(0, 16).Add(1, 32);
    color.AddCode(0b110).Add(160, 8).Add(0, 1).Add(48, 8).Add(1, 1).Add(64, 8).Add(0, 1);
    JxrTestDc(color, -16 * 28);
    file = JxrFile(kRgba32, color.PadTo(color.Count() + 64).PadToByte().Bytes());
    // 138, 137, 142 with an alpha of 100.
    EXPECT_EQ(Decode(JxrImageDecoder(file.data(), int(file.size()), 13)), Pixels(256, 0x64353537));
}

} // namespace
