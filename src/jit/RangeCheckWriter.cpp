#include "jit/RangeCheckWriter.h"

#include "jit/IrEmitter.h"
#include "vm/ScriptDomain.h"

#include <algorithm>

static constexpr int64_t kWidest = ScriptDomainEnv::kMinMemory; // no memory is smaller

void RangeCheckWriter::reset()
{
    m_memory = m_memorySize = m_address = nullptr;
}

IrInstruction* RangeCheckWriter::writeOp0(IrOp op)
{
    if (op == IrLabel)
        reset();
    return m_next->writeOp0(op);
}

IrInstruction* RangeCheckWriter::writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label)
{
    m_canWiden = false; // the accesses behind it may never come
    return m_next->writeBranch(op, condition, label);
}

IrInstruction* RangeCheckWriter::writeStore(
    IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions)
{
    if (regions & m_seenStores)
        m_canWiden = false;
    return m_next->writeStore(op, value, base, displacement, regions);
}

IrInstruction* RangeCheckWriter::writeCall(const CallDescriptor* descriptor, IrInstruction* const* arguments)
{
    if (!descriptor->isPure())
        reset(); // the memory may be another one
    return m_next->writeCall(descriptor, arguments);
}

// The constants of the check are written anew, into the prologue, where nobody else uses them.
bool RangeCheckWriter::widen(int64_t low, int64_t high)
{
    if (low >= m_low && high <= m_high)
        return true;
    low = std::min(low, m_low);
    high = std::max(high, m_high);
    if (!m_canWiden || high - low > kWidest)
        return false;
    m_lowest->setOperand(2, m_prologue->writeConstInt(int32_t(low)));
    m_room->setOperand(2, m_prologue->writeConstInt(int32_t(high - low)));
    m_low = low;
    m_high = high;
    return true;
}

IrInstruction* RangeCheckWriter::checkAccess(
    IrInstruction*& address, int32_t size, int32_t& displacement, IrInstruction*& failure)
{
    while ((address->op() == IrAddInt || address->op() == IrSubInt) && address->operand(2)->op() == IrConstInt) {
        const int64_t part = address->operand(2)->intValue();
        const int64_t sum = displacement + (address->op() == IrAddInt ? part : -part);
        if (sum != int32_t(sum) || sum > INT32_MAX - size)
            break;
        displacement = int32_t(sum);
        address = address->operand(1);
    }
    failure = nullptr;
    const int64_t low = displacement;
    const int64_t high = low + size;
    if (!m_memory) {
        const auto load = [this](size_t offset) {
            return m_next->writeLoad(IrLoad32, m_prologue->domain(), int32_t(ScriptDomainEnv::memoryOffset() + offset),
                kObjectRegion, LoadQualifier::Volatile);
        };
        m_memory = load(offsetof(ScriptDomainEnv::Memory, data));
        m_memorySize = load(offsetof(ScriptDomainEnv::Memory, size));
    }
    if (m_address == address && widen(low, high))
        return m_memory;

    // Straight to the next writer: script values must not share what is patched later.
    m_lowest = m_next->writeOp2(IrAddInt, address, m_next->writeConstInt(int32_t(low)));
    m_room = m_next->writeOp2(IrSubInt, m_memorySize, m_next->writeConstInt(size));
    IrInstruction* const isInside = m_next->writeOp2(IrLeUint, m_lowest, m_room);
    failure = m_next->writeBranch(IrJumpIfFalse, isInside, nullptr);
    m_address = address;
    m_low = low;
    m_high = high;
    m_canWiden = true;
    return m_memory;
}
