/*
 * Executes a shader's ops on groups of one to four pixels, where each register holds one value per
 * pixel, its lane. The constructor copies the ops and links the branches; Run then prepares the
 * images, loads the constants and goes through rows and groups. For each group RunOps walks the
 * ops and RunOp hands them to the float, integer or sampling code, until WriteOutput stores the
 * pixels. Registers, pixel pointers and positions are shared state: FinishGroup and FinishRow move
 * the latter two on, so they have to follow each group and row in that order.
 */
#include "raster/shader/ShaderInterpreter.h"

#include "raster/shader/ShaderMath.h"
#include "raster/shader/ShaderSampling.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <immintrin.h>

namespace {

// Follows the rounding mode in MXCSR, by default to the nearest and halves to even: 127.5 becomes
// 128 and 2.5 becomes 2. A NaN or a value out of range gives INT_MIN.
int RoundToInt(float x)
{
    return _mm_cvtss_si32(_mm_set_ss(x));
}

// A NaN becomes 0.
float Clamp(float x, float high)
{
    return x > 0 ? std::min(x, high) : 0;
}

int Divide(int dividend, int divisor)
{
    // Both cases would trap in the processor's division. INT_MIN / -1 keeps the wrapped result,
    // INT_MIN.
    if (divisor == 0)
        return 0;
    return dividend == INT_MIN && divisor == -1 ? dividend : dividend / divisor;
}

} // namespace

// The header op carries the sizes: dst counts the ops, b the registers. The registers lie directly
// in front of the object, so whoever allocates it must leave room for b of them there.
ShaderInterpreter::ShaderInterpreter(const ShaderOp* ops, const ShaderImage* images)
    : m_ops(ops, ops + ops->dst)
    , m_registers(reinterpret_cast<Register*>(this) - ops->b)
{
    steps = ops->dst;
    // Registers a program reads without having written them start as 0.
    std::fill_n(m_registers, ops->b, Register());
    if (images)
        std::copy_n(images, kMaxImages, m_images);
    // Constants are gathered here, so that Run can load them once instead of for every group.
    for (const ShaderOp& op : m_ops) {
        if (op.code == ShaderOp::kValue)
            m_values.push_back({ op.dst, op.c });
    }
    LinkBranches();
}

// An if learns where its false branch begins (a) and where it ends (c); an
// else, where it ends (a).
void ShaderInterpreter::LinkBranches()
{
    std::vector<size_t> open;
    std::vector<size_t> elses;
    for (size_t i = 0; i < m_ops.size(); i++) {
        ShaderOp& op = m_ops[i];
        if (op.code == ShaderOp::kIf) {
            open.push_back(i);
            // 0 stands for no else; op 0 is the header, so no else can have that index.
            elses.push_back(0);
        } else if (op.code == ShaderOp::kElse) {
            elses.back() = i;
        } else if (op.code == ShaderOp::kEndIf) {
            ShaderOp& start = m_ops[open.back()];
            start.c = int(i);
            start.a = int(elses.back() ? elses.back() + 1 : i);
            if (elses.back())
                m_ops[elses.back()].a = int(i);
            open.pop_back();
            elses.pop_back();
        }
    }
}

void ShaderInterpreter::Run(int width, int rows, int laneCount)
{
    if (laneCount < 1 || laneCount > 4)
        return;
    m_laneCount = laneCount;
    // Only whole groups are drawn: of 7 pixels, 4 lanes cover 4. The rest of the row takes another
    // run with fewer lanes.
    m_rowWidth = width - width % laneCount;
    // PrepareInputs computes its steps from the lane count and row width, so both are set before
    // it.
    if (m_rowWidth <= 0 || !PrepareInputs())
        return;
    // Loaded again in every run and into all four lanes, so neither an earlier run nor its lane
    // count matters.
    for (const Value& value : m_values)
        std::fill_n(m_registers[value.reg].i, 4, value.bits);
    BeginRun();
    // Cancelling takes effect between rows; a row that has begun is finished, and EndRun is still
    // reached.
    for (int row = 0; row < rows && !(cancelled && *cancelled); row++) {
        if (rowsStarted)
            ++*rowsStarted;
        RunRow();
        FinishRow();
    }
    EndRun();
}

