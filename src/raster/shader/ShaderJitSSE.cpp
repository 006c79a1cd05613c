/*
 * Writes SSE code for the operations that it can do on whole XMM registers and passes the others
 * to the x87 compiler. EmitOp leads the way: EmitPacked leaves a result in XMM0 and Store puts it
 * into the shader's register, while EmitOutput writes pixels itself. Load, Store and Apply share a
 * small cache of shader registers in XMM8 to XMM15. Memory is kept up to date throughout, so the
 * cache may be dropped at any time, and it must be dropped whenever other code could change a
 * shader register or an XMM register.
 */
#include "raster/shader/ShaderJitSSE.h"

#include "raster/shader/ShaderFastMath.h"

#include <algorithm>
#include <iterator>

using Code = RunnerCode;

void ShaderJitSSE::BeginRun()
{
    ShaderJitX87::BeginRun();
    // Saved for EndRun, because the control register belongs to the thread and would otherwise
    // change the arithmetic of the caller.
    m_savedMxcsr = _mm_getcsr();
    _mm_setcsr(m_savedMxcsr | _MM_FLUSH_ZERO_ON);
}

void ShaderJitSSE::EndRun()
{
    // Also takes back whatever a derived class has added to the register since it was saved.
    _mm_setcsr(m_savedMxcsr);
}

// MMX registers are those of the x87 unit, which finds its constants gone.
void ShaderJitSSE::LeaveMmx()
{
    // The flag tells of the code written so far, not of a running shader, so the switch is emitted
    // only where it is needed.
    if (!m_isMmxDirty)
        return;
    m_isMmxDirty = false;
    // EMMS marks the x87 registers as empty. Without it the pushes that follow would find the
    // stack full.
    m_code.Put(Code::kEmms);
    PushConstants();
}

void ShaderJitSSE::EmitBegin()
{
    // Nothing that held at the end of the code written before is true at the start of the new
    // code.
    m_isMmxDirty = false;
    ForgetKept();
    ShaderJitX87::EmitBegin();
}

void ShaderJitSSE::EmitOp(const ShaderOp& op)
{
    // If EmitPacked declines, it has emitted nothing, and the next attempt can start from the same
    // state.
    if (EmitPacked(op))
        return Store(0, op.dst);
    if (op.code == ShaderOp::kOutput && EmitOutput(op))
        return;
    LeaveMmx();
    // The x87 code works on the registers in memory, which leaves copies in XMM registers out of
    // date.
    ForgetKept();
    ShaderJitX87::EmitOp(op);
}

// Moves the four x and the four y positions on by one group. The steps are read when the shader
// runs.
void ShaderJitSSE::EmitAdvancePosition()
{
    const auto advance = [&](const float(&places)[4], const float& step) {
        m_code.Put(Code::kMovss, 1, Field(step));
        m_code.Put(Code::kMovaps, 0, Field(places));
        // Two unpacks spread the step over all lanes: (s, 0, 0, 0), then (s, s, 0, 0), then (s, s,
        // s, s).
        m_code.Put(Code::kUnpcklps, 1, 1);
        m_code.Put(Code::kUnpcklps, 1, 1);
        m_code.Put(Code::kAddps, 0, 1);
        m_code.Put(Code::kMovapsTo, 0, Field(places));
    };
    advance(m_inputs[0].x, m_inputs[0].xGroupStep);
    advance(m_inputs[0].y, m_inputs[0].yGroupStep);
}

// ---- Registers

void ShaderJitSSE::ForgetKept()
{
    std::ranges::fill(m_kept, 0);
}

// Entries are one more than the register number, so that 0 can mean empty. If m_kept[2] is 6,
// shader register 5 is in XMM10.
int ShaderJitSSE::Find(int reg) const
{
    const int* const found = std::ranges::find(m_kept, reg + 1);
    return found == std::end(m_kept) ? 0 : kFirstKept + int(found - m_kept);
}

void ShaderJitSSE::Load(int xmm, int reg)
{
    // A kept copy starts with lane 0, so it would be wrong for a single later lane. Store
    // therefore keeps nothing while the code is for one lane.
    if (const int kept = Find(reg))
        m_code.Put(Code::kMovaps, xmm, kept);
    else
        m_code.Put(IsWholeGroup() ? Code::kMovaps : Code::kMovss, xmm, Lane(reg, m_lanes.start));
}

void ShaderJitSSE::Store(int xmm, int reg)
{
    // Memory is written even if the value is kept as well; the fallback code and called functions
    // rely on it.
    m_code.Put(IsWholeGroup() ? Code::kMovapsTo : Code::kMovssTo, xmm, Lane(reg, m_lanes.start));
    if (!IsWholeGroup())
        return;
    // A register that is kept already gets its old place again. With two places, Find could return
    // the outdated one.
    int kept = Find(reg);
    if (!kept) {
        kept = kFirstKept + m_nextKept;
        m_kept[m_nextKept] = reg + 1;
        // The places are reused in turn, the eighth being followed by the first.
        m_nextKept = (m_nextKept + 1) % 8;
    }
    m_code.Put(Code::kMovaps, kept, xmm);
}

