/*
 * Draws the same shaders with the interpreter and the three compilers and compares what comes out.
 * RandomShader writes bytecode from a seeded generator, TestShaderParser turns it into ops, a
 * maker from kForms builds a runner, and RunShader draws with it and hands back the whole output
 * buffer. The first result becomes the expectation for the later forms and lane counts, so the
 * order of those lists decides what is the reference. Other tests feed in special values, images
 * of extreme sizes or failing allocations, or look at the floating-point state afterwards. Seeds
 * are fixed, so a shader number in a failure message finds the same shader again.
 */
#include "raster/shader/ShaderJitSSE2.h"
#include "raster/shader/TestShaderAssembler.h"
#include "tools/testkit/HeapTest.h"

#include <cmath>
#include <random>

// The interpreter and the three compilers against each other. What they may differ in, the
// shaders here avoid: results that overflow or are too small for a normal float.

namespace {

// Added to a register number, this names the integer register of that number instead of the float
// one.
constexpr int kInt = ShaderAssembler::kInteger;
// x holds 1000, y -1000 and z 1e-6. Nothing sets w, which serves Tame as its 0.
constexpr int kLimits = 4;  // register of the constants that keep results in range
// Random operands come from registers 0 to 3, so a bit pattern parked here never becomes an
// operand of random arithmetic.
constexpr int kScratch = 5; // and one for what is no float
// Divisible by 1, 2, 3 and 4: Run draws whole groups only, so with another width the lane counts
// would cover different parts of a row.
constexpr int kWidth = 12;
constexpr int kRows = 3;

// The order matters: Pictures derives kind and channel count from the position, and everything
// from kFetched on is read pixel by pixel instead of sampled.
enum Texture { kBytes, kWords, kTwoFloats, kThreeFloats, kFourFloats, kFetched, kFetchedWords, kTextures };

template <class Runner> ShaderProgram* Make(const ShaderOp* ops)
{
    return ShaderInterpreter::New<Runner>(ops, nullptr);
}

// The interpreter comes first, so in the loops over this table its result is what the compilers
// are measured against.
constexpr struct {
    const char* name;
    ShaderProgram* (*make)(const ShaderOp* ops);
} kForms[] = {
    { "interpreter", Make<ShaderInterpreter> },
    { "x87", Make<ShaderJitX87> },
    { "SSE", Make<ShaderJitSSE> },
    { "SSE2", Make<ShaderJitSSE2> },
};

// Builds the bytecode of one shader while it is constructed: fixed set-up, 30 random steps, then
// the missing ends of open ifs. Steps whose float results could leave the range are followed by
// Tame, so the forms have no excuse to differ.
class RandomShader {
public:
    explicit RandomShader(std::mt19937& random)
        : m_random(random)
    {
        // Three shaders in four write all channels; the others get a random mask, which may even
        // be 0.
        code.Output(0, Below(4) ? 15 : Below(16)).OutCoord(1).Constant(kLimits, 8, 1000).Constant(kLimits, 4, -1000);
        // Register 2 gets a multiple of 1/64 from -8 (0 / 64 - 8) to 7.609375 (999 / 64 - 8).
        code.Constant(kLimits, 2, 1e-6f).Constant(1, 3, 0.3f).Constant(2, 15, float(Below(1000)) / 64 - 8);
        code.Constant(3, 15, 0.75f).Constant(kScratch, 15, 0).IntConstant(kScratch, 15, 0);
        // 0, 1 and 2 give conditions a false, a true and a value that is neither; the
        // interpreter's select takes 1 alone for true.
        for (int reg = 0; reg < 4; reg++)
            code.IntConstant(reg, 15, Below(3));
        code.Op(0x1d, 0, 15, 1, "yxzw").Op(0x1e, kInt + 2, 6, 1, "xy");
        for (int i = 0; i < 30; i++)
            AddInstruction();
        // Each if still open needs its end, or the ops would not be balanced for LinkBranches.
        while (m_depth-- > 0)
            code.EndIf();
    }

