#include "jit/SlotTracker.h"

#include <algorithm>

SlotTracker::SlotTracker(IrWriter* next, JitArena* arena, uint32_t slotCount)
    : IrWriter(next)
    , m_arena(arena)
    , m_count(slotCount)
    , m_now(newSnapshot())
    , m_nothing(newSnapshot())
    , m_snapshotsLeft(kMaxSnapshotBytes / (slotCount * 2 * sizeof(IrInstruction*) + 1))
{
}

SlotTracker::Snapshot SlotTracker::newSnapshot()
{
    return { m_arena->allocZeroed<IrInstruction*>(m_count), m_arena->allocZeroed<IrInstruction*>(m_count),
        m_arena->make<JitBitSet>(m_arena, m_count) };
}

void SlotTracker::setAreas(IrInstruction* values, IrInstruction* kinds)
{
    m_valueArea = values;
    m_kindArea = kinds;
}

// --- Variables

IrInstruction* SlotTracker::writeLoad(
    IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier)
{
    if (base != m_valueArea && base != m_kindArea)
        return m_next->writeLoad(op, base, displacement, regions, qualifier);
    const uint32_t slot = uint32_t(base == m_valueArea ? displacement / 8 : displacement);
    IrInstruction*& known = (base == m_valueArea ? m_now.values : m_now.kinds)[slot];
    if (!known) {
        known = m_next->writeLoad(op, base, displacement, regions, qualifier);
        if (base == m_valueArea && m_now.nonNull->get(slot))
            addKnownNonNull(known);
    }
    return known;
}

IrInstruction* SlotTracker::writeStore(
    IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions)
{
    if (base == m_kindArea) {
        if (m_now.kinds[displacement] == value)
            return nullptr;
        m_now.kinds[displacement] = value;
    } else if (base == m_valueArea) {
        const uint32_t slot = uint32_t(displacement / 8);
        m_now.values[slot] = value;
        if (isKnownNonNull(value))
            m_now.nonNull->set(slot);
        else
            m_now.nonNull->reset(slot);
    }
    return m_next->writeStore(op, value, base, displacement, regions);
}

// --- Ways

IrInstruction* SlotTracker::writeOp1(IrOp op, IrInstruction* a)
{
    if (op == IrRetInt || op == IrRetDouble)
        m_isReachable = false;
    return m_next->writeOp1(op, a);
}

IrInstruction* SlotTracker::writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label)
{
    IrInstruction* const branch = m_next->writeBranch(op, condition, label);
    if (branch && branch->op() == IrJump)
        m_isReachable = false;
    return branch;
}

IrInstruction* SlotTracker::writeJumpTable(IrInstruction* index, uint32_t count)
{
    m_isReachable = false;
    return m_next->writeJumpTable(index, count);
}

void SlotTracker::findNonNullSlots()
{
    for (uint32_t i = 0; i < m_count; i++) {
        if (m_now.values[i] && isKnownNonNull(m_now.values[i]))
            m_now.nonNull->set(i);
    }
}

void SlotTracker::snapshot(Snapshot*& snapshot)
{
    if (!snapshot && m_snapshotsLeft == 0)
        snapshot = &m_nothing;
    if (snapshot == &m_nothing)
        return;
    findNonNullSlots();
    if (!snapshot) {
        m_snapshotsLeft--;
        snapshot = m_arena->make<Snapshot>(newSnapshot());
        std::copy_n(m_now.values, m_count, snapshot->values);
        std::copy_n(m_now.kinds, m_count, snapshot->kinds);
        snapshot->nonNull->unite(*m_now.nonNull);
        return;
    }
    for (uint32_t i = 0; i < m_count; i++) {
        if (snapshot->values[i] != m_now.values[i])
            snapshot->values[i] = nullptr;
        if (snapshot->kinds[i] != m_now.kinds[i])
            snapshot->kinds[i] = nullptr;
    }
    snapshot->nonNull->intersect(*m_now.nonNull);
}

IrInstruction* SlotTracker::placeLabel(Snapshot* snapshot, const JitBitSet* nonNull)
{
    if (snapshot) {
        std::copy_n(snapshot->values, m_count, m_now.values);
        std::copy_n(snapshot->kinds, m_count, m_now.kinds);
    } else {
        std::fill_n(m_now.values, m_count, nullptr);
        std::fill_n(m_now.kinds, m_count, nullptr);
    }
    m_now.nonNull->clear();
    if (snapshot)
        m_now.nonNull->unite(*snapshot->nonNull);
    if (nonNull)
        m_now.nonNull->unite(*nonNull);
    if (m_epoch < kLastEpoch)
        m_epoch++;
    for (uint32_t i = 0; i < m_count; i++) {
        if (m_now.values[i] && m_now.nonNull->get(i))
            addKnownNonNull(m_now.values[i]);
    }
    m_isReachable = true;
    return m_next->writeOp0(IrLabel);
}
