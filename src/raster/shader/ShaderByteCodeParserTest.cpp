#include "raster/shader/ShaderByteCodeParser.h"

#include "raster/shader/TestShaderAssembler.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace {

constexpr int kInt = ShaderAssembler::kInteger;

int CountOps(const std::vector<ShaderOp>& ops, uint8_t code)
{
    return int(std::ranges::count(ops, code, &ShaderOp::code));
}

} // namespace

TEST(ShaderByteCodeParser, TellsItsOwnerWhatIsDeclared)
{
    ShaderAssembler a;
    a.Put({ 0xa5, 1, 0, 0, 0, 0xa4, 3, 0, 'f', 'o', 'g', 0xa0, 12 }).Text("vendor").Text("me");
    a.Put({ 0xa0, 8 }).Text("version").Put({ 2, 1 }).Put({ 0xa3, 0, 4 }).Text("src").OutCoord(0);
    a.Parameter("gain", 1, 1, 1, 8).Put({ 0xa2, 4 }).Text("defaultValue");
    a.Put({ 0x40, 0x40, 0, 0, 0x40, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 }).Put({ 0xa2, 12 }).Text("about").Text("light");
    a.Parameter("turn", 1, 6, 2, 15).Put({ 0xa2, 17 }).Text("skipped").Output(5);
    TestShaderParser parser(a.bytes);
    ASSERT_TRUE(parser.Parse());
    EXPECT_EQ(parser.declared,
        (std::vector<std::string> { "name fog", "kernel vendor me", "kernel version 258", "input src 0 4",
            "parameter gain 8 1 0", "values gain - 3.000000", "values gain defaultValue 3.000000",
            "text gain about light", "parameter turn 15 6 1" }));

    const std::vector<ShaderOp>& ops = parser.Ops();
    EXPECT_EQ(ops[0].dst, int(ops.size()));
    EXPECT_EQ(ops[0].b, 2 + 1 + 9 + 4); // coordinate, gain, matrix, output
    ASSERT_EQ(CountOps(ops, ShaderOp::kValue), 10);
    EXPECT_EQ(std::bit_cast<float>(ops[3].c), 3); // one value of the four
    EXPECT_EQ(ops[4].c, 0);
}

TEST(ShaderByteCodeParser, RefusesWhatBreaksTheRules)
{
    using A = ShaderAssembler;
    const struct {
        const char* what;
        bool valid;
        A code;
    } cases[] = {
        { "nothing else", true, A() },
        { "another version", false, A().Put({ 0xa5, 2, 0, 0, 0 }) },
        { "unknown opcode", false, A().Put({ 0x3f, 0, 0, 0, 0, 0, 0, 0 }) },
        { "no operation without a mask", false, A().Op(0, 0, 0, 0, "x") },
        { "mask and size differ", false, A().Op(0x01, 0, 12, 1, "xyz") },
        { "files differ", false, A().Op(0x01, 0, 8, kInt, "x") },
        { "integer sine", false, A().Op(0x0c, kInt, 8, kInt, "x") },
        { "matrix sum", true, A().Op(0x01, 0, 0, 4, "x", 3) },
        { "matrix division", false, A().Op(0x05, 0, 0, 4, "x", 3) },
        { "matrix beyond the registers", false, A().Op(0x01, 0x7ffe, 0, 4, "x", 3) },
        { "matrix select", false, A().Op(0x33, 0, 8, 0, "x", 1).Put({ 0, 0, 0, 0, 0, 0, 0, 0 }) },
        { "select", true, A().Select(0, 12, kInt, "x", 1, "xy", 2, "zw") },
        { "select of unequal sizes", false, A().Select(0, 12, kInt, "x", 1, "xy", 2, "z") },
        { "cross of pairs", false, A().Op(0x27, 0, 12, 1, "xy") },
        { "texture 14", true, A().Op(0x30, 0, 15, 1, "xy", 0, 14) },
        { "texture 15", false, A().Op(0x30, 0, 15, 1, "xy", 0, 15) },
        { "coordinate of three", false, A().Parameter("_OutCoord", 1, 3, 0, 14) },
        { "parameter of type 17", false, A().Parameter("p", 1, 17, 0, 14) },
        { "if and else", true, A().If(kInt, "x").Else().EndIf() },
        { "two elses", false, A().If(kInt, "x").Else().Else().EndIf() },
        { "open if", false, A().If(kInt, "x") },
        { "end without if", false, A().EndIf() },
        { "float condition", false, A().If(0, "x").EndIf() },
        { "integer output", false, A().Output(0, 15, 8) },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ShaderAssembler code;
        code.Output(0);
        code.bytes.insert(code.bytes.end(), c.code.bytes.begin(), c.code.bytes.end());
        TestShaderParser parser(code.bytes);
        EXPECT_EQ(parser.Parse(), c.valid);
        EXPECT_EQ(parser.Ops().empty(), !c.valid);
    }
    EXPECT_FALSE(TestShaderParser({}).Parse());
}

TEST(ShaderByteCodeParser, KeepsEqualConstantsOnce)
{
    ShaderAssembler a;
    a.Output(0).Constant(0, 8, 0.0f).Constant(0, 4, -0.0f).Constant(0, 2, 1.0f).Constant(1, 15, 1.0f);
    a.Constant(0, 1, NAN).Constant(0, 1, NAN).IntConstant(0, 8, 70000 & 0xffff).IntConstant(0, 4, 4464);
    TestShaderParser parser(a.bytes);
    ASSERT_TRUE(parser.Parse());
    EXPECT_EQ(CountOps(parser.Ops(), ShaderOp::kValue), 5); // 0, 1, two NaNs, 4464
    EXPECT_EQ(CountOps(parser.Ops(), ShaderOp::kCopy), 11);
}