    ShaderAssembler code;

private:
    // From 0 to limit - 1. The raw generator output is used because the standard fixes its
    // sequence, but not that of its distributions.
    int Below(int limit) { return int(m_random() % uint32_t(limit)); }

    void AddInstruction()
    {
        static const char* const kSwizzles[] = { "x", "w", "yx", "zz", "xyz", "wzy", "wxyz", "xxyy" };
        // Indexed by the length of the swizzle, so that the mask has as many bits as the swizzle
        // has letters: "yx" takes 12 (x and y) or 5 (y and w). Row 0 is a filler, as no swizzle is
        // empty.
        static const int kMasks[5][2] = { { 0, 0 }, { 8, 1 }, { 12, 5 }, { 14, 7 }, { 15, 15 } };
        const char* swizzle = kSwizzles[Below(8)];
        const int size = int(strlen(swizzle));
        const int mask = kMasks[size][Below(2)];
        const int d = Below(4);
        const int s = Below(4);
        switch (Below(16)) {
        case 0:
            code.Op(0x2a + Below(2), kInt + d, mask, kInt + s, swizzle);
            break;
        case 1:
            code.Op(Below(2) ? 0x2a + Below(2) : 0x3b + Below(2), d, mask, s, swizzle);
            break;
        case 2: {
            static const int kIntegerOps[] = { 1, 2, 3, 5, 0x1d, 0x28, 0x29, 0x3b, 0x3c, 0x3d, 0x3e };
            // Integers need no Tame, since their sums and products wrap instead of leaving a
            // range.
            code.Op(kIntegerOps[Below(11)], kInt + d, mask, kInt + s, swizzle);
            break;
        }
        case 3:
            code.Op(0x2c + Below(4), kInt + d, 4, kInt + s, "z");
            break;
        case 4: // bits of floats and truth values in float registers, and back
            code.Op(0x37, kInt + kScratch, mask, s, swizzle).Op(0x38, kScratch, mask, kInt + kScratch, swizzle);
            code.Op(0x37, kInt + d, mask, kScratch, swizzle);
            code.Op(0x3a, kScratch, mask, kInt + s, swizzle).Op(0x37, kInt + d, mask, kScratch, swizzle);
            break;
        case 5:
            code.Op(0x1e, kInt + d, mask, s, swizzle).Op(0x1f, s, mask, kInt + d, swizzle);
            Tame(s, mask);
            break;
        case 6:
            code.Select(d, 12, kInt + s, "z", Below(4), "yx", Below(4), "zw");
            break;
        case 7:
            // At most four ifs are open at once. When none is open and the coin says no, the step
            // adds nothing.
            if (m_depth < 4 && Below(2)) {
                code.If(kInt + s, "y");
                m_depth++;
            } else if (m_depth > 0) {
                if (Below(2)) {
                    // The else gets a copy of its own, so that the two branches can leave
                    // different values behind.
                    code.Else().Op(0x1d, d, mask, s, swizzle);
                }
                code.EndIf();
                m_depth--;
            }
            break;
        case 8:
        case 9:
        case 10: {
            const int texture = Below(kTextures);
            // kFetchedWords may still draw 0x31: a direct fetch is decided before the question of
            // mixing comes up.
            const int opcode = texture == kWords ? 0x30 : 0x30 + Below(2); // nothing mixes words
            code.Op(opcode, d, Below(15) + 1, s, Below(2) ? "xy" : "wz", 0, texture);
            break;
        }
        case 11:
            // The opcodes from 0x23 to 0x26 are used on vectors here, so a swizzle of one letter
            // is passed over.
            if (size > 1) {
                code.Op(0x23, d, mask, s, swizzle);
                Tame(d, mask);
                code.Op(0x24, d, 1, s, swizzle).Op(0x25 + Below(2), d, mask, s, swizzle);
                Tame(d, 15);
            }
            break;
        case 12: {
            static const int kMatrixOps[] = { 1, 2, 3, 4, 0x1d, 0x20, 0x28, 0x29 };
            code.Op(kMatrixOps[Below(8)], d, 0, s, "x", 1);
            code.Op(0x21 + Below(2), s, 6, d, "x", 1);
            Tame(d, 15);
            Tame(s, 15);
            break;
        }
        default:
            code.Op(1 + Below(0x1d), d, mask, s, swizzle);
            Tame(d, mask);
            break;
        }
    }

