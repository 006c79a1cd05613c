/*
 * Tests shader runners end to end: each test assembles a small shader in memory, has it parsed,
 * builds a runner and compares the pixels that it writes with results known beforehand. Nearly all
 * of them go through the compiled runners, so the code written by the compilers is checked along
 * with what they hand down to the interpreter. Results leave through image 0, and textures enter
 * through image 1. A runner must have its images set before it runs, and its start position too if
 * the shader reads coordinates.
 */
#include "raster/shader/ShaderInterpreter.h"

#include "raster/shader/ShaderJitSSE2.h"
#include "raster/shader/TestShaderAssembler.h"
#include "tools/testkit/HeapTest.h"

#include <atomic>
#include <cmath>

namespace {

// Owns the set of runners in program, which stays null if the parser yields no operations. The
// methods below use program without asking, so they need a shader that parsed.
struct Runner {
    ShaderProgram* program = nullptr;

    // With compiled false the plain interpreter runs the shader, which gives a reference to
    // compare compiled code with.
    explicit Runner(const ShaderAssembler& code, bool compiled = true)
    {
        // Comes before the parsing and the creation of the runner, which takes its block from a
        // heap.
        PageHeap::Create();
        TestShaderParser parser(code.bytes);
        EXPECT_TRUE(parser.Parse());
        if (!parser.Ops().empty())
            program = compiled ? CreateShaderRunners(parser.Ops().data(), nullptr, false)
                               : ShaderInterpreter::New<ShaderInterpreter>(parser.Ops().data(), nullptr);
    }
    ~Runner() { DestroyShaderRunners(program); }

    // Four floats a pixel, from a row that starts at (0.5, 0.5).
    std::vector<float> Floats(int width, int lanes)
    {
        // Prefilled with -7, so that a pixel that the shader never writes can be told from one
        // that it sets to 0.
        std::vector<float> out(size_t(width) * 4, -7.0f);
        // One row of four float channels, thus 16 bytes a pixel.
        program->Image(0)->Set(width, 1, width * 16, ShaderImage::kFloats, 4, out.data());
        Start();
        program->Run(width, 1, lanes);
        return out;
    }
    void Start()
    {
        program->InputState(0)->xStep = 1;
        program->InputState(0)->yRowStep = 1;
        // The position counts pixels from 0, while the shader sees their centres: start 0 gives
        // 0.5, start 4 gives 4.5.
        program->InputState(0)->SetStart(0, 0);
    }
};

} // namespace

// Puts d into x of register 0 and s into x of register 1 and applies the opcode with register 0 as
// both destination and first operand. So 0x03 with 5 and 2 means 5 - 2. The NaN cases fix which
// operand wins: the minimum and the maximum both take s when either one is NaN, hence 2 for (NaN,
// 2) and NaN for (2, NaN).
TEST(ShaderInterpreter, ComputesEachOperation)
{
    const struct {
        int opcode;
        float d;
        float s;
        float result;
    } cases[] = {
        { 0x01, 5, 2, 7 },
        { 0x02, 5, 2, 3 },
        { 0x03, 5, 2, 10 },
        { 0x04, 5, 2, 0.5f },
        { 0x05, 5, 2, 2.5f },
        { 0x06, 1, -1, 2.3561945f },
        { 0x07, 2, 10, 1024 },
        { 0x08, -1, 3, 2 },
        { 0x09, 5, 2, 2 },
        { 0x0a, 5, 2, 5 },
        { 0x0b, 5, 2, 1 },
        { 0x0b, 2, 5, 0 },
        { 0x0b, 2, NAN, 1 },
        { 0x0c, 0, 1, 0.84147098f },
        { 0x0d, 0, 1, 0.54030231f },
        { 0x0e, 0, 1, 1.5574077f },
        { 0x0f, 0, 0.5f, 0.52359878f },
        { 0x10, 0, 0.5f, 1.0471976f },
        { 0x11, 0, 1, 0.78539816f },
        { 0x12, 0, 1, 2.7182818f },
        { 0x13, 0, -3, 0.125f },
        { 0x14, 0, 10, 2.3025851f },
        { 0x15, 0, 8, 3 },
        { 0x16, 0, 9, 3 },
        { 0x17, 0, 4, 0.5f },
        { 0x18, 0, -2, 2 },
        { 0x19, 0, -2, -1 },
        { 0x19, 7, NAN, 0 },
        { 0x1a, 0, -0.5f, -1 },
        { 0x1b, 0, 1.5f, 2 },
        { 0x1c, 0, -0.25f, 0.75f },
        { 0x1d, 5, 2, 2 },
        { 0x09, NAN, 2, 2 },
        { 0x0a, 2, NAN, NAN },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << " of " << c.d << " and " << c.s);
        ShaderAssembler code;
        // Mask 8 is the x component; 4, 2 and 1 are y, z and w.
        code.Output(0).Constant(0, 8, c.d).Constant(1, 8, c.s).Op(c.opcode, 0, 8, 1, "x");
        const float result = Runner(code).Floats(1, 1)[0];
        // NaN equals nothing, itself included, so it needs a check of its own.
        if (std::isnan(c.result))
            EXPECT_TRUE(std::isnan(result));
        else
            EXPECT_FLOAT_EQ(result, c.result);
    }
}

