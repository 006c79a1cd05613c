#pragma once

#include "vm/exec/CodeWriter.h"

// Finds methods that only read the length and the elements of their rest arguments, or
// of their arguments object. Compiled code then needs no array for them.
//
// Follows the array over the operand stack: whatever else happens to it makes the
// answer no. In the first pass it only listens; in the second it tells the next writer
// the instructions that read the arguments in place.
class RestAnalyser final : public CodeWriter {
public:
    explicit RestAnalyser(MethodVerifier* verifier);

    bool isNeeded() const { return m_isPossible; }
    // After the first pass: whether the array can be spared.
    bool succeeded() const { return m_isPossible; }
    void continueWith(CodeWriter* next) { m_next = next; }

    void writeOp(FrameState* state, uint8_t opcode, Traits* type) override;
    void writeOpWithOperand(FrameState* state, uint8_t opcode, uint32_t operand, Traits* type) override;
    void writeOpWithTwoOperands(
        FrameState* state, uint8_t opcode, uint32_t operand1, uint32_t operand2, Traits* type) override;
    void writeCoerce(FrameState* state, uint32_t index, Traits* type) override;
    void writeBlockStart(FrameState* state) override;
    void writeOpStart(FrameState* state, uint8_t opcode) override;
    void writeOpEnd(FrameState* state, uint8_t opcode) override;
    void writeEpilogue(FrameState* state) override;

private:
    bool readsInPlace(const FrameState* state, uint32_t name, uint8_t& opcode) const;
    void refuseIfMarked();

    MethodVerifier* m_verifier;
    uint32_t m_register; // with the array
    bool m_isPossible;
    uint8_t* m_marks = nullptr; // by position on the operand stack
    uint32_t m_markCount = 0;
    uint32_t m_depthBefore = 0;
    bool m_pushesArray = false;
    bool m_isAllowed = false;
};