    // Within 1000, no number at all becomes 1000, and what is nearly 0 becomes 0.
    void Tame(int reg, int mask)
    {
        // Each component is treated alone, because the comparison leaves its truth value in x of
        // integer register 0 and the next component overwrites it.
        for (int k = 0; k < 4; k++) {
            const int component = mask & 8 >> k;
            if (!component)
                continue;
            static const char* const kNames[] = { "x", "y", "z", "w" };
            // The upper limit has to come first for a NaN to end as 1000: the minimum takes its
            // second operand when the comparison fails.
            code.Op(0x09, reg, component, kLimits, "x").Op(0x0a, reg, component, kLimits, "y");
            // The magnitude goes to the scratch register, so that the sign of the value itself
            // survives: -0.5 stays -0.5, while -5e-7 is below 1e-6 and becomes 0.
            code.Op(0x18, kScratch, component, reg, kNames[k]).Op(0x2a, kScratch, component, kLimits, "z");
            code.Select(reg, component, kInt, "x", kLimits, "w", reg, kNames[k]);
        }
    }

    std::mt19937& m_random;
    int m_depth = 0;
};

// Textures of every kind, the same for all.
class Pictures {
public:
    Pictures()
    {
        // A generator of its own keeps the pictures the same whatever shaders a test draws.
        std::mt19937 random(3);
        for (int k = 0; k < kTextures; k++) {
            const bool isFetched = k >= kFetched;
            const int8_t kind = int8_t(k == kWords || k == kFetchedWords ? 1 : k >= kTwoFloats && !isFetched ? 2 : 0);
            // For the float kinds this equals the enum position: kThreeFloats is 3, and 3 - 2 + 2
            // gives 3 channels.
            const int8_t channels = kind == 2 ? int8_t(k - kTwoFloats + 2) : 4;
            // A direct fetch walks along with the output and needs its size. The sampled ones are
            // smaller, so coordinates also fall outside them.
            const int width = isFetched ? kWidth : 7;
            const int height = isFetched ? kRows : 5;
            ShaderImage& image = images[k];
            image.Set(width, height, 0, kind, channels, nullptr);
            // Four spare bytes a row make a confusion of stride and width visible.
            image.stride = width * image.PixelSize() + 4;
            m_bytes[k].resize(size_t(image.stride * height));
            for (size_t i = 0; i + 4 <= m_bytes[k].size(); i += 4) {
                const float value = float(random() % 4096) / 1024;
                // Each 16-bit word gets a value from 0 to 255.
                const uint32_t words = uint32_t(random()) & 0xff00ff;
                const uint32_t bytes = uint32_t(random());
                memcpy(&m_bytes[k][i], kind == 2 ? static_cast<const void*>(&value) : kind ? &words : &bytes, 4);
            }
            image.pixels = m_bytes[k].data();
        }
        // From the bottom up.
        images[kBytes].pixels += 4 * images[kBytes].stride;
        images[kBytes].stride *= -1;
    }

