#include "jit/IrBuffer.h"

static constexpr size_t kChunkSize = 8000;

IrBuffer::IrBuffer(JitArena* arena)
    : m_arena(arena)
{
    m_position = static_cast<char*>(arena->alloc(kChunkSize));
    m_end = m_position + kChunkSize;
}

IrInstruction* IrBuffer::place(char* end, IrOp op)
{
    IrInstruction* const instruction = reinterpret_cast<IrInstruction*>(end - sizeof(IrInstruction));
    instruction->m_word = uint32_t(op) << 24;
    return instruction;
}

void IrBuffer::openChunk(const IrInstruction* last)
{
    m_position = static_cast<char*>(m_arena->alloc(kChunkSize));
    m_end = m_position + kChunkSize;
    m_position += IR_SIZE[IrLink];
    place(m_position, IrLink)->setOperand(1, last);
}

IrInstruction* IrBuffer::append(IrOp op)
{
    const ptrdiff_t size = op == IrStart ? sizeof(IrInstruction) : IR_SIZE[op];
    if (size > m_end - m_position)
        openChunk(reinterpret_cast<IrInstruction*>(m_position) - 1);
    m_position += size;
    return place(m_position, op);
}

IrInstruction* IrReader::followLinks(const IrInstruction* instruction)
{
    while (instruction->op() == IrLink)
        instruction = instruction->operand(1);
    return const_cast<IrInstruction*>(instruction);
}

IrInstruction* IrReader::previous(const IrInstruction* instruction)
{
    return followLinks(PreviousInMemory(instruction));
}

IrInstruction* IrReader::read()
{
    IrInstruction* const instruction = m_position;
    if (instruction->op() != IrStart)
        m_position = previous(instruction);
    return instruction;
}