void ShaderJitSSE::Apply(Code::Op op, int xmm, int reg)
{
    const int kept = Find(reg);
    // A packed instruction with a memory operand reads 16 aligned bytes, which the address of a
    // single lane need not offer. That lane goes through XMM7 instead, so xmm must not be 7.
    if (kept || !IsWholeGroup()) {
        if (!kept)
            Load(7, reg);
        m_code.Put(op, xmm, kept ? kept : 7);
    } else {
        m_code.Put(op, xmm, Lane(reg, 0));
    }
}

// The order counts: callers pass op.b first, so a subtraction is op.b - op.a. MINPS and MAXPS
// return their second operand if either is NaN, here op.a.
bool ShaderJitSSE::EmitBinary(int first, Code::Op op, int second)
{
    Load(0, first);
    Apply(op, 0, second);
    return true;
}

// ---- Operations

bool ShaderJitSSE::EmitPacked(const ShaderOp& op)
{
    switch (op.code) {
    case ShaderOp::kCopy:
        Load(0, op.a);
        return true;
    case ShaderOp::kLoadX:
        m_code.Put(IsWholeGroup() ? Code::kMovaps : Code::kMovss, 0, Field(m_inputs[0].x[m_lanes.start]));
        return true;
    case ShaderOp::kLoadY:
        m_code.Put(IsWholeGroup() ? Code::kMovaps : Code::kMovss, 0, Field(m_inputs[0].y[m_lanes.start]));
        return true;
    case ShaderOp::kAdd:
        return EmitBinary(op.b, Code::kAddps, op.a);
    case ShaderOp::kSubtract:
        return EmitBinary(op.b, Code::kSubps, op.a);
    case ShaderOp::kMultiply:
        return EmitBinary(op.b, Code::kMulps, op.a);
    case ShaderOp::kDivide:
        return EmitBinary(op.b, Code::kDivps, op.a);
    case ShaderOp::kMin:
        return EmitBinary(op.b, Code::kMinps, op.a);
    case ShaderOp::kMax:
        return EmitBinary(op.b, Code::kMaxps, op.a);
    case ShaderOp::kAbs:
        Load(0, op.a);
        Call(ShaderFastAbs);
        return true;
    case ShaderOp::kReciprocal:
        // Loaded into XMM1, since the result belongs in XMM0 and the divisor is still needed.
        Load(1, op.a);
        m_code.Put(Code::kRcpps, 0, 1);
        if (!IsFast()) { // the estimate is wrong for 0 and infinity, and so is what refines it
            m_code.Put(Code::kMovaps, 0, Field(m_constants[k1]));
            m_code.Put(Code::kDivps, 0, 1);
        }
        return true;
    case ShaderOp::kSqrt:
        Load(1, op.a);
        m_code.Put(Code::kSqrtps, 0, 1);
        return true;
    case ShaderOp::kInverseSqrt:
        Load(1, op.a);
        if (IsFast()) {
            m_code.Put(Code::kRsqrtps, 0, 1);
        } else {
            m_code.Put(Code::kSqrtps, 1, 1);
            m_code.Put(Code::kMovaps, 0, Field(m_constants[k1]));
            m_code.Put(Code::kDivps, 0, 1);
        }
        return true;
    case ShaderOp::kSign:
        Load(0, op.a);
        // Two comparisons with 0 give masks for positive and negative, which cut out 1 and -1. For
        // -2 only the second holds, giving -1; for 0 and NaN neither does, giving 0.
        m_code.Put(Code::kXorps, 2, 2);
        m_code.Put(Code::kMovaps, 1, 2);
        m_code.Compare(Code::kIsLess, 1, 0);
        m_code.Compare(Code::kIsLess, 0, 2);
        m_code.Put(Code::kAndps, 1, Field(m_constants[k1]));
        m_code.Put(Code::kAndps, 0, Field(m_constants[kMinus1]));
        m_code.Put(Code::kOrps, 0, 1);
        return true;
    default:
        // The approximations serve fast precision alone; otherwise the x87 code computes these
        // functions.
        return IsFast() && EmitFastMath(op);
    }
}

bool ShaderJitSSE::EmitFastMath(const ShaderOp& op)
{
    // Arguments go into XMM0 and XMM1 and the result comes back in XMM0. They are loaded before
    // the call, after which nothing counts as kept.
    const auto unary = [&](__m128 (*function)(__m128)) {
        Load(0, op.a);
        Call(function);
        return true;
    };
    const auto binary = [&](__m128 (*function)(__m128, __m128)) {
        // The first argument is op.b: the power is op.b to the op.a, such as 2 to the 10 = 1024.
        Load(0, op.b);
        Load(1, op.a);
        Call(function);
        return true;
    };
    switch (op.code) {
    case ShaderOp::kSin:
        return unary(ShaderFastSin);
    case ShaderOp::kCos:
        return unary(ShaderFastCos);
    case ShaderOp::kTan:
        return unary(ShaderFastTan);
    case ShaderOp::kAsin:
        return unary(ShaderFastAsin);
    case ShaderOp::kAcos:
        return unary(ShaderFastAcos);
    case ShaderOp::kAtan:
        return unary(ShaderFastAtan);
    case ShaderOp::kAtan2:
        return binary(ShaderFastAtan2);
    case ShaderOp::kExp:
        return unary(ShaderFastExp);
    case ShaderOp::kExp2:
        return unary(ShaderFastExp2);
    case ShaderOp::kLog:
        return unary(ShaderFastLog);
    case ShaderOp::kLog2:
        return unary(ShaderFastLog2);
    case ShaderOp::kPow:
        return binary(ShaderFastPow);
    default:
        return false;
    }
}