// False when the program would read or write an image that isn't there.
bool ShaderInterpreter::PrepareInputs()
{
    const auto bound = [](const ShaderImage& image) { return image.pixels && image.width > 0 && image.height > 0; };
    // Counts the images before the first gap: with 0 and 2 bound but not 1, the count is 1.
    m_boundImages = int(std::find_if_not(std::begin(m_images), std::end(m_images), bound) - m_images);
    // The header's c is the highest image number the program uses, and image 0 is the output, so c
    // + 1 images are needed.
    if (m_boundImages < m_ops[0].c + 1)
        return false;
    for (int k = 0; k < m_boundImages; k++) {
        const ShaderImage& image = m_images[k];
        ShaderInputState& input = m_inputs[k];
        // The byte and word paths write four channels whatever the image says, so another count is
        // refused.
        if (image.kind != ShaderImage::kFloats && image.channels != 4) {
            TraceAssert();
            return false;
        }
        // Lanes hold neighbouring pixels, so each of them moves on by a whole group.
        input.xGroupStep = float(m_laneCount) * input.xStep;
        input.yGroupStep = float(m_laneCount) * input.yStep;
        // The pixel pointer starts over with each run, but the position goes on from where it was;
        // callers set it anew to draw from the start.
        input.pixel = image.pixels;
        input.pixelStep = input.rowSkip = 0;
        // Besides the output, only images fetched directly without a fixed pixel are walked. For a
        // fixed pixel the step stays 0, so every lane reads the same one.
        const uint32_t fetch = input.flags & (ShaderInputState::kDirectFetch | ShaderInputState::kFixedPixel);
        if (k == 0 || fetch == ShaderInputState::kDirectFetch) {
            input.pixelStep = image.PixelSize();
            // Leads from behind the last drawn pixel to the next row. With a stride of 28 bytes
            // and 4 pixels of 4 bytes drawn, that is 12. A negative stride works the same way
            // upwards.
            input.rowSkip = image.stride - m_rowWidth * input.pixelStep;
        }
    }
    return true;
}

void ShaderInterpreter::RunRow()
{
    for (int x = 0; x < m_rowWidth; x += m_laneCount) {
        RunOps(0, m_ops.size(), { 0, m_laneCount });
        FinishGroup();
    }
}

// Runs the ops from first up to, but not including, end. Lanes may disagree about a condition, so
// an outer if is run once for each lane; ifs inside it then concern a single lane and are plain
// jumps. The recursion is therefore never deeper than one call.
void ShaderInterpreter::RunOps(size_t first, size_t end, Lanes lanes)
{
    // The outermost call starts at the header, op 0, which is no if. A call for one lane starts at
    // the if itself.
    const bool oneByOne = first > 0; // inside an if
    for (size_t i = first; i < end; i++) {
        const ShaderOp& op = m_ops[i];
        if (op.code == ShaderOp::kElse) {
            // Reaching an else means that the true branch has just ended. The loop's increment
            // then steps over the end as well.
            i = size_t(op.a);
        } else if (op.code != ShaderOp::kIf) {
            RunOp(op, lanes);
        } else if (oneByOne) {
            if (!m_registers[op.dst].i[lanes.start])
                i = size_t(op.a) - 1;
        } else {
            for (int lane = lanes.start; lane < lanes.end; lane++)
                RunOps(i, size_t(op.c), { lane, lane + 1 });
            i = size_t(op.c);
        }
    }
}

void ShaderInterpreter::RunOp(const ShaderOp& op, Lanes lanes)
{
    // The dispatch relies on the order of the op codes: float ops before kIntAdd, integer ops up
    // to kClearIfZero, then the rest. A new op has to be placed in the range that handles it.
    if (op.code < ShaderOp::kIntAdd)
        return RunFloatOp(op, lanes);
    if (op.code <= ShaderOp::kClearIfZero)
        return RunIntegerOp(op, lanes);
    const size_t size = size_t(lanes.end - lanes.start) * sizeof(float);
    // Only the lanes asked for are written. Inside an if the others belong to pixels that may have
    // taken the other branch.
    float* target = m_registers[op.dst].f + lanes.start;
    switch (op.code) {
    case ShaderOp::kSample:
        return Sample(op, lanes);
    case ShaderOp::kLoadX:
        memcpy(target, m_inputs[0].x + lanes.start, size);
        break;
    case ShaderOp::kLoadY:
        memcpy(target, m_inputs[0].y + lanes.start, size);
        break;
    case ShaderOp::kOutput:
        // Takes no lanes: the whole group is stored at once.
        return WriteOutput(op);
    case ShaderOp::kSelect:
        // Exactly 1 chooses b, and any other value c, while an if accepts everything but 0. Values
        // are copied as integers to keep their bits.
        for (int i = lanes.start; i < lanes.end; i++)
            m_registers[op.dst].i[i] = m_registers[m_registers[op.a].i[i] == 1 ? op.b : op.c].i[i];
        break;
    default:
        break;
    }
}