    ShaderImage images[kTextures];

private:
    std::vector<uint8_t> m_bytes[kTextures];
};

// The output with what lies around it.
std::vector<uint8_t> RunShader(ShaderProgram& runner, const Pictures& pictures, int8_t kind, int8_t channels, int lanes)
{
    // Margins and row gaps are filled with 0x55 and returned too, so a write beside the picture
    // makes the comparison fail like a wrong pixel.
    constexpr int kMargin = 64;
    ShaderImage& output = *runner.Image(0);
    output.Set(kWidth, kRows, 0, kind, channels, nullptr);
    output.stride = kWidth * output.PixelSize() + 8;
    std::vector<uint8_t> bytes(size_t(output.stride * kRows + 2 * kMargin), 0x55);
    output.pixels = bytes.data() + kMargin;
    for (int k = 0; k < kTextures; k++) {
        *runner.Image(k + 1) = pictures.images[k];
        if (k >= kFetched)
            runner.InputState(k + 1)->flags = ShaderInputState::kDirectFetch;
    }
    // Run leaves the position behind its last row, so a runner used again has to be set back to
    // the start.
    ShaderInputState& position = *runner.InputState(0);
    position.xStep = 1;
    position.yRowStep = 1;
    position.SetStart(0, 0);
    runner.Run(kWidth, kRows, lanes);
    return bytes;
}

class ShaderForms : public testing::Test {
protected:
    ShaderForms()
    {
        if (!PageHeap::Get())
            PageHeap::Create();
    }
};

} // namespace

TEST_F(ShaderForms, GiveTheSameBits)
{
    const Pictures pictures;
    std::mt19937 random(1);
    // The output kind changes with every shader; among the float outputs, odd numbers have three
    // channels.
    for (int i = 0; i < 400; i++) {
        TestShaderParser parser(RandomShader(random).code.bytes);
        ASSERT_TRUE(parser.Parse());
        const int8_t kind = int8_t(i % 3);
        const int8_t channels = kind == ShaderImage::kFloats && i % 2 ? 3 : 4;
        std::vector<uint8_t> expected;
        for (const auto& form : kForms) {
            ShaderProgram* const runner = form.make(parser.Ops().data());
            // One runner serves all lane counts, and 4 comes twice to show that the runs in
            // between leave nothing behind that changes the result.
            for (int lanes : { 1, 4, 3, 2, 4 }) {
                const auto result = RunShader(*runner, pictures, kind, channels, lanes);
                if (expected.empty())
                    expected = result;
                ASSERT_EQ(result, expected) << "shader " << i << ", " << form.name << ", " << lanes << " lanes";
            }
            // A compiler that fell back on the interpreter would pass the comparison without
            // having proved anything.
            const auto* const compiler = dynamic_cast<ShaderJitX87*>(runner);
            EXPECT_TRUE(!compiler || compiler->IsCompiled());
            DestroyShaderRunners(runner);
        }
    }
}

// Every operation on every pair of operands with rules of their own, each pair a pixel's.
TEST_F(ShaderForms, AgreeOnZerosInfinitiesAndWhatIsNoNumber)
{
    constexpr float kValues[] = { 0, -0.0f, 1, -1, 0.5f, -2.5f, 3e9f, -1e15f, 4e19f, INFINITY, -INFINITY, NAN };
    constexpr int kCount = int(std::size(kValues));
    std::vector<float> table; // two channels
    // 12 values make 144 pairs. Pixel 14 holds kValues[14 / 12] and kValues[14 % 12], that is -0
    // and 1.
    for (float first : kValues) {
        for (float second : kValues)
            table.insert(table.end(), { first, second });
    }
    for (int opcode = 0x01; opcode <= 0x3c; opcode++) {
        const bool isComparison = opcode == 0x2a || opcode == 0x2b || opcode >= 0x3b;
        if (opcode > 0x1e && !isComparison)
            continue;
        ShaderAssembler a;
        // The pair lands in x and y by direct fetch, so no sampling can alter its bits.
        a.Output(0).Op(0x30, 0, 12, 0, "xy");
        // Comparisons leave their result in integer register 0, which has to become a float before
        // the output can show it.
        if (isComparison)
            a.Op(opcode, 0, 8, 0, "y").Op(0x1f, 0, 8, kInt, "x");
        else if (opcode == 0x1e)
            a.Op(opcode, kInt, 8, 0, "y").Op(0x1f, 0, 8, kInt, "x");
        else
            a.Op(opcode, 0, 8, 0, "y");
        TestShaderParser parser(a.bytes);
        ASSERT_TRUE(parser.Parse());
        std::vector<float> expected;
        for (const auto& form : kForms) {
            for (int lanes : { 1, 4 }) {
                ShaderProgram* const runner = form.make(parser.Ops().data());
                std::vector<float> result(kCount * kCount);
                // A stride of 0 will do, as there is a single row. Its 144 pixels divide by both
                // lane counts.
                runner->Image(0)->Set(kCount * kCount, 1, 0, ShaderImage::kFloats, 1, result.data());
                runner->Image(1)->Set(kCount * kCount, 1, 0, ShaderImage::kFloats, 2, table.data());
                runner->InputState(1)->flags = ShaderInputState::kDirectFetch;
                runner->Run(kCount * kCount, 1, lanes);
                DestroyShaderRunners(runner);
                if (expected.empty())
                    expected = result;
                for (size_t i = 0; i < result.size(); i++) {
                    // Any NaN matches any other, whatever its sign and payload. The rest is
                    // compared by bits, which tells -0 from 0.
                    const bool isSame = std::isnan(expected[i])
                        ? std::isnan(result[i])
                        : std::bit_cast<uint32_t>(result[i]) == std::bit_cast<uint32_t>(expected[i]);
                    EXPECT_TRUE(isSame) << "opcode " << opcode << " of " << table[2 * i] << " and " << table[2 * i + 1]
                                        << ": " << result[i] << " instead of " << expected[i] << ", " << form.name
                                        << ", " << lanes << " lanes";
                }
            }
        }
    }
}