// ---- Output

// XMM0 to XMM3: four channels of four pixels become four pixels of four channels.
void ShaderJitSSE::EmitTranspose()
{
    // Copies of blue and red, because the low unpacks overwrite them before the high ones need
    // them. The first pair becomes b0 g0 b1 g1 and r0 a0 r1 a1, from which the moves build b0 g0
    // r0 a0 and b1 g1 r1 a1. XMM4 and XMM5 are lost.
    m_code.Put(Code::kMovaps, 4, 0);
    m_code.Put(Code::kMovaps, 5, 2);
    m_code.Put(Code::kUnpcklps, 0, 1);
    m_code.Put(Code::kUnpcklps, 2, 3);
    m_code.Put(Code::kUnpckhps, 4, 1);
    m_code.Put(Code::kUnpckhps, 5, 3);
    m_code.Put(Code::kMovaps, 1, 0);
    m_code.Put(Code::kMovlhps, 0, 2);
    m_code.Put(Code::kMovhlps, 2, 1);
    m_code.Put(Code::kMovaps, 1, 2);
    m_code.Put(Code::kMovaps, 2, 4);
    m_code.Put(Code::kMovlhps, 2, 5);
    m_code.Put(Code::kMovhlps, 5, 4);
    m_code.Put(Code::kMovaps, 3, 5);
}

// The pixels, premultiplied and from 0 to 255, in XMM0 to XMM3: blue, green, red, alpha.
void ShaderJitSSE::EmitClampScaleTranspose(const ShaderOp& op)
{
    m_code.Put(Code::kXorps, 4, 4);
    m_code.Put(Code::kMovaps, 3, Field(m_constants[k1]));
    // Without alpha in the mask XMM3 stays 1, so the pixel is opaque and colours are limited to 1.
    if (op.mask & 1) {
        m_code.Put(Code::kMovaps, 5, 3);
        Load(3, op.dst + 3);
        // With 0 as second operand, MAXPS also turns NaN into 0.
        m_code.Put(Code::kMaxps, 3, 4);
        m_code.Put(Code::kMinps, 3, 5);
    }
    for (int k = 0; k < 3; k++) {
        Load(k, op.dst + 2 - k);
        m_code.Put(Code::kMaxps, k, 4);
        // The limit is alpha, not 1, as premultiplied colours demand. It must be applied before
        // the scaling below.
        m_code.Put(Code::kMinps, k, 3);
    }
    for (int k = 0; k < 4; k++)
        m_code.Put(Code::kMulps, k, Field(m_constants[k255]));
    EmitTranspose();
}

bool ShaderJitSSE::EmitOutput(const ShaderOp& op)
{
    const ShaderImage& image = m_images[0];
    const bool isFloat = image.kind == ShaderImage::kFloats;
    // Floats need all four components; bytes and words do without alpha, whence the 14.
    if (m_laneCount != 4 || image.channels != 4 || op.mask < (isFloat ? 15 : 14))
        return false;
    if (isFloat) {
        for (int k = 0; k < 4; k++)
            Load(k, op.dst + k);
        EmitTranspose();
        for (int k = 0; k < 4; k++)
            m_code.Put(Code::kMovupsTo, k, { Code::kR15, 16 * k });
    } else {
        EmitClampScaleTranspose(op);
        MarkMmxDirty();
        for (int k = 0; k < 4; k++) {
            // CVTPS2PI converts two floats only, so the upper two of each pixel are brought down
            // and converted apart. The two halves are then packed into four words, one pixel in an
            // MMX register.
            m_code.Put(Code::kMovhlps, 4, k);
            m_code.Put(Code::kCvtps2pi, k, k);
            m_code.Put(Code::kCvtps2pi, 4, 4);
            m_code.Put(Code::kMmxPackssdw, k, 4);
            if (image.kind == ShaderImage::kWords)
                m_code.Put(Code::kMmxMovqTo, k, { Code::kR15, 8 * k });
        }
        // Two pixels of words become 8 bytes: pixels 0 and 1 go to offset 0, pixels 2 and 3 to
        // offset 8.
        for (int k = 0; k < 4 && image.kind == ShaderImage::kBytes; k += 2) {
            m_code.Put(Code::kMmxPackuswb, k, k + 1);
            m_code.Put(Code::kMmxMovqTo, k, { Code::kR15, 4 * k });
        }
    }
    // R15 is where the next group goes, so it moves on by four pixels.
    m_code.AddImmediate(Code::kR15, 4 * image.PixelSize(), true);
    return true;
}
