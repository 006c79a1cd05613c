#include "raster/shader/ShaderOptimizer.h"

#include <cstddef>

namespace {

bool IsBranch(const ShaderOp& op)
{
    return op.code == ShaderOp::kIf || op.code == ShaderOp::kElse || op.code == ShaderOp::kEndIf;
}

bool IsComputation(const ShaderOp& op)
{
    return op.code <= ShaderOp::kClearIfZero || op.code == ShaderOp::kLoadX || op.code == ShaderOp::kLoadY
        || op.code == ShaderOp::kSelect;
}

bool HasLeftOperand(uint8_t code)
{
    return (code >= ShaderOp::kAdd && code <= ShaderOp::kAtan2)
        || (code >= ShaderOp::kEqual && code <= ShaderOp::kLessThanEqual)
        || (code >= ShaderOp::kIntAdd && code <= ShaderOp::kIntLessThanEqual && code != ShaderOp::kNot)
        || code == ShaderOp::kSample || code == ShaderOp::kSelect;
}

// Calls with each field that names a register to read and may name another one instead.
template <class Visit> void ForEachOperand(ShaderOp& op, Visit visit)
{
    if (op.code <= ShaderOp::kClearIfZero || op.code == ShaderOp::kSample || op.code == ShaderOp::kSelect)
        visit(op.a);
    if (HasLeftOperand(op.code))
        visit(op.b);
    if (op.code == ShaderOp::kSelect)
        visit(op.c);
    if (op.code == ShaderOp::kIf)
        visit(op.dst);
}

// A copy holds until it or its original is written, and up to the next branch.
class Copies {
public:
    explicit Copies(size_t registers)
        : m_states(registers)
    {
    }

    void Replace(int32_t& reg) const
    {
        const State& state = m_states[size_t(reg)];
        if (state.section == m_section && m_states[size_t(state.original)].writes == state.writesOfOriginal)
            reg = state.original;
    }
    void Write(int32_t reg)
    {
        m_states[size_t(reg)].writes++;
        m_states[size_t(reg)].section = 0;
    }
    void Copy(int32_t reg, int32_t original)
    {
        Write(reg);
        if (reg == original)
            return;
        State& state = m_states[size_t(reg)];
        state.original = original;
        state.writesOfOriginal = m_states[size_t(original)].writes;
        state.section = m_section;
    }
    void Branch() { m_section++; }

private:
    struct State {
        int32_t original = 0;
        uint32_t writes = 0;
        uint32_t writesOfOriginal = 0;
        uint32_t section = 0; // in which it became a copy
    };

    std::vector<State> m_states;
    uint32_t m_section = 1;
};

void ForwardCopies(std::vector<ShaderOp>& ops)
{
    Copies copies(size_t(ops[0].b));
    for (ShaderOp& op : ops) {
        ForEachOperand(op, [&](int32_t& reg) { copies.Replace(reg); });
        if (IsBranch(op))
            copies.Branch();
        else if (op.code == ShaderOp::kCopy)
            copies.Copy(op.dst, op.a);
        else if (IsComputation(op))
            copies.Write(op.dst);
        for (int k = 0; k < 4 && op.code == ShaderOp::kSample; k++)
            copies.Write(op.dst + k);
    }
}

// From the end to the start, with the registers that are read further on. Without removing,
// every operation counts.
void FollowReads(std::vector<ShaderOp>& ops, std::vector<bool>& isRead, bool removes)
{
    int depth = 0;
    for (size_t i = ops.size(); i-- > 1;) {
        ShaderOp& op = ops[i];
        depth += op.code == ShaderOp::kEndIf ? 1 : op.code == ShaderOp::kIf ? -1 : 0;
        if (IsComputation(op)) {
            if (removes && (!isRead[size_t(op.dst)] || (op.code == ShaderOp::kCopy && op.dst == op.a))) {
                op.code = ShaderOp::kHeader;
                continue;
            }
            // A branch that is not taken leaves the old value.
            isRead[size_t(op.dst)] = depth > 0 || op.code == ShaderOp::kClearIfZero;
        }
        for (int k = 0; k < 4 && op.code == ShaderOp::kOutput; k++)
            isRead[size_t(op.dst + k)] = true;
        ForEachOperand(op, [&](int32_t reg) { isRead[size_t(reg)] = true; });
    }
}

} // namespace

void OptimizeShader(std::vector<ShaderOp>& ops)
{
    ForwardCopies(ops);
    // The next group of pixels may read what this one leaves.
    std::vector<bool> isRead(size_t(ops[0].b));
    FollowReads(ops, isRead, false);
    FollowReads(ops, isRead, true);
}