void ShaderInterpreter::RunFloatOp(const ShaderOp& op, Lanes lanes)
{
    Register& d = m_registers[op.dst];
    const Register& ra = m_registers[op.a];
    const Register& rb = m_registers[op.b];
    // The left operand is b and the right one a, so kSubtract is b - a. Ops with one operand take
    // a. Each lane is read before it is written, so dst may be one of the operands.
    const auto each = [&](auto compute) {
        for (int i = lanes.start; i < lanes.end; i++)
            d.f[i] = compute(rb.f[i], ra.f[i]);
    };
    const auto eachToInt = [&](auto compute) {
        for (int i = lanes.start; i < lanes.end; i++)
            d.i[i] = compute(rb.f[i], ra.f[i]);
    };
    switch (op.code) {
    case ShaderOp::kCopy:
        // Copied as integers, because a register may hold any bits and a float load on the x87
        // changes a signalling NaN.
        for (int i = lanes.start; i < lanes.end; i++)
            d.i[i] = ra.i[i];
        break;
    case ShaderOp::kAdd:
        each([](float b, float a) { return b + a; });
        break;
    case ShaderOp::kSubtract:
        each([](float b, float a) { return b - a; });
        break;
    case ShaderOp::kMultiply:
        each([](float b, float a) { return b * a; });
        break;
    case ShaderOp::kDivide:
        each([](float b, float a) { return b / a; });
        break;
    case ShaderOp::kMin:
        // The order of operands matters for a NaN, as the comparison is then false and a is the
        // result: b = NaN and a = 1000 give 1000, but a = NaN gives NaN. minss with b as its
        // destination does the same.
        each([](float b, float a) { return a > b ? b : a; });
        break;
    case ShaderOp::kMax:
        each([](float b, float a) { return a < b ? b : a; });
        break;
    case ShaderOp::kMod:
        // The result takes the sign of the divisor, unlike fmod: -1 mod 3 is -1 - floor(-1/3) * 3
        // = 2.
        each([](float b, float a) { return b - floorf(b / a) * a; });
        break;
    case ShaderOp::kPow:
        each(JitPowFloat);
        break;
    case ShaderOp::kStep:
        // a is compared with b in this form so that a NaN on either side gives 1.
        each([](float b, float a) { return a > b ? 0.0f : 1.0f; });
        break;
    case ShaderOp::kAtan2:
        each(ShaderAtan2);
        break;
    case ShaderOp::kAbs:
        each([](float, float a) { return fabsf(a); });
        break;
    case ShaderOp::kReciprocal:
        each([](float, float a) { return 1 / a; });
        break;
    case ShaderOp::kSin:
        each([](float, float a) { return ShaderSin(a); });
        break;
    case ShaderOp::kCos:
        each([](float, float a) { return ShaderCos(a); });
        break;
    case ShaderOp::kTan:
        each([](float, float a) { return ShaderTan(a); });
        break;
    case ShaderOp::kAsin:
        each([](float, float a) { return ShaderAsin(a); });
        break;
    case ShaderOp::kAcos:
        each([](float, float a) { return ShaderAcos(a); });
        break;
    case ShaderOp::kAtan:
        each([](float, float a) { return ShaderAtan2(a, 1); });
        break;
    case ShaderOp::kSign:
        // Both zeros and a NaN fail the two comparisons and give +0.
        each([](float, float a) { return a < 0 ? -1.0f : a > 0 ? 1.0f : 0.0f; });
        break;
    case ShaderOp::kSqrt:
        each([](float, float a) { return sqrtf(a); });
        break;
    case ShaderOp::kInverseSqrt:
        each([](float, float a) { return 1 / sqrtf(a); });
        break;
    case ShaderOp::kExp:
        each([](float, float a) { return JitExpFloat(a); });
        break;
    case ShaderOp::kExp2:
        each([](float, float a) { return JitExp2Float(a); });
        break;
    case ShaderOp::kLog:
        each([](float, float a) { return ShaderLog(a); });
        break;
    case ShaderOp::kLog2:
        each([](float, float a) { return ShaderLog2(a); });
        break;
    case ShaderOp::kFloor:
        each([](float, float a) { return floorf(a); });
        break;
    case ShaderOp::kCeil:
        each([](float, float a) { return ceilf(a); });
        break;
    case ShaderOp::kFract:
        // Never negative for finite values: -0.25 gives -0.25 - (-1) = 0.75.
        each([](float, float a) { return a - floorf(a); });
        break;
    case ShaderOp::kEqual:
        // Comparisons store the integer 1 or 0, the 1 being what kSelect looks for. With a NaN
        // only kNotEqual is true.
        eachToInt([](float b, float a) { return b == a; });
        break;
    case ShaderOp::kNotEqual:
        eachToInt([](float b, float a) { return b != a; });
        break;
    case ShaderOp::kLessThan:
        eachToInt([](float b, float a) { return b < a; });
        break;
    case ShaderOp::kLessThanEqual:
        eachToInt([](float b, float a) { return b <= a; });
        break;
    case ShaderOp::kFloatToInt:
        eachToInt([](float, float a) { return RoundToInt(a); });
        break;
    default:
        break;
    }
}

