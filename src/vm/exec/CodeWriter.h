#pragma once

#include "vm/abc/MethodInfo.h"
#include "vm/exec/FrameState.h"

class MethodVerifier;

// What the verifier tells besides the instructions of a block, in place of a plainer one.
enum WriterOpcode : uint8_t {
    WOP_lix8 = 0x33, // li8 and sxi8 in one
    WOP_lix16 = 0x34,
    WOP_findpropglobalstrict = 0x5b, // no scope binds the name: look at the global object and the definitions
    WOP_findpropglobal = 0x5c,
    WOP_restlength = 0xf4, // of rest arguments that need no array
    WOP_restelement = 0xf5,
};

// Told by the verifier, instruction by instruction in the order of the code, what a
// method does, with types, conversions and names worked out. Writers form a chain: each
// passes on what it doesn't change. The last one has no next; alone it only listens.
//
// The state is that before the instruction; conversions come in between and are made
// on the value that they name.
class CodeWriter {
public:
    explicit CodeWriter(CodeWriter* next = nullptr)
        : m_next(next)
    {
    }
    virtual ~CodeWriter() = default;

    virtual void writeOp(FrameState* state, uint8_t opcode, Traits* type = nullptr)
    {
        if (m_next)
            m_next->writeOp(state, opcode, type);
    }
    virtual void writeOpWithOperand(FrameState* state, uint8_t opcode, uint32_t operand, Traits* type = nullptr)
    {
        if (m_next)
            m_next->writeOpWithOperand(state, opcode, operand, type);
    }
    virtual void writeOpWithTwoOperands(
        FrameState* state, uint8_t opcode, uint32_t operand1, uint32_t operand2, Traits* type = nullptr)
    {
        if (m_next)
            m_next->writeOpWithTwoOperands(state, opcode, operand1, operand2, type);
    }
    // A call whose method is known. For methods of interfaces the dispatch id is 0 and
    // the opcode that of the source.
    virtual void writeMethodCall(
        FrameState* state, uint8_t opcode, MethodInfo* method, uint32_t dispatchId, uint32_t argc, Traits* result)
    {
        if (m_next)
            m_next->writeMethodCall(state, opcode, method, dispatchId, argc, result);
    }
    virtual void writeNip(FrameState* state) // drops the value below the top
    {
        if (m_next)
            m_next->writeNip(state);
    }
    virtual void writeNullCheck(FrameState* state, uint32_t index)
    {
        if (m_next)
            m_next->writeNullCheck(state, index);
    }
    virtual void writeCoerce(FrameState* state, uint32_t index, Traits* type)
    {
        if (m_next)
            m_next->writeCoerce(state, index, type);
    }
    virtual void writePrologue(FrameState* state, MethodVerifier* verifier)
    {
        if (m_next)
            m_next->writePrologue(state, verifier);
    }
    virtual void writeEpilogue(FrameState* state)
    {
        if (m_next)
            m_next->writeEpilogue(state);
    }
    virtual void writeBlockStart(FrameState* state)
    {
        if (m_next)
            m_next->writeBlockStart(state);
    }
    virtual void writeOpStart(FrameState* state, uint8_t opcode)
    {
        if (m_next)
            m_next->writeOpStart(state, opcode);
    }
    virtual void writeOpEnd(FrameState* state, uint8_t opcode) // the state is that behind it
    {
        if (m_next)
            m_next->writeOpEnd(state, opcode);
    }
    virtual void abort() // the method was refused
    {
        if (m_next)
            m_next->abort();
    }

protected:
    CodeWriter* m_next;
};
