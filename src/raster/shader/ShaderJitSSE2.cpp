#include "raster/shader/ShaderJitSSE2.h"

#include "memory/PageHeap.h"
#include "raster/shader/ShaderFastMath.h"
#include "raster/shader/SseWriter.h"

#include <algorithm>
#include <cstring>

namespace {

// Longer ones are left to the interpreter: their code would take more memory than it saves time.
constexpr size_t kMaxCompiledOps = 100000;
constexpr size_t kCodePage = 4096;

int DeepestIf(const ShaderOp* ops)
{
    const ShaderOp* end = ops + ops->dst;
    const ShaderOp* first = std::find_if(ops, end, [](const ShaderOp& op) { return op.code == ShaderOp::kIf; });
    return first == end ? 0 : first->a;
}

} // namespace

ShaderJitSSE2::ShaderJitSSE2(const ShaderOp* ops, const ShaderImage* images)
    : ShaderInterpreter(ops, images, kLaneMask + 1 + DeepestIf(ops))
    , m_ownSlots(ops->b)
{
    std::fill_n(m_registers[Own(kOne)].f, 4, 1.0f);
    std::fill_n(m_registers[Own(kMinusOne)].f, 4, -1.0f);
    std::fill_n(m_registers[Own(kIntegerOne)].i, 4, 1);
    std::fill_n(m_registers[Own(kAllBits)].i, 4, -1);
    std::fill_n(m_registers[Own(kMagnitude)].i, 4, 0x7fffffff);
}

ShaderJitSSE2::~ShaderJitSSE2()
{
    if (m_code)
        FreeCodeMemory(m_code, m_codeSize);
}

void ShaderJitSSE2::Run(int width, int rows, int laneCount)
{
    if (!m_tried)
        Compile();
    for (int i = 0; i < 4; i++)
        m_registers[Own(kLaneMask)].i[i] = i < laneCount ? -1 : 0;
    ShaderInterpreter::Run(width, rows, laneCount);
}

void ShaderJitSSE2::RunGroup()
{
    if (!m_code)
        return ShaderInterpreter::RunGroup();
    memcpy(m_registers[Own(kX)].f, m_inputs[0].x, sizeof(Register));
    memcpy(m_registers[Own(kY)].f, m_inputs[0].y, sizeof(Register));
    reinterpret_cast<void (*)(Register*)>(m_code)(m_registers);
}

void ShaderJitSSE2::Compile()
{
    m_tried = true;
    if (m_ops.size() > kMaxCompiledOps)
        return;
    SseWriter code;
    std::vector<size_t> jumps; // out of the open branches
    code.Enter();
    for (const ShaderOp& op : m_ops) {
        const int outer = Mask() - 1;
        switch (op.code) {
        case ShaderOp::kIf:
            code.Register(SseWriter::kXor, 0, 0);
            code.Slot(SseWriter::kIntEqual, 0, op.dst);
            code.Slot(SseWriter::kAndNot, 0, Mask());
            m_depth++;
            code.Slot(SseWriter::kStore, 0, Mask());
            code.LanesToEdx();
            jumps.push_back(code.JumpIfEdxIsZero());
            break;
        case ShaderOp::kElse:
            code.Land(jumps.back());
            code.Slot(SseWriter::kLoad, 0, Mask());
            code.Slot(SseWriter::kAndNot, 0, outer);
            code.Slot(SseWriter::kStore, 0, Mask());
            code.LanesToEdx();
            jumps.back() = code.JumpIfEdxIsZero();
            break;
        case ShaderOp::kEndIf:
            code.Land(jumps.back());
            jumps.pop_back();
            m_depth--;
            break;
        case ShaderOp::kHeader:
        case ShaderOp::kValue:
        case ShaderOp::kEnd:
            break;
        default:
            EmitOp(code, op);
        }
    }
    code.Leave();

    const size_t size = (code.Bytes().size() + kCodePage - 1) / kCodePage * kCodePage;
    void* memory = AllocCodeMemory(size, kMayFail);
    if (!memory)
        return;
    if (CommitCodeMemory(memory, size)) {
        memcpy(memory, code.Bytes().data(), code.Bytes().size());
        if (SetCodeMemoryExecutable(memory, size, true)) {
            m_code = memory;
            m_codeSize = size;
            return;
        }
    }
    FreeCodeMemory(memory, size);
}

// Each of the emitters leaves the result in XMM0, or answers false and writes nothing.
void ShaderJitSSE2::EmitOp(SseWriter& code, const ShaderOp& op)
{
    if (EmitArithmetic(code, op) || EmitComparison(code, op) || EmitRounding(code, op) || EmitFastMath(code, op))
        EmitStore(code, op.dst);
    else
        EmitCall(code, op);
}