void ShaderInterpreter::RunIntegerOp(const ShaderOp& op, Lanes lanes)
{
    Register& d = m_registers[op.dst];
    const Register& ra = m_registers[op.a];
    const Register& rb = m_registers[op.b];
    const auto each = [&](auto compute) {
        for (int i = lanes.start; i < lanes.end; i++)
            d.i[i] = int(compute(rb.i[i], ra.i[i]));
    };
    switch (op.code) { // sums and products wrap
    case ShaderOp::kIntAdd:
        // The operands are taken as unsigned, since overflow of signed ones would be undefined.
        each([](uint32_t b, uint32_t a) { return b + a; });
        break;
    case ShaderOp::kIntSubtract:
        each([](uint32_t b, uint32_t a) { return b - a; });
        break;
    case ShaderOp::kIntMultiply:
        each([](uint32_t b, uint32_t a) { return b * a; });
        break;
    case ShaderOp::kIntDivide:
        each(Divide);
        break;
    case ShaderOp::kNot:
        each([](int, int a) { return ~a; });
        break;
    case ShaderOp::kOr:
        each([](int b, int a) { return b | a; });
        break;
    case ShaderOp::kAnd:
        each([](int b, int a) { return b & a; });
        break;
    case ShaderOp::kXor:
        each([](int b, int a) { return b ^ a; });
        break;
    case ShaderOp::kIntEqual:
        each([](int b, int a) { return b == a; });
        break;
    case ShaderOp::kIntNotEqual:
        each([](int b, int a) { return b != a; });
        break;
    case ShaderOp::kIntLessThan:
        each([](int b, int a) { return b < a; });
        break;
    case ShaderOp::kIntLessThanEqual:
        each([](int b, int a) { return b <= a; });
        break;
    case ShaderOp::kIntToFloat:
        // Written through f, which each can't do. Beyond 2^24 not every integer has a float of its
        // own, so the value is rounded.
        for (int i = lanes.start; i < lanes.end; i++)
            d.f[i] = float(ra.i[i]);
        break;
    case ShaderOp::kClearIfZero:
        for (int i = lanes.start; i < lanes.end; i++)
            d.i[i] = ra.i[i] ? d.i[i] : 0;
        break;
    default:
        break;
    }
}

