#pragma once

#include "jit/IrBuffer.h"

// A link of the chain through which instructions are written. Each may change what it is asked
// for, or answer with something that exists already; by itself it hands everything on. So what
// comes back need not be new, nor of the opcode asked for. A branch that is never taken gives null.
//
// Writers lie in the arena of the compilation, whose end is theirs.
class IrWriter {
public:
    explicit IrWriter(IrWriter* next)
        : m_next(next)
    {
    }
    IrWriter(const IrWriter&) = delete;
    IrWriter& operator=(const IrWriter&) = delete;

    void setNext(IrWriter* next) { m_next = next; }

    virtual IrInstruction* writeOp0(IrOp op) { return m_next->writeOp0(op); }
    virtual IrInstruction* writeOp1(IrOp op, IrInstruction* a) { return m_next->writeOp1(op, a); }
    virtual IrInstruction* writeOp2(IrOp op, IrInstruction* a, IrInstruction* b) { return m_next->writeOp2(op, a, b); }
    virtual IrInstruction* writeOp3(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* c)
    {
        return m_next->writeOp3(op, a, b, c);
    }
    virtual IrInstruction* writeExit(IrOp op, IrInstruction* condition, IrInstruction* exitRecord)
    {
        return m_next->writeExit(op, condition, exitRecord);
    }
    virtual IrInstruction* writeArithOrExit(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* exitRecord)
    {
        return m_next->writeArithOrExit(op, a, b, exitRecord);
    }
    // A label that comes later is null and set when there is one.
    virtual IrInstruction* writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label)
    {
        return m_next->writeBranch(op, condition, label);
    }
    virtual IrInstruction* writeArithOrJump(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* label)
    {
        return m_next->writeArithOrJump(op, a, b, label);
    }
    virtual IrInstruction* writeParam(int number, ParamKind kind) { return m_next->writeParam(number, kind); }
    virtual IrInstruction* writeConstInt(int32_t value) { return m_next->writeConstInt(value); }
    virtual IrInstruction* writeConstDouble(double value) { return m_next->writeConstDouble(value); }
    virtual IrInstruction* writeLoad(
        IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier)
    {
        return m_next->writeLoad(op, base, displacement, regions, qualifier);
    }
    virtual IrInstruction* writeStore(
        IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions)
    {
        return m_next->writeStore(op, value, base, displacement, regions);
    }
    // The arguments in the order of the function's own.
    virtual IrInstruction* writeCall(const CallDescriptor* descriptor, IrInstruction* const* arguments)
    {
        return m_next->writeCall(descriptor, arguments);
    }
    virtual IrInstruction* writeStackAlloc(uint32_t bytes) { return m_next->writeStackAlloc(bytes); }
    virtual IrInstruction* writeJumpTable(IrInstruction* index, uint32_t count)
    {
        return m_next->writeJumpTable(index, count);
    }
    virtual IrInstruction* writeNote(const char* text) { return m_next->writeNote(text); }
    virtual IrInstruction* writeLink(IrInstruction* target) { return m_next->writeLink(target); }

protected:
    ~IrWriter() = default;

    static bool fitsDisplacement(int32_t displacement) { return displacement == int16_t(displacement); }

    IrWriter* m_next;
};

// The end of the chain.
class IrBufferWriter final : public IrWriter {
public:
    explicit IrBufferWriter(IrBuffer* buffer)
        : IrWriter(nullptr)
        , m_buffer(buffer)
    {
    }

    IrInstruction* writeOp0(IrOp op) override;
    IrInstruction* writeOp1(IrOp op, IrInstruction* a) override;
    IrInstruction* writeOp2(IrOp op, IrInstruction* a, IrInstruction* b) override;
    IrInstruction* writeOp3(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* c) override;
    IrInstruction* writeExit(IrOp op, IrInstruction* condition, IrInstruction* exitRecord) override;
    IrInstruction* writeArithOrExit(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* exitRecord) override;
    IrInstruction* writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label) override;
    IrInstruction* writeArithOrJump(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* label) override;
    IrInstruction* writeParam(int number, ParamKind kind) override;
    IrInstruction* writeConstInt(int32_t value) override;
    IrInstruction* writeConstDouble(double value) override;
    IrInstruction* writeLoad(
        IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier) override;
    IrInstruction* writeStore(
        IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions) override;
    IrInstruction* writeCall(const CallDescriptor* descriptor, IrInstruction* const* arguments) override;
    IrInstruction* writeStackAlloc(uint32_t bytes) override;
    IrInstruction* writeJumpTable(IrInstruction* index, uint32_t count) override;
    IrInstruction* writeNote(const char* text) override;
    IrInstruction* writeLink(IrInstruction* target) override;

private:
    IrInstruction* writeWords(IrOp op, std::initializer_list<uint32_t> words);
    void fitDisplacement(IrInstruction*& base, int32_t& displacement);

    IrBuffer* m_buffer;
};
