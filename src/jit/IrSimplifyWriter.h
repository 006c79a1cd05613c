#pragma once

#include "jit/IrWriter.h"

// Computes what is known already, and writes the cheaper of two forms.
class IrSimplifyWriter final : public IrWriter {
public:
    using IrWriter::IrWriter;

    IrInstruction* writeOp1(IrOp op, IrInstruction* a) override;
    IrInstruction* writeOp2(IrOp op, IrInstruction* a, IrInstruction* b) override;
    IrInstruction* writeOp3(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* c) override;
    IrInstruction* writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label) override;
    IrInstruction* writeArithOrJump(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* label) override;
    IrInstruction* writeLoad(
        IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier) override;

private:
    // Null when there is nothing to gain.
    IrInstruction* foldSameOperand(IrOp op, IrInstruction* a);
    IrInstruction* foldInts(IrOp op, int32_t x, int32_t y);
    IrInstruction* foldDoubles(IrOp op, double x, double y);
    IrInstruction* foldWithZero(IrOp op, IrInstruction* a, IrInstruction* zero);
    IrInstruction* foldWithMinusOne(IrOp op, IrInstruction* a, IrInstruction* minusOne);
    IrInstruction* foldWithOne(IrOp op, IrInstruction* a, IrInstruction* one);
};
