#include "jit/IrWriter.h"

IrInstruction* IrBufferWriter::writeWords(IrOp op, std::initializer_list<uint32_t> words)
{
    IrInstruction* const instruction = m_buffer->append(op);
    int n = 0;
    for (const uint32_t word : words)
        instruction->setWord(++n, word);
    return instruction;
}

IrInstruction* IrBufferWriter::writeOp0(IrOp op)
{
    return writeWords(op, {});
}

IrInstruction* IrBufferWriter::writeOp1(IrOp op, IrInstruction* a)
{
    return writeWords(op, { ToWord(a) });
}

IrInstruction* IrBufferWriter::writeOp2(IrOp op, IrInstruction* a, IrInstruction* b)
{
    return writeWords(op, { ToWord(a), ToWord(b) });
}

IrInstruction* IrBufferWriter::writeOp3(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* c)
{
    return writeWords(op, { ToWord(a), ToWord(b), ToWord(c) });
}

IrInstruction* IrBufferWriter::writeExit(IrOp op, IrInstruction* condition, IrInstruction* exitRecord)
{
    return writeOp2(op, condition, exitRecord);
}

IrInstruction* IrBufferWriter::writeArithOrExit(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* exitRecord)
{
    return writeOp3(op, a, b, exitRecord);
}

IrInstruction* IrBufferWriter::writeBranch(IrOp op, IrInstruction* condition, IrInstruction* label)
{
    return writeOp2(op, condition, label);
}

IrInstruction* IrBufferWriter::writeArithOrJump(IrOp op, IrInstruction* a, IrInstruction* b, IrInstruction* label)
{
    return writeOp3(op, a, b, label);
}

IrInstruction* IrBufferWriter::writeParam(int number, ParamKind kind)
{
    IrInstruction* const param = writeWords(IrParam, { uint32_t(number) | uint32_t(kind) << 8 });
    if (kind == ParamKind::SavedRegister)
        m_buffer->savedRegisters[number] = param;
    return param;
}

IrInstruction* IrBufferWriter::writeConstInt(int32_t value)
{
    return writeWords(IrConstInt, { uint32_t(value) });
}

IrInstruction* IrBufferWriter::writeConstDouble(double value)
{
    const uint64_t bits = std::bit_cast<uint64_t>(value);
    return writeWords(IrConstDouble, { uint32_t(bits >> 32), uint32_t(bits) });
}

void IrBufferWriter::fitDisplacement(IrInstruction*& base, int32_t& displacement)
{
    if (fitsDisplacement(displacement))
        return;
    base = writeOp2(IrAddInt, base, writeConstInt(displacement));
    displacement = 0;
}

IrInstruction* IrBufferWriter::writeLoad(
    IrOp op, IrInstruction* base, int32_t displacement, RegionSet regions, LoadQualifier qualifier)
{
    fitDisplacement(base, displacement);
    const uint32_t packed = uint16_t(displacement) | uint32_t(RegionCode(regions)) << 16 | uint32_t(qualifier) << 24;
    return writeWords(op, { ToWord(base), packed });
}

IrInstruction* IrBufferWriter::writeStore(
    IrOp op, IrInstruction* value, IrInstruction* base, int32_t displacement, RegionSet regions)
{
    fitDisplacement(base, displacement);
    const uint32_t packed = uint16_t(displacement) | uint32_t(RegionCode(regions)) << 16;
    return writeWords(op, { ToWord(value), ToWord(base), packed });
}

IrInstruction* IrBufferWriter::writeCall(const CallDescriptor* descriptor, IrInstruction* const* arguments)
{
    const int count = descriptor->argumentCount();
    uint32_t* const words = m_buffer->arena()->allocZeroed<uint32_t>(count);
    for (int i = 0; i < count; i++)
        words[i] = ToWord(arguments[count - 1 - i]);
    const CallKind result = descriptor->result();
    const IrOp op = result == CallKind::None ? IrCallVoid : result == CallKind::Double ? IrCallDouble : IrCallInt;
    return writeWords(op, { ToWord(descriptor), ToWord(words) });
}

IrInstruction* IrBufferWriter::writeStackAlloc(uint32_t bytes)
{
    return writeWords(IrStackAlloc, { bytes / 4 + (bytes % 4 != 0) });
}

IrInstruction* IrBufferWriter::writeJumpTable(IrInstruction* index, uint32_t count)
{
    return writeWords(IrJumpTable, { ToWord(index), ToWord(m_buffer->arena()->allocZeroed<uint32_t>(count)), count });
}

IrInstruction* IrBufferWriter::writeNote(const char* text)
{
    const size_t size = strlen(text) + 1;
    const void* const copy = memcpy(m_buffer->arena()->alloc(size), text, size);
    return writeWords(IrNote, { ToWord(copy) });
}

IrInstruction* IrBufferWriter::writeLink(IrInstruction* target)
{
    return writeWords(IrLink, { ToWord(target) });
}