bool ShaderJitSSE2::EmitArithmetic(SseWriter& code, const ShaderOp& op)
{
    const auto binary = [&](int first, SseWriter::Op operation, int second) {
        code.Slot(SseWriter::kLoad, 0, first);
        code.Slot(operation, 0, second);
        return true;
    };
    switch (op.code) {
    case ShaderOp::kCopy:
        code.Slot(SseWriter::kLoad, 0, op.a);
        return true;
    case ShaderOp::kLoadX:
        code.Slot(SseWriter::kLoad, 0, Own(kX));
        return true;
    case ShaderOp::kLoadY:
        code.Slot(SseWriter::kLoad, 0, Own(kY));
        return true;
    case ShaderOp::kAdd:
        return binary(op.b, SseWriter::kAdd, op.a);
    case ShaderOp::kSubtract:
        return binary(op.b, SseWriter::kSubtract, op.a);
    case ShaderOp::kMultiply:
        return binary(op.b, SseWriter::kMultiply, op.a);
    case ShaderOp::kDivide:
        return binary(op.b, SseWriter::kDivide, op.a);
    case ShaderOp::kMin:
        return binary(op.b, SseWriter::kMin, op.a);
    case ShaderOp::kMax:
        return binary(op.b, SseWriter::kMax, op.a);
    case ShaderOp::kAbs:
        return binary(op.a, SseWriter::kAnd, Own(kMagnitude));
    case ShaderOp::kReciprocal:
        return binary(Own(kOne), SseWriter::kDivide, op.a);
    case ShaderOp::kSqrt:
        code.Slot(SseWriter::kSqrt, 0, op.a);
        return true;
    case ShaderOp::kInverseSqrt:
        code.Slot(SseWriter::kSqrt, 1, op.a);
        code.Slot(SseWriter::kLoad, 0, Own(kOne));
        code.Register(SseWriter::kDivide, 0, 1);
        return true;
    case ShaderOp::kFloatToInt:
        code.Slot(SseWriter::kToInt, 0, op.a);
        return true;
    case ShaderOp::kIntToFloat:
        code.Slot(SseWriter::kFromInt, 0, op.a);
        return true;
    case ShaderOp::kIntAdd:
        return binary(op.b, SseWriter::kIntAdd, op.a);
    case ShaderOp::kIntSubtract:
        return binary(op.b, SseWriter::kIntSubtract, op.a);
    case ShaderOp::kNot:
        return binary(op.a, SseWriter::kXor, Own(kAllBits));
    case ShaderOp::kOr:
        return binary(op.b, SseWriter::kOr, op.a);
    case ShaderOp::kAnd:
        return binary(op.b, SseWriter::kAnd, op.a);
    case ShaderOp::kXor:
        return binary(op.b, SseWriter::kXor, op.a);
    default:
        return false;
    }
}

bool ShaderJitSSE2::EmitComparison(SseWriter& code, const ShaderOp& op)
{
    // All bits where it holds, then 1; the complement by AndNot.
    const auto floats = [&](SseWriter::Condition condition, SseWriter::Op last, OwnSlot one) {
        code.Slot(SseWriter::kLoad, 0, op.b);
        code.Compare(0, op.a, condition);
        code.Slot(last, 0, Own(one));
        return true;
    };
    const auto integers = [&](int first, SseWriter::Op compare, int second, SseWriter::Op last) {
        code.Slot(SseWriter::kLoad, 0, first);
        code.Slot(compare, 0, second);
        code.Slot(last, 0, Own(kIntegerOne));
        return true;
    };
    switch (op.code) {
    case ShaderOp::kStep:
        return floats(SseWriter::kLess, SseWriter::kAndNot, kOne);
    case ShaderOp::kEqual:
        return floats(SseWriter::kEqual, SseWriter::kAnd, kIntegerOne);
    case ShaderOp::kNotEqual:
        return floats(SseWriter::kNotEqual, SseWriter::kAnd, kIntegerOne);
    case ShaderOp::kLessThan:
        return floats(SseWriter::kLess, SseWriter::kAnd, kIntegerOne);
    case ShaderOp::kLessThanEqual:
        return floats(SseWriter::kLessEqual, SseWriter::kAnd, kIntegerOne);
    case ShaderOp::kIntEqual:
        return integers(op.b, SseWriter::kIntEqual, op.a, SseWriter::kAnd);
    case ShaderOp::kIntNotEqual:
        return integers(op.b, SseWriter::kIntEqual, op.a, SseWriter::kAndNot);
    case ShaderOp::kIntLessThan:
        return integers(op.a, SseWriter::kIntGreater, op.b, SseWriter::kAnd);
    case ShaderOp::kIntLessThanEqual:
        return integers(op.b, SseWriter::kIntGreater, op.a, SseWriter::kAndNot);
    case ShaderOp::kSign:
        code.Register(SseWriter::kXor, 1, 1);
        code.Compare(1, op.a, SseWriter::kLess); // 0 < a
        code.Slot(SseWriter::kAnd, 1, Own(kOne));
        code.Register(SseWriter::kXor, 2, 2);
        code.Slot(SseWriter::kLoad, 0, op.a);
        code.CompareRegister(0, 2, SseWriter::kLess);
        code.Slot(SseWriter::kAnd, 0, Own(kMinusOne));
        code.Register(SseWriter::kOr, 0, 1);
        return true;
    case ShaderOp::kClearIfZero:
        code.Register(SseWriter::kXor, 0, 0);
        code.Slot(SseWriter::kIntEqual, 0, op.a);
        code.Slot(SseWriter::kAndNot, 0, op.dst);
        return true;
    case ShaderOp::kSelect:
        code.Slot(SseWriter::kLoad, 0, op.a);
        code.Slot(SseWriter::kIntEqual, 0, Own(kIntegerOne));
        code.Register(SseWriter::kLoad, 1, 0);
        code.Slot(SseWriter::kAnd, 0, op.b);
        code.Slot(SseWriter::kAndNot, 1, op.c);
        code.Register(SseWriter::kOr, 0, 1);
        return true;
    default:
        return false;
    }
}

