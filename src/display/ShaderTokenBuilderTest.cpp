#include "display/ShaderTokenBuilder.h"

#include <gmock/gmock.h>
#include <vector>

namespace {

using testing::ElementsAre;

std::vector<uint32_t> TokensOf(const ShaderTokenBuilder& builder)
{
    return { builder.Tokens(), builder.Tokens() + builder.Count() };
}

TEST(ShaderTokenBuilder, EncodesInstructions)
{
    ShaderTokenBuilder builder;
    builder.Push(0xffff0201);
    builder.nextConstant = 13;
    builder.AppendMov(DestinationRegister({ 0, ShaderRegister::kOutputColor }),
        SourceRegister({ 2, ShaderRegister::kConstant }, kReadW));
    EXPECT_EQ(builder.DefineConstant(1, 0, -0.5f, 2), 13);
    EXPECT_EQ(builder.nextConstant, 14);
    EXPECT_THAT(TokensOf(builder),
        ElementsAre(0xffff0201, 0x05000051, 0xa00f000d, 0x3f800000, 0, 0xbf000000, 0x40000000, 0x02000001, 0x800f0800,
            0xa0ff0002));
}

TEST(ShaderTokenBuilder, ConvertsPackedVideo)
{
    ShaderTokenBuilder builder;
    builder.Push(0xffff0201);
    BuildVideoConversionShader(builder, 0, false, false);
    EXPECT_THAT(TokensOf(builder),
        ElementsAre(0xffff0201, 0x0200001f, 0x90000000, 0xa00f0800, 0x0200001f, 0x80000000, 0xb0030000, 0x0200001f,
            0x80000000, 0xb0030001, 0x03000042, 0x800f0000, 0xb0e40000, 0xa0e40800));
}

TEST(ShaderTokenBuilder, GrowsWithItsProgram)
{
    for (int format : { 0, 2, 5, 6, 7, 8, 9, 10 }) {
        for (int field = 0; field < 2; field++) {
            ShaderTokenBuilder builder;
            builder.Push(0xffff0201);
            builder.nextConstant = 13;
            BuildVideoConversionShader(builder, format, field, false);
            // Each instruction says how long it is.
            int i = 1;
            while (i < builder.Count())
                i += 1 + int(builder.Tokens()[i] >> 24 & 15);
            EXPECT_EQ(i, builder.Count()) << format;
        }
    }
}

} // namespace
