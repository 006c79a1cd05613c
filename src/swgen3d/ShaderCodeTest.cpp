/*
 * Builds small programs, mostly of one instruction, and checks what is found out about them:
 * whether the counting functions accept them, which input components they read and where a
 * register is read for the last time. TestProgram gathers the instructions; Tokens hands them to
 * the counting functions as they are, while Make gives the finished ShaderCode.
 */
#include "swgen3d/TestPrograms.h"
#include "tools/testkit/HeapTest.h"

class ShaderCodes : public HeapTest { };

TEST_F(ShaderCodes, AreRefusedUnlessEveryRegisterExists)
{
    const auto pixel = [](uint32_t opcode, uint32_t destination, std::initializer_list<uint32_t> sources) {
        return TestProgram(kPixelProgram).Add(opcode, destination, sources).Tokens();
    };
    const auto vertex = [](uint32_t opcode, uint32_t destination, std::initializer_list<uint32_t> sources) {
        return TestProgram(kVertexProgram).Add(opcode, destination, sources).Tokens();
    };
    const uint32_t r0 = Out(kTempRegister, 0);
    const struct {
        std::vector<uint32_t> tokens;
        // Entries are instructions and not words: the version, one instruction and the end make 3,
        // however many operands there are. From c28 the four rows of a matrix end at c31, the last
        // constant of a pixel program.
        int count; // 0: refused
    } cases[] = {
        { pixel(kOpMov, r0, { In(kConstRegister, 31) }), 3 },
        { pixel(kOpMov, r0, { In(kConstRegister, 32) }), 0 },
        { pixel(kOpMov, Out(kTempRegister, 32), { In(kConstRegister, 0) }), 0 },
        { pixel(kOpMov, r0, { In(kInputRegister, 2) }), 0 },
        { pixel(kOpMov, r0, { In(kConstRegister, 0) | 1 << 13 }), 0 }, // relative
        { pixel(kOpM4x4, r0, { In(kInputRegister, 0), In(kConstRegister, 28) }), 3 },
        { pixel(kOpM4x4, r0, { In(kInputRegister, 0), In(kConstRegister, 29) }), 0 },   // rows up to c32
        { pixel(kOpTexLd, r0, { In(kTextureRegister, 0), In(kConstRegister, 0) }), 0 }, // no sampler
        { pixel(27, r0, { In(kConstRegister, 0) }), 0 },                                // a loop
        { vertex(kOpMov, r0, { In(kConstRegister, 255) }), 3 },
        { vertex(kOpMov, r0, { In(kInputRegister, 16) }), 0 },
        { vertex(kOpTexLd, r0, { In(kInputRegister, 0), In(kSamplerRegister, 0) }), 0 },
        { { kPixelProgram, kOpMov | 2u << 24, r0 }, 0 }, // breaks off
        { { kPixelProgram }, 0 },
        { { 0xffff0300, 0xffff }, 0 },
        { {}, 0 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // An empty list has no first word, so that is tested before the kind is read from its
        // upper half. The function for the other kind must refuse every case.
        const bool isPixel = c.tokens.empty() || c.tokens[0] >> 16 == 0xffff;
        EXPECT_EQ(isPixel ? CountPixelShader(c.tokens) : CountVertexShader(c.tokens), c.count);
        EXPECT_EQ(isPixel ? CountVertexShader(c.tokens) : CountPixelShader(c.tokens), 0);
    }
}

TEST_F(ShaderCodes, KnowWhichInputsTheyRead)
{
    // A mov reads what its mask asks for through the swizzle: mask 6 with the plain order 0xe4
    // gives y and z, 2 + 4 = 6, but 0x00 takes everything from x. A dp3 needs three components
    // even for a single result.
    const struct {
        uint32_t opcode;
        int mask;
        int swizzle;
        uint32_t read; // of v0
    } cases[] = {
        { kOpMov, 1, 0x00, 1 },
        { kOpMov, 15, 0x00, 1 },
        { kOpMov, 6, 0xe4, 6 },
        { kOpDp3, 1, 0xe4, 7 },
        { kOpNrm, 1, 0xe4, 7 },
        { kOpRcp, 1, 0xaa, 4 },
    };
    for (const auto& c : cases) {
        const uint32_t target = Out(kTempRegister, 0, c.mask);
        const uint32_t source = In(kInputRegister, 0, c.swizzle);
        TestProgram program(kPixelProgram);
        if (c.opcode == kOpDp3)
            program.Add(c.opcode, target, { source, In(kConstRegister, 0) });
        else
            program.Add(c.opcode, target, { source });
        EXPECT_EQ(program.Make()->ReadColours(), c.read) << c.opcode;
    }
    // The bits of t1 begin at bit 4. Two coordinates give 3 << 4 = 0x30; a projected look-up also
    // reads w, so 11 << 4 = 0xb0.
    for (int control : { 0, int(kTexProject) }) {
        TestProgram program(kPixelProgram);
        program.DeclareSampler(3, 2);
        program.Add(kOpTexLd, Out(kTempRegister, 0), { In(kTextureRegister, 1), In(kSamplerRegister, 3) }, control);
        EXPECT_EQ(program.Make()->ReadTexCoords(), control ? 0xb0u : 0x30u);
    }
}

TEST_F(ShaderCodes, TellTheLastUseOfARegister)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kTempRegister, 0), { In(kInputRegister, 0) });
    program.Add(kOpMul, Out(kTempRegister, 1), { In(kTempRegister, 0), In(kTempRegister, 0) });
    program.Add(kOpAdd, Out(kPixelColourRegister, 0), { In(kTempRegister, 1), In(kTempRegister, 0) });
    program.Add(kOpMov, Out(kTempRegister, 2), { In(kInputRegister, 1) }); // nobody reads it
    const std::unique_ptr<ShaderCode> first = program.Make();
    const std::vector<ShaderInstruction>& list = first->Instructions();
    EXPECT_TRUE(list[0].sources[0].isLastUse);
    EXPECT_FALSE(list[0].destination.isLastUse);
    // Both operands name r0, but the next instruction reads it again, so neither may be marked.
    EXPECT_FALSE(list[1].sources[0].isLastUse || list[1].sources[1].isLastUse);
    EXPECT_TRUE(list[2].sources[0].isLastUse && list[2].sources[1].isLastUse);
    // A result that nobody reads has no last reader, so the mark is on the destination itself.
    EXPECT_TRUE(list[3].destination.isLastUse);
    EXPECT_NE(program.Make()->Serial(), first->Serial());
}