// Here the destination is also a source, and an operation split into single components would spoil
// its own input if it wrote too early. Copying yx onto xy of (1, 2, 3, 4) must give (2, 1); a copy
// done one by one without care would give (2, 2).
TEST(ShaderInterpreter, ReadsAllOperandsBeforeItWrites)
{
    ShaderAssembler start;
    // Register 0 becomes (1, 2, 3, 4), which is also the 2x2 matrix with the rows (1, 2) and (3,
    // 4) for the last three cases. Times (1, 1) it gives (3, 7), and (1, 1) times it gives (4, 6).
    start.Output(0).Constant(0, 8, 1).Constant(0, 4, 2).Constant(0, 2, 3).Constant(0, 1, 4);
    const struct {
        ShaderAssembler code;
        std::vector<float> result;
    } cases[] = {
        { ShaderAssembler(start).Op(0x1d, 0, 12, 0, "yx"), { 2, 1, 3, 4 } },
        { ShaderAssembler(start).Op(0x24, 0, 4, 0, "xyw"), { 1, sqrtf(21), 3, 4 } },
        { ShaderAssembler(start).Op(0x26, 0, 14, 0, "zyx"), { 10, 2, 3, 4 } },
        { ShaderAssembler(start).Op(0x27, 0, 14, 0, "yzx"), { 2 * 1 - 3 * 3, 3 * 2 - 1 * 1, 1 * 3 - 2 * 2, 4 } },
        { ShaderAssembler(start).Op(0x20, 0, 0, 0, "x", 1), { 7, 10, 15, 22 } },
        { ShaderAssembler(start).Constant(1, 12, 1).Op(0x21, 1, 12, 0, "xy", 1).Op(0x1d, 0, 12, 1, "xy"),
            { 3, 7, 3, 4 } },
        { ShaderAssembler(start).Constant(1, 12, 1).Op(0x22, 1, 12, 0, "xy", 1).Op(0x1d, 0, 12, 1, "xy"),
            { 4, 6, 3, 4 } },
    };
    for (const auto& c : cases)
        EXPECT_EQ(Runner(c.code).Floats(1, 1), c.result);
}