// The same runner goes on with another picture of the same kind.
TEST_F(ShaderForms, SampleImagesOfAnySize)
{
    ShaderAssembler a;
    // Scales the pixel centres to 3333 and 9000 times their value, then takes the nearest pixel
    // there.
    a.Output(1).OutCoord(0).Constant(1, 8, 3333).Constant(1, 4, 9000).Op(0x03, 0, 12, 1, "xy").Op(0x30, 1, 15, 0, "xy");
    TestShaderParser parser(a.bytes);
    ASSERT_TRUE(parser.Parse());
    std::vector<uint32_t> pixels(40000);
    // Each pixel carries its own index as colour. Full alpha keeps the output from limiting it.
    for (size_t i = 0; i < pixels.size(); i++)
        pixels[i] = 0xff000000 | uint32_t(i);
    const struct {
        int width;
        // Every size has 40000 pixels, so one buffer serves them all.
        int height;
    } sizes[] = { { 200, 200 }, { 40000, 1 }, { 1, 40000 }, { 10000, 4 } };
    for (const auto& form : kForms) {
        ShaderProgram* const runner = form.make(parser.Ops().data());
        for (const auto& size : sizes) {
            uint32_t out[2][kWidth];
            runner->Image(0)->Set(kWidth, 2, sizeof out[0], ShaderImage::kBytes, 4, out);
            runner->Image(1)->Set(size.width, size.height, size.width * 4, ShaderImage::kBytes, 4, pixels.data());
            runner->InputState(0)->xStep = runner->InputState(0)->yRowStep = 1;
            runner->InputState(0)->SetStart(0, 0);
            runner->Run(kWidth, 2, 4);
            for (int y = 0; y < 2; y++) {
                for (int x = 0; x < kWidth; x++) {
                    // Column 11 asks for 11.5 * 3333, cut to 38329: inside the image 40000 wide,
                    // and limited to 199 in the one 200 wide.
                    const int column = std::min(int((float(x) + 0.5f) * 3333), size.width - 1);
                    const int row = std::min(int((float(y) + 0.5f) * 9000), size.height - 1);
                    ASSERT_EQ(out[y][x], pixels[size_t(row * size.width + column)]) << form.name << ", " << size.width;
                }
            }
        }
        DestroyShaderRunners(runner);
    }
}

