#include "jit/DeadStores.h"

// Each pass brings what is read behind a jump backwards to one more of a chain of them. Code
// that needs more passes was made to take long; it keeps its stores.
static constexpr uint32_t kMaxPasses = 16;

DeadStores::DeadStores(JitArena* arena, const Areas& areas, IrInstruction* handler, uint32_t codeLength)
    : m_arena(arena)
    , m_areas(areas)
    , m_handler(handler)
    , m_labels(arena, 256 + codeLength / 4)
    , m_live(arena, areas.count)
{
}

void DeadStores::remove(IrInstruction* last, bool hasLoops)
{
    if (hasLoops || m_handler) {
        do {
            m_hasGrown = false;
            pass(last, false);
        } while (m_hasGrown && m_pass < kMaxPasses);
        m_keepsAll = m_hasGrown;
    }
    pass(last, true);
}

void DeadStores::pass(IrInstruction* last, bool removes)
{
    m_pass++;
    m_live.clear();
    IrReader reader(last);
    for (;;) {
        IrInstruction* const instruction = reader.read();
        if (removes)
            instruction->setAssemblerBits(0);
        if (instruction->op() == IrStart)
            return;
        visit(instruction, removes);
    }
}

DeadStores::LiveSets& DeadStores::setsOf(const IrInstruction* label)
{
    if (const uint32_t known = m_labels.find(ToWord(label)))
        return *FromWord<LiveSets>(known);
    LiveSets* const sets = m_arena->make<LiveSets>(m_arena, m_areas.count);
    m_labels.set(ToWord(label), ToWord(sets));
    return *sets;
}

void DeadStores::jumpTo(const IrInstruction* label)
{
    LiveSets& sets = setsOf(label);
    sets.awaitedIn = m_pass;
    m_live.unite(sets);
}

// The function behind a call may read a variable whose address it gets.
void DeadStores::readAddress(const IrInstruction* value)
{
    int32_t offset = 0;
    if (value->op() == IrAddInt && value->operand(2)->op() == IrConstInt) {
        offset = value->operand(2)->intValue();
        value = value->operand(1);
    }
    if (value == m_areas.values)
        m_live.values.set(uint32_t(offset / 8));
    else if (value == m_areas.kinds)
        m_live.kinds.set(uint32_t(offset));
}

void DeadStores::visitCall(const IrInstruction* call)
{
    const CallDescriptor& function = call->descriptor();
    if (m_handler && !function.isPure())
        jumpTo(m_handler);
    for (int i = function.argumentCount(); i-- > 0;)
        readAddress(call->argumentFromEnd(i));
}

void DeadStores::visitStore(IrInstruction* store, bool removes)
{
    const bool isValue = store->base() == m_areas.values;
    if (!isValue && store->base() != m_areas.kinds)
        return;
    JitBitSet& live = isValue ? m_live.values : m_live.kinds;
    const uint32_t slot = uint32_t(isValue ? store->displacement() / 8 : store->displacement());
    if (removes && !m_keepsAll && !live.get(slot)) {
        store->becomeLink(PreviousInMemory(store));
        return;
    }
    live.reset(slot);
    (isValue ? m_hasValueStores : m_hasKindStores) |= removes;
}

void DeadStores::visit(IrInstruction* instruction, bool removes)
{
    switch (instruction->op()) {
    case IrRetInt:
    case IrRetDouble:
        m_live.clear();
        break;
    case IrLoadS8:
    case IrLoadU8:
    case IrLoad32:
    case IrLoadDouble:
        if (instruction->base() == m_areas.values)
            m_live.values.set(uint32_t(instruction->displacement() / 8));
        else if (instruction->base() == m_areas.kinds)
            m_live.kinds.set(uint32_t(instruction->displacement()));
        break;
    case IrStore8:
    case IrStore32:
    case IrStoreDouble:
        visitStore(instruction, removes);
        break;
    case IrCallVoid:
    case IrCallInt:
    case IrCallDouble:
        visitCall(instruction);
        break;
    case IrJump:
        m_live.clear();
        jumpTo(instruction->operand(2));
        break;
    case IrJumpIfTrue:
    case IrJumpIfFalse:
        jumpTo(instruction->operand(2));
        break;
    case IrAddIntOrJump:
    case IrSubIntOrJump:
    case IrMulIntOrJump:
        jumpTo(instruction->operand(3));
        break;
    case IrJumpTable:
        m_live.clear();
        for (uint32_t i = 0; i < instruction->targetCount(); i++)
            jumpTo(instruction->target(i));
        break;
    case IrLabel: {
        LiveSets& sets = setsOf(instruction);
        if (sets.unite(m_live) && sets.awaitedIn == m_pass)
            m_hasGrown = true;
        break;
    }
    default:
        break;
    }
}
