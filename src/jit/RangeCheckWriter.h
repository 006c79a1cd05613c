#pragma once

#include "jit/PrologueRecorder.h"

// Checks accesses to domain memory. Those at small distances from one address share a check: it
// grows with them, as long as nobody can tell that it comes too early.
class RangeCheckWriter final : public IrWriter {
public:
    // Stores to the given regions are seen by code that catches the error of an access behind them.
    RangeCheckWriter(IrWriter* next, PrologueRecorder* prologue, RegionSet seenStores)
        : IrWriter(next)
        , m_prologue(prologue)
        , m_seenStores(seenStores)
    {
    }

    // Takes the constant part of the address into the displacement. Answers where the memory
    // begins; failure is the jump for addresses outside of it, if there is a new one.
    IrInstruction* checkAccess(IrInstruction*& address, int32_t size, int32_t& displacement, IrInstruction*& failure);

    IrInstruction* writeOp0(IrOp op) override;
    IrInstruction* writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label) override;
    IrInstruction* writeStore(
        IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions) override;
    IrInstruction* writeCall(const CallDescriptor* descriptor, IrInstruction* const* arguments) override;

private:
    bool widen(int64_t low, int64_t high);
    void reset();

    PrologueRecorder* m_prologue;
    const RegionSet m_seenStores;
    IrInstruction* m_memory = nullptr; // loaded since the last reset
    IrInstruction* m_memorySize = nullptr;
    IrInstruction* m_address = nullptr; // of the check at hand; null for none
    IrInstruction* m_lowest = nullptr;  // its two sums
    IrInstruction* m_room = nullptr;
    int64_t m_low = 0; // what it covers
    int64_t m_high = 0;
    bool m_canWiden = false;
};
