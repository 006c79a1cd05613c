#include "gpu3d/CompressedTexture.h"
#include "tools/testkit/HeapTest.h"

#include <cstring>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

class CompressedTextures : public HeapTest { };

Bytes Container(uint8_t kind, uint8_t widthLog, uint8_t heightLog, uint8_t levels, const std::vector<Bytes>& parts)
{
    Bytes bytes = { 'Z', 'Q', 'X', 0, 0, 0, kind, widthLog, heightLog, levels };
    for (const Bytes& part : parts) {
        bytes.insert(bytes.end(), { 0, 0, uint8_t(part.size()) });
        bytes.insert(bytes.end(), part.begin(), part.end());
    }
    bytes[5] = uint8_t(bytes.size() - CompressedTexture::kPrefixSize);
    return bytes;
}

uint32_t PixelAt(const CompressedTexture& texture, uint32_t x, uint32_t y)
{
    uint32_t pixel;
    memcpy(&pixel, texture.Level(0, 0) + (y * texture.Width() + x) * 4, 4);
    return pixel;
}

TEST_F(CompressedTextures, UnpackBlocks)
{
    constexpr uint8_t kBlocks = 3;
    const struct {
        const char* name;
        Bytes block;
        uint32_t topLeft, topRight, bottomLeft;
    } cases[] = {
        // Colours of 4 bits: 0xff0000 left and 0x0000ff right, each 2 brighter.
        { "side by side", { 0xf0, 0, 0x0f, 0, 0, 0, 0, 0 }, 0xffff0202, 0xff0202ff, 0xffff0202 },
        { "one above the other", { 0xf0, 0, 0x0f, 1, 0, 0, 0, 0 }, 0xffff0202, 0xffff0202, 0xff0202ff },
        // 16 of 31, and one less.
        { "a difference", { 0x87, 0x87, 0x87, 2, 0, 0, 0, 0 }, 0xff868686, 0xff7d7d7d, 0xff868686 },
        // The first pixel takes the larger step down.
        { "steps", { 0x88, 0x88, 0x88, 0x20, 0, 1, 0, 1 }, 0xff777777, 0xff8a8a8a, 0xff8d8d8d },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Bytes bytes = Container(kBlocks, 2, 2, 1, { {}, {}, c.block });
        CompressedTexture texture(bytes);
        ASSERT_TRUE(texture.Decode());
        EXPECT_TRUE(texture.HasBlocks() && !texture.IsCube());
        EXPECT_EQ(PixelAt(texture, 0, 0), c.topLeft);
        EXPECT_EQ(PixelAt(texture, 3, 0), c.topRight);
        EXPECT_EQ(PixelAt(texture, 0, 3), c.bottomLeft);
    }
}

TEST_F(CompressedTextures, RefuseWhatIsNotWhole)
{
    const Bytes block(8);
    const struct {
        const char* name;
        Bytes bytes;
    } cases[] = {
        { "nothing", {} },
        { "a prefix", { 'Z', 'Q', 'X', 0, 0, 0 } },
        { "a kind that isn't one", Container(4, 2, 2, 1, { {}, {}, block }) },
        { "too wide", Container(3, 12, 2, 1, { {}, {}, block }) },
        { "no levels", Container(3, 2, 2, 0, { {}, {}, block }) },
        { "more levels than sizes",
            Container(3, 2, 2, 4, { {}, {}, block, {}, {}, block, {}, {}, block, {}, {}, block }) },
        { "a single wide level of blocks", Container(3, 11, 0, 1, { {}, {}, block }) },
        { "a missing level", Container(3, 2, 2, 2, { {}, {}, block }) },
        { "too few blocks", Container(3, 3, 2, 1, { {}, {}, block }) },
        { "five sides missing", Container(0x83, 2, 2, 1, { {}, {}, block }) },
        { "no image", Container(0, 2, 2, 1, { block }) },
        { "no packed data", Container(2, 2, 2, 1, { {}, {}, {}, {}, {}, block, block, block }) },
    };
    for (const auto& c : cases)
        EXPECT_FALSE(CompressedTexture(c.bytes).Decode()) << c.name;
}

} // namespace