bool ShaderJitSSE2::EmitRounding(SseWriter& code, const ShaderOp& op)
{
    const auto subtractFrom = [&](int slot) {
        code.Register(SseWriter::kLoad, 1, 0);
        code.Slot(SseWriter::kLoad, 0, slot);
        code.Register(SseWriter::kSubtract, 0, 1);
        return true;
    };
    switch (op.code) {
    case ShaderOp::kFloor:
    case ShaderOp::kCeil:
    case ShaderOp::kFract:
        code.Slot(SseWriter::kLoad, 0, op.a);
        code.Call(op.code == ShaderOp::kCeil ? ShaderCeil4 : ShaderFloor4);
        return op.code != ShaderOp::kFract || subtractFrom(op.a);
    case ShaderOp::kMod:
        code.Slot(SseWriter::kLoad, 0, op.b);
        code.Slot(SseWriter::kDivide, 0, op.a);
        code.Call(ShaderFloor4);
        code.Slot(SseWriter::kMultiply, 0, op.a);
        return subtractFrom(op.b);
    default:
        return false;
    }
}

bool ShaderJitSSE2::EmitFastMath(SseWriter& code, const ShaderOp& op)
{
    if (!m_ops[0].flag)
        return false;
    const auto unary = [&](__m128 (*function)(__m128)) {
        code.Slot(SseWriter::kLoad, 0, op.a);
        code.Call(function);
        return true;
    };
    const auto binary = [&](__m128 (*function)(__m128, __m128)) {
        code.Slot(SseWriter::kLoad, 0, op.b);
        code.Slot(SseWriter::kLoad, 1, op.a);
        code.Call(function);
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

void ShaderJitSSE2::EmitStore(SseWriter& code, int slot)
{
    if (m_depth > 0) {
        code.Slot(SseWriter::kLoad, 1, Mask());
        code.Register(SseWriter::kAnd, 0, 1);
        code.Slot(SseWriter::kAndNot, 1, slot);
        code.Register(SseWriter::kOr, 0, 1);
    }
    code.Slot(SseWriter::kStore, 0, slot);
}

void ShaderJitSSE2::EmitCall(SseWriter& code, const ShaderOp& op)
{
    code.Slot(SseWriter::kLoad, 0, Mask());
    code.LanesToEdx();
    code.SetRdi(this);
    code.SetRsi(&op);
    code.Call(RunForLanes);
}

void ShaderJitSSE2::RunForLanes(ShaderJitSSE2* runner, const ShaderOp* op, int lanes)
{
    if (lanes == (1 << runner->m_laneCount) - 1)
        return runner->RunOp(*op, { 0, runner->m_laneCount });
    for (int lane = 0; lane < runner->m_laneCount; lane++) {
        if (lanes & 1 << lane)
            runner->RunOp(*op, { lane, lane + 1 });
    }
}

ShaderProgram* CreateShaderRunners(const ShaderOp* ops, const ShaderImage* images, bool parallel)
{
    ShaderProgram* first = new ShaderJitSSE2(ops, images);
    for (int k = 1; parallel && k < ShaderProgram::kMaxRunners; k++)
        first->m_runners[k] = new ShaderJitSSE2(ops, images);
    return first;
}
