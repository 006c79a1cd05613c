#include "jit/DeadStores.h"

#include <algorithm>

// Each pass brings what is read behind a jump backwards to one more of a chain of them. Code
// that needs more passes was made to take long; it keeps its stores.
static constexpr uint32_t kMaxPasses = 16;

DeadStores::DeadStores(JitArena* arena, const Areas& areas, IrInstruction* handler)
    : m_arena(arena)
    , m_areas(areas)
    , m_handler(handler)
    , m_labels(arena)
    , m_live(arena, areas.count)
    , m_usage(arena->allocZeroed<Usage>(areas.count))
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
        m_findsSteadyLoads = hasLoops;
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
        const uint32_t changes = instruction->changesBehindUse();
        if (removes || m_pass == 1)
            instruction->clearNote();
        if (instruction->op() == IrStart)
            return;
        visit(instruction, removes);
        if (!removes || !m_findsSteadyLoads)
            continue;
        if (isFromVariable(instruction) && changes == usageOf(instruction).changes + 1)
            instruction->setSteady();
        noteOperands(instruction);
    }
}

bool DeadStores::isFromVariable(const IrInstruction* instruction) const
{
    return IR_SHAPE[instruction->op()] == IrShape::Load && instruction->base() == m_areas.values;
}

// A load remembers how many changes its variable had seen at the last use: the first that is
// read.
void DeadStores::noteOperands(const IrInstruction* instruction)
{
    constexpr uint32_t kMaxChanges = IrInstruction::kMaxNote - 1;
    VisitOperands(instruction, [this](IrInstruction* operand) {
        if (isFromVariable(operand) && operand->changesBehindUse() == 0 && usageOf(operand).changes < kMaxChanges)
            operand->setChangesBehindUse(usageOf(operand).changes + 1);
    });
}

DeadStores::LiveSets& DeadStores::setsOf(const IrInstruction* label)
{
    if (const uint32_t known = m_labels.find(ToWord(label)))
        return *FromWord<LiveSets>(known);
    LiveSets* const sets = m_arena->make<LiveSets>(m_arena, m_areas.count);
    sets->next = m_firstLabel;
    m_firstLabel = sets;
    m_labels.set(ToWord(label), ToWord(sets));
    return *sets;
}

void DeadStores::jumpTo(const IrInstruction* label)
{
    LiveSets& sets = setsOf(label);
    const bool isBehindHandler = m_handler && setsOf(m_handler).placedIn != m_pass;
    if (sets.placedIn != m_pass && !sets.isInLoop && !isBehindHandler) {
        sets.isInLoop = true;
        m_loopDepth++;
    }
    sets.awaitedIn = m_pass;
    m_live.unite(sets);
}

void DeadStores::placeLabel(IrInstruction* label)
{
    LiveSets& sets = setsOf(label);
    if (sets.unite(m_live) && sets.awaitedIn == m_pass)
        m_hasGrown = true;
    if (sets.isInLoop)
        m_loopDepth--;
    sets.isInLoop = false;
    sets.placedIn = m_pass;
    sets.label = label;
}

static constexpr uint32_t kMaxUses = 1u << 30;

uint32_t DeadStores::loopWeight() const
{
    constexpr uint32_t kMaxDepth = 5;
    return m_loopDepth > 0 ? 1u << 3 * std::min(m_loopDepth, kMaxDepth) : 0;
}

void DeadStores::countUse(uint32_t slot)
{
    m_usage[slot].inLoops = std::min(m_usage[slot].inLoops + loopWeight(), kMaxUses);
}

// The function behind a call may read a variable whose address it gets.
void DeadStores::readAddress(const IrInstruction* value)
{
    int32_t offset = 0;
    if (value->op() == IrAddInt && value->operand(2)->op() == IrConstInt) {
        offset = value->operand(2)->intValue();
        value = value->operand(1);
    }
    if (value == m_areas.values) {
        m_live.values.set(uint32_t(offset / 8));
        m_usage[offset / 8].isInFrame = true;
    } else if (value == m_areas.kinds) {
        m_live.kinds.set(uint32_t(offset));
    }
}

void DeadStores::visitCall(const IrInstruction* call, bool removes)
{
    if (removes)
        m_callsInLoops = std::min(m_callsInLoops + loopWeight(), kMaxUses);
    const CallDescriptor& function = call->descriptor();
    if (m_handler && !function.isPure())
        jumpTo(m_handler);
    for (int i = function.argumentCount(); i-- > 0;)
        readAddress(call->argumentFromEnd(i));
}

void DeadStores::visitLoad(uint32_t slot, IrOp op, bool removes)
{
    m_live.values.set(slot);
    m_usage[slot].isDouble |= op == IrLoadDouble;
    m_usage[slot].isWord |= op == IrLoad32;
    m_usage[slot].isInFrame |= op != IrLoadDouble && op != IrLoad32;
    if (removes)
        countUse(slot);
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
    if (isValue && removes) {
        if (slot < m_areas.count - m_areas.meetings)
            countUse(slot);
        m_usage[slot].changes++;
    }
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
            visitLoad(uint32_t(instruction->displacement() / 8), instruction->op(), removes);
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
        visitCall(instruction, removes);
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
    case IrLabel:
        placeLabel(instruction);
        break;
    default:
        break;
    }
}

// Answers its place.
int32_t DeadStores::takeMostUsed(bool isDouble, uint32_t least)
{
    Usage* most = nullptr;
    for (Usage* usage = m_usage; usage < m_usage + m_areas.count; usage++) {
        const bool fits = !usage->isInFrame && usage->isDouble == isDouble && usage->isWord != isDouble;
        if (fits && usage->inLoops > (most ? most->inLoops : least))
            most = usage;
    }
    if (!most)
        return RegisterVariables::kNone;
    most->inLoops = 0;
    return int32_t(most - m_usage) * 8;
}

RegisterVariables DeadStores::chooseVariables()
{
    RegisterVariables chosen;
    if (m_keepsAll || !m_hasValueStores)
        return chosen;
    chosen.area = m_areas.values;
    chosen.handler = m_handler;
    for (uint32_t i = 0; i < RegisterVariables::kCount; i++) {
        // A word that is stored and loaded at each call should be used often in between.
        const bool isKept = i < RegisterVariables::kDoubles + RegisterVariables::kKept;
        chosen.places[i] = takeMostUsed(i < RegisterVariables::kDoubles, isKept ? 0 : m_callsInLoops / 2);
    }
    for (const LiveSets* sets = m_firstLabel; sets; sets = sets->next) {
        uint32_t bits = 0;
        for (uint32_t i = 0; i < RegisterVariables::kCount; i++) {
            if (chosen.places[i] >= 0 && sets->values.get(uint32_t(chosen.places[i] / 8)))
                bits |= 1u << i;
        }
        if (sets->label)
            sets->label->setLiveVariables(bits);
    }
    return chosen;
}