// Fills up to four registers in a row from dst, one for each channel in the mask. A direct fetch
// is tested first and ignores both the coordinates and the flag for mixing.
void ShaderInterpreter::Sample(const ShaderOp& op, Lanes lanes)
{
    const ShaderInputState& input = m_inputs[op.input];
    const ShaderImage& image = m_images[op.input];
    float* target = m_registers[op.dst].f;
    const float* x = m_registers[op.a].f;
    const float* y = m_registers[op.b].f;
    if (input.flags & ShaderInputState::kDirectFetch) {
        for (int i = lanes.start; i < lanes.end; i++)
            ShaderUnpackPixel(image, input.pixel + i * input.pixelStep, i, op.mask, target);
    } else if (!op.flag) {
        for (int i = lanes.start; i < lanes.end; i++)
            ShaderSampleNearest(image, i, x[i] + input.xOffset, y[i] + input.yOffset, op.mask, target);
    } else if (image.kind == ShaderImage::kWords) {
        // Mixing is not available for words, so the target registers keep what they had.
        TraceAssert();
    } else {
        const float offsets[2] = { input.xOffset, input.yOffset };
        // The coordinates are passed from the first lane on, while the target remains the start of
        // the register.
        x += lanes.start;
        y += lanes.start;
        if (image.kind == ShaderImage::kFloats)
            ShaderSampleBilinearFloat(lanes.start, lanes.end, x, y, offsets, image.width, image.height, image.stride,
                image.channels, op.mask, image.pixels, target);
        else
            ShaderSampleBilinear8(lanes.start, lanes.end, x, y, offsets, image.width, image.height, image.stride,
                op.mask, image.pixels, target);
    }
}

// Bytes and words are premultiplied: no colour exceeds the alpha. Without alpha
// in the mask the picture is opaque.
void ShaderInterpreter::WriteOutput(const ShaderOp& op)
{
    const ShaderImage& image = m_images[0];
    const Register* color = m_registers + op.dst;
    for (int i = 0; i < m_laneCount; i++) {
        uint8_t* pixel = m_inputs[0].pixel + i * m_inputs[0].pixelStep;
        if (image.kind == ShaderImage::kFloats) {
            for (int k = 0; k < image.channels; k++) {
                // Floats are stored as they are, without limits, and channels outside the mask
                // keep what the picture had. Bytes and words get 0 there.
                if (op.mask & 8 >> k)
                    memcpy(pixel + 4 * k, &color[k].f[i], 4);
            }
            continue;
        }
        const float alpha = op.mask & 1 ? Clamp(color[3].f[i], 1) : 1;
        // With alpha 0.5, red 0.8 is limited to 0.5 and 0.5 * 255 = 127.5 becomes 128, the same as
        // the alpha. Limiting before rounding is what keeps a colour from exceeding it.
        const auto value = [&](int k) { return op.mask & 8 >> k ? RoundToInt(Clamp(color[k].f[i], alpha) * 255) : 0; };
        // In memory blue comes first, then green, red and alpha, while the registers begin with
        // red.
        const int values[4] = { value(2), value(1), value(0), RoundToInt(alpha * 255) };
        for (int k = 0; k < 4; k++) {
            if (image.kind == ShaderImage::kWords) {
                // A word holds the same 0 to 255 as a byte, not the full 16 bits.
                const uint16_t word = uint16_t(values[k]);
                memcpy(pixel + 2 * k, &word, 2);
            } else {
                pixel[k] = uint8_t(values[k]);
            }
        }
    }
}

void ShaderInterpreter::FinishGroup()
{
    for (int k = 0; k < m_boundImages; k++)
        m_inputs[k].pixel += m_inputs[k].pixelStep * m_laneCount;
    ShaderInputState& position = m_inputs[0];
    // Lanes beyond the count take no part; FinishRow sets them again with the others.
    for (int i = 0; i < m_laneCount; i++) {
        position.x[i] += position.xGroupStep;
        position.y[i] += position.yGroupStep;
    }
}

void ShaderInterpreter::FinishRow()
{
    for (int k = 0; k < m_boundImages; k++)
        m_inputs[k].pixel += m_inputs[k].rowSkip;
    ShaderInputState& position = m_inputs[0];
    for (int i = 0; i < 4; i++) {
        // Each row starts from the kept start of the row before, not from where the groups ended,
        // so rounding errors along a row don't add up from row to row.
        position.x[i] = position.rowX[i] += position.xRowStep;
        position.y[i] = position.rowY[i] += position.yRowStep;
    }
}
