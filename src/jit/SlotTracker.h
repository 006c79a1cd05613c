#pragma once

#include "jit/IrWriter.h"
#include "jit/JitContainers.h"

// The head of the chain of writers. Variables of the method live in an area of the frame, 8
// bytes each, and in another one the byte that tells how each is kept. What was stored there is
// known until the next label, so hardly any load is written.
//
// It also knows which values can't be null or undefined.
class SlotTracker final : public IrWriter {
public:
    // What all ways to a label agree upon.
    struct Snapshot {
        IrInstruction** values;
        IrInstruction** kinds;
        JitBitSet* nonNull;
    };

    SlotTracker(IrWriter* next, JitArena* arena, uint32_t slotCount);
    void setAreas(IrInstruction* values, IrInstruction* kinds); // once there are some

    IrInstruction* writeLoad(
        IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier) override;
    IrInstruction* writeStore(
        IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions) override;
    IrInstruction* writeOp1(IrOp op, IrInstruction* a) override;
    IrInstruction* writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label) override;
    IrInstruction* writeJumpTable(IrInstruction* index, uint32_t count) override;

    bool isKnownNonNull(const IrInstruction* value) const { return value->nonNullEpoch() == m_epoch; }
    // A constant speaks for itself, and 0 may stand for an array that isn't made yet.
    void addKnownNonNull(IrInstruction* value)
    {
        if (m_epoch < kLastEpoch && value->op() != IrConstInt)
            value->setNonNullEpoch(m_epoch);
    }
    void forget(uint32_t slot) { m_now.values[slot] = m_now.kinds[slot] = nullptr; }
    bool isReachable() const { return m_isReachable; }

    void snapshot(Snapshot*& snapshot); // for a jump that the label is still to come to
    // Writes a label. Without a snapshot nothing is known behind it. nonNull: the slots of which
    // the verifier knows it; null for a label that it knows nothing of.
    IrInstruction* placeLabel(Snapshot* snapshot, const JitBitSet* nonNull);

private:
    static constexpr uint32_t kLastEpoch = IrInstruction::kMaxNote;
    static constexpr uint32_t kMaxSnapshotBytes = 64 << 20;

    Snapshot newSnapshot();
    void findNonNullSlots();

    JitArena* m_arena;
    const uint32_t m_count;
    IrInstruction* m_valueArea = nullptr;
    IrInstruction* m_kindArea = nullptr;
    Snapshot m_now;     // null: unknown
    Snapshot m_nothing; // for all labels that come when the others have taken their memory
    uint32_t m_snapshotsLeft;
    // Marks the values that can't be null. A new one begins at each label; when there are no more, nothing is known any
    // longer.
    uint32_t m_epoch = 1;
    bool m_isReachable = true;
};