// The last argument of a matrix operation is its size less one: 2 stands for 3x3, 3 for 4x4.
// Integer results cannot be seen in the output, so these cases convert them to float with 0x1f
// first.
TEST(ShaderInterpreter, ComputesWithVectorsAndMatrices)
{
    constexpr int kInt = ShaderAssembler::kInteger;
    // Register 0: 3, 4, 0, 12. The rows of a matrix from register 4 on: 1 to 16.
    ShaderAssembler start;
    start.Output(0).Constant(0, 8, 3).Constant(0, 4, 4).Constant(0, 2, 0).Constant(0, 1, 12);
    // Registers 8 to 11 get a second matrix with 2 on its diagonal, where k is a multiple of 5,
    // and 0 elsewhere. The product with it doubles each element: row 10 becomes 18, 20, 22, 24.
    // The 3x3 product leaves the last one at 0.
    for (int k = 0; k < 16; k++)
        start.Constant(4 + k / 4, 8 >> k % 4, float(k + 1)).Constant(8 + k / 4, 8 >> k % 4, k % 5 ? 0.0f : 2.0f);
    const struct {
        const char* what;
        ShaderAssembler code;
        std::vector<float> result;
    } cases[] = {
        { "normalize", ShaderAssembler(start).Op(0x23, 0, 12, 0, "xy"), { 0.6f, 0.8f, 0, 12 } },
        { "length", ShaderAssembler(start).Op(0x24, 0, 8, 0, "xyzw"), { 13, 4, 0, 12 } },
        { "distance", ShaderAssembler(start).Op(0x25, 0, 12, 0, "zz"), { 5, 4, 0, 12 } },
        { "3x3 by vector", ShaderAssembler(start).Op(0x21, 0, 14, 4, "x", 2), { 11, 39, 67, 12 } },
        { "4x4 by vector", ShaderAssembler(start).Op(0x21, 0, 15, 4, "x", 3), { 59, 135, 211, 287 } },
        { "vector by 4x4", ShaderAssembler(start).Op(0x22, 0, 15, 4, "x", 3), { 179, 198, 217, 236 } },
        { "4x4 product", ShaderAssembler(start).Op(0x20, 8, 0, 4, "x", 3).Op(0x1d, 0, 15, 10, "xyzw"),
            { 18, 20, 22, 24 } },
        { "3x3 product", ShaderAssembler(start).Op(0x20, 8, 0, 4, "x", 2).Op(0x1d, 0, 15, 10, "xyzw"),
            { 18, 20, 22, 0 } },
        { "4x4 sum", ShaderAssembler(start).Op(0x01, 8, 0, 4, "x", 3).Op(0x1d, 0, 15, 11, "xyzw"), { 13, 14, 15, 18 } },
        { "equal matrices", ShaderAssembler(start).Op(0x28, 4, 0, 4, "x", 2).Op(0x1f, 0, 8, kInt, "x"),
            { 1, 4, 0, 12 } },
        { "different matrices", ShaderAssembler(start).Op(0x29, 4, 0, 8, "x", 2).Op(0x1f, 0, 8, kInt, "x"),
            { 1, 4, 0, 12 } },
        { "select by 1 alone", ShaderAssembler(start).IntConstant(1, 8, 3).Select(0, 8, kInt + 1, "x", 4, "x", 5, "x"),
            { 5, 4, 0, 12 } },
        // What has no component of its own goes into the first one; the last stays.
        { "select without components", ShaderAssembler(start).Select(0, 8, kInt, "x", 4, "xyz", 5, "xyz"),
            { 7, 4, 0, 12 } },
        { "any",
            ShaderAssembler(start)
                .IntConstant(1, 4, 2)
                .Op(0x3d, kInt + 1, 12, kInt + 1, "xy")
                .Op(0x1f, 0, 8, kInt + 1, "x"),
            { 2, 4, 0, 12 } },
        { "all",
            ShaderAssembler(start)
                .IntConstant(1, 4, 2)
                .Op(0x3e, kInt + 1, 12, kInt + 1, "yx")
                .Op(0x1f, 0, 8, kInt + 1, "x"),
            { 0, 4, 0, 12 } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const std::vector<float> result = Runner(c.code).Floats(1, 1);
        for (size_t k = 0; k < 4; k++)
            EXPECT_FLOAT_EQ(result[k], c.result[k]);
    }
}

// Also covers an image drawn in two parts by the same runner, and three channels, which the packed
// output code declines.
TEST(ShaderInterpreter, CountsItsRowsAndEndsWhenCancelled)
{
    ShaderAssembler code;
    code.Output(0).OutCoord(0);
    Runner runner(code);
    std::vector<float> out(6 * 3 * 3, -7.0f); // three channels
    runner.program->Image(0)->Set(6, 3, 6 * 12, ShaderImage::kFloats, 3, out.data());
    std::atomic<int32_t> rows = 0;
    std::atomic<bool> cancelled = true;
    runner.program->rowsStarted = &rows;
    runner.program->cancelled = &cancelled;
    runner.Start();
    // Cancelled before it starts: no row is counted and no pixel is touched.
    runner.program->Run(4, 3, 4);
    EXPECT_EQ(rows, 0);
    EXPECT_EQ(out[0], -7);

    cancelled = false;
    // The start is not set again, so the cancelled run must have left the position alone.
    runner.program->Run(4, 3, 4);
    // Moves on to the fifth pixel of the first row, 4 pixels of 12 bytes each. The stride stays
    // that of the whole image, so the second run fills the two columns on the right.
    runner.program->Image(0)->pixels += 4 * 12;
    runner.program->InputState(0)->SetStart(4, 0);
    runner.program->Run(2, 3, 2);
    // Three rows for each of the two runs that were not cancelled.
    EXPECT_EQ(rows, 6);
    for (int i = 0; i < 18; i++) {
        EXPECT_EQ(out[size_t(3 * i)], float(i % 6) + 0.5f);
        EXPECT_EQ(out[size_t(3 * i + 1)], float(i / 6) + 0.5f);
    }
}

TEST(ShaderInterpreter, WritesPremultipliedPixels)
{
    const struct {
        int mask;
        float red;
        float alpha;
        uint32_t pixel;
    } cases[] = {
        { 15, 0.8f, 0.5f, 0x80800000 }, // half of 255 to the even side
        { 15, 2, 1.5f, 0xffff0000 }, { 15, -1, 1, 0xff000000 }, { 15, NAN, 1, 0xff000000 },
        { 14, 1, 0, 0xffff0000 }, // without alpha
    };
    for (const auto& c : cases) {
        ShaderAssembler code;
        code.Output(0, c.mask).Constant(0, 8, c.red).Constant(0, 1, c.alpha);
        Runner runner(code);
        // Two rows of four, of which the shader draws three. The fourth of each row must stay 0,
        // which shows that a group of three lanes writes nothing behind its last pixel.
        uint32_t pixels[8] = {};
        runner.program->Image(0)->Set(3, 2, 16, ShaderImage::kBytes, 4, pixels);
        runner.program->Run(3, 2, 3);
        const uint32_t p = c.pixel;
        EXPECT_EQ(std::vector<uint32_t>(pixels, pixels + 8), (std::vector<uint32_t> { p, p, p, 0, p, p, p, 0 }));
    }
}

TEST(ShaderInterpreter, SamplesBetweenPixelsAndBeyondEdges)
{
    // Black and red above green and blue. 0x30 takes the nearest pixel, 0x31 mixes the neighbours;
    // beyond the edges the border pixels go on.
    uint32_t picture[4] = { 0xff000000, 0xffff0000, 0xff00ff00, 0xff0000ff };
    const struct {
        int opcode;
        float x;
        float y;
        std::vector<float> color; // times 255
    } cases[] = {
        { 0x30, 1.5f, 0.5f, { 255, 0, 0, 255 } },
        { 0x31, 1.5f, 0.5f, { 255, 0, 0, 255 } },
        { 0x31, 1.0f, 0.5f, { 127, 0, 0, 255 } },
        { 0x31, 0.5f, 1.0f, { 0, 127, 0, 255 } },
        { 0x30, -10, 9, { 0, 255, 0, 255 } },
        { 0x31, 99, 99, { 0, 0, 255, 255 } },
        { 0x31, NAN, -INFINITY, { 0, 0, 0, 255 } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.opcode << " at " << c.x << ", " << c.y);
        ShaderAssembler code;
        code.Output(0).Constant(0, 8, c.x).Constant(0, 4, c.y).Op(c.opcode, 0, 15, 0, "xy");
        Runner runner(code);
        EXPECT_EQ(runner.Floats(1, 1)[0], -7); // no texture: nothing is written
        // Bound after the runner has already run without it, so the next run must take notice of
        // the change.
        runner.program->Image(1)->Set(2, 2, 8, ShaderImage::kBytes, 4, picture);
        std::vector<float> color = runner.Floats(1, 1);
        for (float& value : color)
            value = roundf(value * 255);
        EXPECT_EQ(color, c.color);
    }
}

// The channels of a float image fill the components of the mask in order: with mask 5, the values
// 2 and 3 go to y and w. Words lie as blue, green, red, alpha and count to 255, so red is 153 /
// 255 = 0.6.
TEST(ShaderInterpreter, SamplesWordsAndFloats)
{
    float floats[] = { 2, 3 };
    uint16_t words[] = { 51, 102, 153, 255 };
    const struct {
        int opcode;
        int mask;
        ShaderImage::Kind kind;
        std::vector<float> result; // over sevens
    } cases[] = {
        { 0x30, 15, ShaderImage::kFloats, { 2, 3, 7, 7 } }, { 0x31, 5, ShaderImage::kFloats, { 7, 2, 7, 3 } },
        { 0x30, 13, ShaderImage::kWords, { 0.6f, 0.4f, 7, 1 } },
        { 0x31, 15, ShaderImage::kWords, { 7, 7, 7, 7 } }, // nothing mixes them
    };
    for (const auto& c : cases) {
        // One lane and four lanes can take different code, and both must give the same pixels.
        for (int lanes : { 1, 4 }) {
            ShaderAssembler code;
            code.Output(0).Constant(0, 15, 7).Constant(1, 15, 0.5f).Op(c.opcode, 0, c.mask, 1, "xy");
            Runner runner(code);
            const bool isFloat = c.kind == ShaderImage::kFloats;
            // Both kinds have 8 bytes a pixel here: two floats or four words.
            runner.program->Image(1)->Set(
                1, 1, 8, c.kind, isFloat ? 2 : 4, isFloat ? static_cast<void*>(floats) : words);
            const std::vector<float> result = runner.Floats(4, lanes);
            for (size_t i = 0; i < 16; i++)
                EXPECT_FLOAT_EQ(result[i], c.result[i % 4]) << "mask " << c.mask << ", " << lanes << " lanes";
        }
    }
}

TEST(ShaderInterpreter, FastPrecisionStaysNearThePreciseResults)
{
    PageHeap::Create();
    for (int opcode : { 0x06, 0x07, 0x0c, 0x0d, 0x0e, 0x0f, 0x10, 0x11, 0x12, 0x13, 0x14, 0x15 }) {
        ShaderAssembler code;
        code.Output(0).Constant(0, 15, 0.7f).Constant(1, 15, 0.4f).Op(opcode, 0, 15, 1, "xyzw");
        TestShaderParser parser(code.bytes);
        ASSERT_TRUE(parser.Parse());
        std::vector<ShaderOp> ops = parser.Ops();
        // The flag of the first operation selects fast precision for the whole shader.
        ops[0].flag = 1;
        Runner precise(code, false);
        Runner fast(code);
        // Replaces the runner made from the unchanged list; the destructor then releases the new
        // one.
        DestroyShaderRunners(fast.program);
        fast.program = CreateShaderRunners(ops.data(), nullptr, false);
        // Element 5 is y of the second pixel, so a lane other than the first is looked at.
        const float expected = precise.Floats(4, 4)[5];
        EXPECT_NEAR(fast.Floats(4, 4)[5], expected, 2e-3f) << "opcode " << opcode;
    }
}
