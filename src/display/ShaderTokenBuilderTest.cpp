/*
 * Checks the token builder twice over: against literal tokens, and by running the finished
 * programs. Pixel is a small interpreter that keeps its registers by type and number, steps from
 * instruction to instruction by their lengths and notes where each sampler was read. The last test
 * loads its textures and registers, runs the program of each listed video format and compares the
 * colour in r0 with one worked out by hand.
 */
#include "display/ShaderTokenBuilder.h"
#include "memory/PageHeap.h"

#include <array>
#include <cstring>
#include <gmock/gmock.h>
#include <map>
#include <vector>

namespace {

using testing::ElementsAre;

std::vector<uint32_t> TokensOf(const ShaderTokenBuilder& builder)
{
    return { builder.Tokens(), builder.Tokens() + builder.Count() };
}

TEST(ShaderTokenBuilder, EncodesInstructions)
{
    PageHeap::Create(); // unless another test has
    ShaderTokenBuilder builder;
    builder.Push(0xffff0201);
    builder.nextConstant = 13;
    // Appended before the constant is defined, yet expected behind it, which shows the insertion
    // after the version.
    builder.AppendMov(DestinationRegister({ 0, ShaderRegister::kOutputColor }),
        SourceRegister({ 2, ShaderRegister::kConstant }, kReadW));
    EXPECT_EQ(builder.DefineConstant(1, 0, -0.5f, 2), 13);
    EXPECT_EQ(builder.nextConstant, 14);
    // 0xa00f000d is constant 13 with all four components written, 0x800f0800 output colour 0, and
    // 0xa0ff0002 the w of constant 2.
    EXPECT_THAT(TokensOf(builder),
        ElementsAre(0xffff0201, 0x05000051, 0xa00f000d, 0x3f800000, 0, 0xbf000000, 0x40000000, 0x02000001, 0x800f0800,
            0xa0ff0002));
}

TEST(ShaderTokenBuilder, ConvertsPackedVideo)
{
    PageHeap::Create(); // unless another test has
    ShaderTokenBuilder builder;
    builder.Push(0xffff0201);
    BuildVideoConversionShader(builder, 0, false, false);
    // Plain RGB needs one sampler, both coordinate declarations and a single sample: no constant
    // and no input colour.
    EXPECT_THAT(TokensOf(builder),
        ElementsAre(0xffff0201, 0x0200001f, 0x90000000, 0xa00f0800, 0x0200001f, 0x80000000, 0xb0030000, 0x0200001f,
            0x80000000, 0xb0030001, 0x03000042, 0x800f0000, 0xb0e40000, 0xa0e40800));
}

using Color = std::array<float, 4>;

// Runs a program for one pixel.
class Pixel {
public:
    // A register that was never set reads as four zeros, since the map creates it so.
    Color& At(int type, int number) { return m_registers[{ type, number }]; }

    Color Run(const ShaderTokenBuilder& program)
    {
        const uint32_t* token = program.Tokens() + 1;
        const uint32_t* const end = program.Tokens() + program.Count();
        while (token < end) {
            Execute(*token & 0xffff, token + 1);
            // Bits 24 to 27 hold the number of operands; the instruction token itself is the one
            // more.
            token += 1 + (*token >> 24 & 15);
        }
        // A wrong length would step past the end or land between instructions.
        EXPECT_EQ(token, end);
        return At(ShaderRegister::kTemporary, 0);
    }

