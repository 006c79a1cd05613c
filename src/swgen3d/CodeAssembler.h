#pragma once

#include "swgen3d/InstructionAssembler.h"

class CodeAssembler;

// A value of the routine that is being written: a place in its frame and, while it is used, a
// register. It may be used before it has a value, and again after Free, as a new one.
class AsmVariable {
public:
    static constexpr int kNoSlot = -1;

    AsmVariable(CodeAssembler* assembler, int width) // 4, 8 or 16 bytes
        : m_assembler(assembler)
        , m_width(width)
    {
    }
    ~AsmVariable() { Free(); }
    AsmVariable(const AsmVariable&) = delete;
    AsmVariable& operator=(const AsmVariable&) = delete;

    void SetAssembler(CodeAssembler* assembler) { m_assembler = assembler; }
    void Free();

    int Width() const { return m_width; }
    bool HasSlot() const { return m_slot != kNoSlot; }

private:
    friend class CodeAssembler;

    CodeAssembler* m_assembler;
    int m_width;
    int m_slot = kNoSlot; // offset in the frame
};

// 32 bits; four words of 16 bits; four floats.
struct AsmInt : AsmVariable {
    explicit AsmInt(CodeAssembler* assembler = nullptr)
        : AsmVariable(assembler, 4)
    {
    }
};
struct AsmWords : AsmVariable {
    explicit AsmWords(CodeAssembler* assembler = nullptr)
        : AsmVariable(assembler, 8)
    {
    }
};
struct AsmFloats : AsmVariable {
    explicit AsmFloats(CodeAssembler* assembler = nullptr)
        : AsmVariable(assembler, 16)
    {
    }
};

inline AsmOperand::AsmOperand(AsmVariable& variable)
    : kind(variable.Width() == 4    ? kReg32
            : variable.Width() == 8 ? kMmx
                                    : kXmm)
    , variable(&variable)
{
}

// Which variable each register holds at one place of the routine. Every way to a label must
// find the same there.
class RegisterSnapshot {
public:
    explicit RegisterSnapshot(CodeAssembler* assembler);
    ~RegisterSnapshot();
    RegisterSnapshot(const RegisterSnapshot&) = delete;
    RegisterSnapshot& operator=(const RegisterSnapshot&) = delete;

private:
    friend class CodeAssembler;

    CodeAssembler* const m_assembler;
    int m_slots[3][16];
};

// An assembler that knows variables.
//
// A loop:          SaveRegisters, label, body, compare, RestoreRegisters, jump back.
// A jump forward:  operands of the comparison, SaveRegisters, compare, jump, code,
//                  RestoreRegisters, label.
//
// RestoreRegisters only moves, so it may stand between a comparison and its jump.
class CodeAssembler : public InstructionAssembler {
public:
    CodeAssembler();

    void BeginRoutine();
    void EndRoutine();
    AsmVariable& Argument(int number) { return m_arguments[number]; } // 0 to 3, of 32 bits

    void Hold(AsmVariable& variable) { BindRegister(variable, true); } // in a register, from here on
    void SaveRegisters(RegisterSnapshot& snapshot);
    void RestoreRegisters(const RegisterSnapshot& snapshot);
    // For what only a jump from the snapshot's place reaches.
    void ResumeRegisters(const RegisterSnapshot& snapshot);

    // One of a variable's four lanes, as it lies in memory.
    AsmOperand LaneOf(AsmFloats& variable, int lane);

    // The lanes that the number names by two bits each.
    void ShuffleDwords(AsmVariable& destination, AsmVariable& source, int lanes);
    void MinUnsignedWords(AsmVariable& a, AsmVariable& b);
    void MaxUnsignedWords(AsmVariable& a, AsmVariable& b);
    // The rows of a square of words become its columns.
    void TransposeWords4(AsmVariable& a, AsmVariable& b, AsmVariable& c, AsmVariable& d);
    // Each word twice, as the halves of a signed integer, as a float.
    void WordsToFloats(AsmVariable& destination, AsmVariable& source);

protected:
    InstructionRecord* Encode(
        const InstructionForm* forms, size_t count, AsmOperand first, AsmOperand second, AsmOperand third) override;

private:
    friend class AsmVariable;
    friend class RegisterSnapshot;

    enum RegisterClass { kGeneral, kMmxClass, kXmmClass, kClassCount };

    struct RegisterRecord {
        int slot = AsmVariable::kNoSlot;
        uint32_t lastUse = 0;
        InstructionRecord* pendingCopy = nullptr; // not needed unless the register is read
        InstructionRecord* pendingLoad = nullptr; // the same
        bool isDirty = false;                     // newer than the slot
    };

    static int ClassOf(uint32_t kind);
    static AsmOperand RegisterOf(int kind, int reg);

    bool AllocateSlot(AsmVariable& variable);
    void ReleaseSlot(AsmVariable& variable);
    AsmOperand SlotOf(int slot, int kind) const;

    int FindRegister(int kind, int slot) const;
    int BindRegister(AsmVariable& variable, bool load);
    void Touch(int kind, int reg);
    void Load(int kind, int reg);
    void Store(int kind, int reg);
    void Flush(int kind, int reg);
    void Drop(int kind, int reg);
    void DropAll();
    void MarkRead(const AsmOperand& operand);
    static void MarkWritten(RegisterRecord& record);
    static void CancelPending(RegisterRecord& record);

    void PlaceAddress(AsmOperand& operand);
    void PlaceVariable(AsmOperand& operand, uint32_t admitted, bool load);
    InstructionRecord* EncodeCopy(const InstructionForm& form, const AsmOperand& to, const AsmOperand& from);
    void CheckJump() const;

    RegisterRecord m_registers[kClassCount][16];
    uint32_t m_useCount = 0;
    std::vector<RegisterSnapshot*> m_snapshots;

    std::vector<uint32_t> m_usedSlots; // a bit for each byte of the frame
    InstructionRecord* m_frameSize = nullptr;
    AsmInt m_arguments[4];
};