// Only the two compilers with XMM registers approximate. A rest of a row gets what groups get.
TEST_F(ShaderForms, ApproximateAlike)
{
    const Pictures pictures;
    std::mt19937 random(2);
    for (int i = 0; i < 40; i++) {
        TestShaderParser parser(RandomShader(random).code.bytes);
        ASSERT_TRUE(parser.Parse());
        std::vector<ShaderOp> ops = parser.Ops();
        // The flag of the header op is what allows approximations, so it is set in a copy of the
        // parsed ops.
        ops[0].flag = 1;
        std::vector<uint8_t> expected;
        for (const auto make : { Make<ShaderJitSSE>, Make<ShaderJitSSE2> }) {
            ShaderProgram* const runner = make(ops.data());
            for (int lanes : { 4, 3, 2, 1 }) {
                const auto result = RunShader(*runner, pictures, ShaderImage::kFloats, 4, lanes);
                if (expected.empty())
                    expected = result;
                ASSERT_EQ(result, expected) << "shader " << i << ", " << lanes << " lanes";
            }
            DestroyShaderRunners(runner);
        }
    }
}

TEST_F(ShaderForms, FallBackOnTheInterpreter)
{
    const Pictures pictures;
    std::mt19937 random(4);
    // The first round has a program too long to compile, the second an ordinary one whose run gets
    // no memory.
    ShaderAssembler tooLong = RandomShader(random).code;
    for (int i = 0; i < 8000; i++)
        tooLong.Op(1 + i % 2, 0, 15, 1 + i % 3, "xyzw");
    for (const bool hasMemory : { true, false }) {
        TestShaderParser parser(hasMemory ? tooLong.bytes : RandomShader(random).code.bytes);
        ASSERT_TRUE(parser.Parse());
        std::vector<uint8_t> expected;
        for (const auto& form : kForms) {
            ShaderProgram* const runner = form.make(parser.Ops().data());
            // Allocations fail from after the runner is made until the run is over, so only the
            // run has to cope.
            memoryTest.failEvery = hasMemory ? 0 : 1;
            const auto result = RunShader(*runner, pictures, ShaderImage::kBytes, 4, 4);
            memoryTest.failEvery = 0;
            if (expected.empty())
                expected = result;
            EXPECT_EQ(result, expected) << form.name;
            const auto* const compiler = dynamic_cast<ShaderJitX87*>(runner);
            EXPECT_FALSE(compiler && compiler->IsCompiled());
            DestroyShaderRunners(runner);
        }
    }
}

// An x87 stack that isn't empty spoils the next computation with long doubles, wherever it is.
TEST_F(ShaderForms, LeaveTheProcessorAsItWas)
{
    // The layout of the 28 bytes that fnstenv stores in 32-bit protected mode.
    struct {
        uint32_t control, status, tags, others[4];
    } before, after;
    const Pictures pictures;
    std::mt19937 random(5);
    const uint32_t mxcsr = _mm_getcsr();
    // fnstenv masks all x87 exceptions once it has stored the state, so fldenv loads the state
    // back at once.
    asm volatile("fnstenv %0\n\tfldenv %0" : "=m"(before));
    for (int i = 0; i < 20; i++) {
        TestShaderParser parser(RandomShader(random).code.bytes);
        ASSERT_TRUE(parser.Parse());
        for (const auto& form : kForms) {
            ShaderProgram* const runner = form.make(parser.Ops().data());
            RunShader(*runner, pictures, int8_t(i % 3), 4, 1 + i % 4);
            DestroyShaderRunners(runner);
            asm volatile("fnstenv %0\n\tfldenv %0" : "=m"(after));
            EXPECT_EQ(after.control & 0xffff, before.control & 0xffff) << form.name;
            // Two bits for each of the eight registers, and 3 means empty. The upper half of the
            // field is reserved.
            EXPECT_EQ(after.tags & 0xffff, 0xffffu) << form.name;
            // The low six bits are sticky exception flags that ordinary arithmetic sets; rounding
            // mode, masks and the treatment of denormals must be as before.
            EXPECT_EQ(_mm_getcsr() & 0xffc0, mxcsr & 0xffc0) << form.name;
        }
    }
}