    std::map<int, Color> textures;
    std::map<int, float> lookedAt; // x of the coordinates, by sampler

private:
    // Undoes the packing of the type: 0xa0000800 gives 2 from the high bits and 8 from the low
    // ones, together 10, a sampler.
    Color& Named(uint32_t token) { return At(int(token >> 28 & 7) | int(token >> 8 & 0x18), int(token & 0x7ff)); }
    Color Read(uint32_t token)
    {
        const Color& all = Named(token);
        Color out;
        // Two bits choose the source of each component, from bit 16 up: 0xc6 yields 2, 1, 0, 3,
        // which swaps red and blue.
        for (int i = 0; i < 4; i++)
            out[i] = all[token >> (16 + 2 * i) & 3];
        return out;
    }
    void Execute(int opcode, const uint32_t* operands)
    {
        if (opcode == ShaderTokenBuilder::kDcl)
            return;
        if (opcode == ShaderTokenBuilder::kDef) {
            std::memcpy(&Named(operands[0]), operands + 1, sizeof(Color));
            return;
        }
        // A copy, so that an instruction may write to the register it reads. Declarations and
        // definitions have returned already, as they have no source here.
        const Color a = Read(operands[1]);
        Color result = a;
        if (opcode == ShaderTokenBuilder::kTexld) {
            const int sampler = int(operands[2] & 0x7ff);
            lookedAt[sampler] = a[0];
            // Each texture has one colour throughout, so only lookedAt tells where it was read.
            result = textures[sampler];
        } else if (opcode != ShaderTokenBuilder::kMov) {
            const Color b = Read(operands[2]);
            // Zeros turn the shared formula a * b + c into a plain product.
            const Color c = opcode == ShaderTokenBuilder::kMad ? Read(operands[3]) : Color();
            for (int i = 0; i < 4; i++)
                result[i] = opcode == ShaderTokenBuilder::kAdd ? a[i] + b[i] : a[i] * b[i] + c[i];
        }
        for (int i = 0; i < 4; i++) {
            if (operands[0] >> (16 + i) & 1)
                Named(operands[0])[i] = result[i];
        }
    }

    std::map<std::pair<int, int>, Color> m_registers;
};

TEST(ShaderTokenBuilder, MakesColorsOfEveryVideoFormat)
{
    PageHeap::Create(); // unless another test has
    const Color vertex = { 0.5f, 1, 0.25f, 0.75f };
    for (const int format : { 2, 3, 4, 5, 7, 8, 9, 10 }) {
        for (const bool isField : { false, true }) {
            SCOPED_TRACE(testing::Message() << "format " << format << ", field " << isField);
            ShaderTokenBuilder program;
            program.Push(0xffff0201);
            program.nextConstant = 13;
            BuildVideoConversionShader(program, format, isField, false);
            Pixel pixel;
            // All values are sums of a few powers of two, so the results are exact and can be
            // compared without a tolerance.
            pixel.textures = { { 0, { 0.5f, 0.25f, 0.125f, 0.375f } }, { 2, { 0.75f, 0, 0, 0.625f } },
                { 3, { 0.625f, 0, 0, 0 } }, { 4, { 0, 0, 0, 0.5f } } };
            pixel.At(ShaderRegister::kTexture, 0) = { 8, 8, 0, 0 };
            pixel.At(ShaderRegister::kInputColor, 0) = vertex;
            pixel.At(ShaderRegister::kConstant, 3) = { 1, 1, 1, 0 }; // of luma
            pixel.At(ShaderRegister::kConstant, 4) = { 0, -0.5f, 2, 0 };
            pixel.At(ShaderRegister::kConstant, 5) = { 1, -1, 0, 0 };
            pixel.At(ShaderRegister::kConstant, 6) = { 0, 0, 0, -0.0625f };

            Color expected = pixel.textures[0];
            if (format > 5) {
                const float luma = 0.5f - 0.0625f;
                // Chroma is 0.75 - 0.5 = 0.25 and 0.625 - 0.5 = 0.125. Times c4 and c5 that adds
                // 0.125 to red, takes 0.125 twice from green and adds 0.5 to blue. Only format 9
                // has its alpha from sampler 4; the others keep that of sampler 0.
                expected = { luma + 0.125f, luma - 0.125f - 0.125f, luma + 0.5f, format == 9 ? 0.5f : 0.375f };
            } else if (format > 3) {
                std::swap(expected[0], expected[2]);
            }
            if (format == 2 || format == 4)
                expected[3] = 1;
            for (int i = 0; i < 4; i++)
                expected[i] *= vertex[i];
            EXPECT_EQ(pixel.Run(program), expected);
            EXPECT_EQ(pixel.lookedAt[0], 8);
            if (format > 5) {
                // A field halves the chroma coordinates from 8 to 4, while luma stays at 8.
                EXPECT_EQ(pixel.lookedAt[2], isField ? 4 : 8);
            }
        }
    }
}

} // namespace
