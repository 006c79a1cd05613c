#pragma once

#include "jit/IrWriter.h"

// Writes to the end of the prologue, also while the body is being written: what never changes
// while the method runs is read there once.
class PrologueRecorder final : public IrWriter {
public:
    explicit PrologueRecorder(IrWriter* next)
        : IrWriter(next)
    {
    }

    void setEnvironment(IrInstruction* env) { m_env = env; }
    IrInstruction* last() const { return m_last; } // of the prologue's instructions

    // --- Read when they are first asked for

    IrInstruction* scope();  // the CapturedScope around the method
    IrInstruction* vtable(); // of the type that declares the method
    IrInstruction* domain(); // its ScriptDomainEnv
    template <class Visit> void forEachLoad(Visit visit) const
    {
        for (IrInstruction* const load : { m_scope, m_vtable, m_domain }) {
            if (load)
                visit(load);
        }
    }

    // --- Everything that passes here is remembered as the last

    IrInstruction* writeOp0(IrOp op) override { return note(m_next->writeOp0(op)); }
    IrInstruction* writeOp1(IrOp op, IrInstruction* a) override { return note(m_next->writeOp1(op, a)); }
    IrInstruction* writeOp2(IrOp op, IrInstruction* a, IrInstruction* b) override
    {
        return note(m_next->writeOp2(op, a, b));
    }
    IrInstruction* writeOp3(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* c) override
    {
        return note(m_next->writeOp3(op, a, b, c));
    }
    IrInstruction* writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label) override
    {
        return note(m_next->writeBranch(op, condition, label));
    }
    IrInstruction* writeArithOrJump(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* label) override
    {
        return note(m_next->writeArithOrJump(op, a, b, label));
    }
    IrInstruction* writeParam(int number, ParamKind kind) override { return note(m_next->writeParam(number, kind)); }
    IrInstruction* writeConstInt(int32_t value) override { return note(m_next->writeConstInt(value)); }
    IrInstruction* writeConstDouble(double value) override { return note(m_next->writeConstDouble(value)); }
    IrInstruction* writeLoad(
        IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier) override
    {
        return note(m_next->writeLoad(op, base, displacement, regions, qualifier));
    }
    IrInstruction* writeStore(
        IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions) override
    {
        return note(m_next->writeStore(op, value, base, displacement, regions));
    }
    IrInstruction* writeCall(const CallDescriptor* descriptor, IrInstruction* const* arguments) override
    {
        return note(m_next->writeCall(descriptor, arguments));
    }
    IrInstruction* writeStackAlloc(uint32_t bytes) override { return note(m_next->writeStackAlloc(bytes)); }

private:
    IrInstruction* note(IrInstruction* written)
    {
        m_last = written;
        return written;
    }
    IrInstruction* load(IrInstruction* base, size_t offset);

    IrInstruction* m_env = nullptr;
    IrInstruction* m_last = nullptr;
    IrInstruction* m_scope = nullptr;
    IrInstruction* m_vtable = nullptr;
    IrInstruction* m_domain = nullptr;
};
