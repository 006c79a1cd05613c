#pragma once

#include "jit/FrameSlotTable.h"
#include "jit/IrBuffer.h"
#include "jit/JitContainers.h"
#include "jit/RegisterVariables.h"
#include "jit/X86Code.h"

// Turns the intermediate code of one method into machine code.
//
// It reads the instructions from the last one back to the first, and writes the machine code in
// the same direction. So each use of a value comes before its definition: where the value is
// expected then, a register or a slot of the frame, is where the definition puts it, and what
// nobody expects anywhere isn't computed. When a register is wanted for something else, the code
// that reloads it is written on the spot, and thus runs before the later users.
//
// A value of a 32-bit word in a register has zeros in the upper half.
//
// What is used on both sides of a loop's label needs an IrKeepAlive at the end of the method:
// without it, the loop takes its slot for something else. The operands of a sum that serves as an
// address are used where that is.
class X86Assembler {
public:
    enum class Error {
        None,
        FrameFull,
        LabelMissing, // or a jump table leads to one that a register barrier doesn't follow
    };
    // Gives a number below the limit.
    class RandomSource {
    public:
        virtual uint32_t random(uint32_t limit) = 0;

    protected:
        ~RandomSource() = default;
    };
    struct Options {
        // Traps and nops make each compilation of a method a different one.
        RandomSource* source; // of both
        bool traps;           // behind the method
        bool nops;            // in between; then larger constants don't stand in the code as they are, either

        bool x87; // computes with doubles in the x87 unit
    };

    // The arena holds what lives until the compilation ends. An abort for lack of memory runs no
    // destructor on its way, so the assembler belongs to an object that outlasts that.
    X86Assembler(CodeBlockAllocator* allocator, JitArena* arena, const Options& options = {});

    void setVariables(const RegisterVariables& variables); // before that
    // Sets the entry of the unit, or nothing when there is an error. To be called once.
    Error assemble(IrCodeUnit* unit);

private:
    using RegisterSet = uint32_t; // bit n: register n

    struct LabelState {
        IrInstruction* values[kRegisterCount] = {}; // that the code behind the label expects
        const uint8_t* address = nullptr;           // null: a jump back to it was read, not yet the label
    };
    struct Patch {
        const uint8_t* jump;
        const LabelState* label;
        Patch* next;
    };
    // Which of the saved registers are needed is known in the end: then returns forget the others.
    struct Return {
        const uint8_t* findSaved; // LEA RSP
        const uint8_t* pops[5];
        Return* next;
    };
    struct KeptValue {
        IrInstruction* value;
        KeptValue* next;
    };

    // --- Registers

    static bool isIn(RegisterSet set, int reg) { return set >> reg & 1; }
    static bool isInRegister(const IrInstruction* value);
    static ReadableRegister registerOf(const IrInstruction* value);
    // The same, for the code that brings the value there.
    static WritableRegister registerToFill(const IrInstruction* value);
    static bool hasSlot(const IrInstruction* value);
    static bool isDone(const IrInstruction* value);
    static bool isWanted(const IrInstruction* value) { return isInRegister(value) || hasSlot(value); }
    static RegisterSet registersFor(const IrInstruction* value);
    static RegisterSet preferredFor(const IrInstruction* value);

    void setRegister(IrInstruction* value, X86Register reg);
    void releaseRegister(IrInstruction* value);
    void release(IrInstruction* value); // register and slots
    void releaseAll();
    void finish(IrInstruction* instruction);
    RegisterSet freeRegisters() const;
    bool isRecomputable(const IrInstruction* value) const;
    // Content must not be able to write machine code by its constants.
    bool isHidden(const IrInstruction* constant) const;
    bool isPlainInt(const IrInstruction* value) const { return value->op() == IrConstInt && !isHidden(value); }
    void loadInt(const IrInstruction* constant, WritableRegister reg); // leaves the flags alone
    X86Register leastNeeded(RegisterSet allowed) const;
    WritableRegister takeTemporary(RegisterSet allowed); // free until the next value is placed
    ReadableRegister allocate(IrInstruction* value, RegisterSet allowed);
    void evict(IrInstruction* value);
    void evictAll(RegisterSet registers);
    void reload(IrInstruction* value, WritableRegister reg);
    void move(WritableRegister to, ReadableRegister from);

    // Where an instruction finds an operand: where it is, if that is allowed, and otherwise in
    // a register that isn't taken.
    ReadableRegister use(IrInstruction* value, RegisterSet allowed, RegisterSet taken = 0);
    // The same, but never in a variable.
    ReadableRegister place(IrInstruction* value, RegisterSet allowed, RegisterSet taken = 0);
    // Where it is, else in the result's register.
    ReadableRegister useInPlaceOf(IrInstruction* value, WritableRegister result);
    // Where an instruction puts its result.
    WritableRegister define(IrInstruction* value, RegisterSet allowed);

    int32_t slotOffset(IrInstruction* value); // from RBP; reserves what is needed
    X86Address slot(IrInstruction* value) { return { RBP, slotOffset(value) }; }
    X86Address addressOf(IrInstruction* base, int32_t displacement, RegisterSet taken);
    X86Address constantAddress(uint64_t bits);
    static bool isInConstants(const IrInstruction* value) // and an operand from there
    {
        return value->op() == IrConstDouble && value->doubleBits() && !isInRegister(value);
    }

    // --- Instructions

    void readAll(IrReader& reader);
    void select(IrInstruction* instruction);
    void writePrologue(IrCodeUnit* unit);
    void writeReturn(IrInstruction* instruction);
    void forgetUnsaved(RegisterSet saved);
    void writeParam(IrInstruction* instruction);
    void writeLoad(IrInstruction* instruction);
    void writeStore(IrInstruction* instruction);
    bool writeUpperHalf(IrInstruction* next);
    void writeUnary(IrInstruction* instruction);
    void writeArithmetic(IrInstruction* instruction);
    void writeArithmeticWithConst(IrInstruction* instruction);
    void writeTwoOperands(IrInstruction* instruction, X86Code::Op op);
    void writeShift(IrInstruction* instruction);
    void writeDivision(IrInstruction* quotient, IrInstruction* remainder);
    void writeConversion(IrInstruction* instruction);
    void writeSelect(IrInstruction* instruction);
    void writeCompareValue(IrInstruction* instruction);
    void writeCall(IrInstruction* instruction);
    void writeArgument(IrInstruction* value, X86Register reg);
    void writeNop();

    // --- Variables in registers. While nobody reads a variable again, its register may hold a value:
    // mostly the next one of the variable.

    int variableOf(const IrInstruction* access) const;  // its number; -1: it is in the frame
    int variableWith(const IrInstruction* value) const; // that holds it until its last use; -1: none
    ReadableRegister useVariable(int number);
    void loadVariables(uint32_t variables); // from their places
    void storeVariables(uint32_t variables);
    void writeVariable(int number, IrInstruction* value);
    void clearVariables(const IrInstruction* instruction); // of values, where the instruction wants the variable
    bool canReplace(const IrInstruction* result, int variable) const;
    void moveAway(IrInstruction* value);
    void saveOverCall();

    // --- The x87 unit. Doubles come and go through a scratch place, and none stays behind.

    X86Address scratch();
    void writeFpuArithmetic(IrInstruction* instruction);
    void writeFpuConversion(IrOp op, WritableRegister result, ReadableRegister operand);
    void writeFpuCompare(ReadableRegister first, ReadableRegister second);

    // --- Control flow

    void writeCompare(IrInstruction* condition, const IrInstruction* user);
    static X86Condition conditionCode(const IrInstruction* condition);
    // To a label, or when that is null, to an address.
    void writeJumpIf(IrInstruction* condition, bool sense, const LabelState* label, const uint8_t* target);
    void jumpToLabel(const LabelState* label, const X86Condition* condition);
    LabelState* stateOf(IrInstruction* label);
    LabelState* prepareJump(IrInstruction* label, bool isConditional);
    void placeKeptValues(bool inRegisters);
    void establish(const LabelState& state, bool isExact);
    void writeLabel(IrInstruction* label);
    void writeBranch(IrInstruction* instruction);
    void writeArithmeticOrJump(IrInstruction* instruction);
    void writeJumpTable(IrInstruction* instruction);

    JitArena* m_arena;
    JitArena* m_data; // what the code reads
    const JitHashMap* m_addresses = nullptr;
    X86Code m_code;
    Options m_options;
    Error m_error = Error::None;

    IrInstruction* m_values[kRegisterCount] = {}; // that later code expects in the registers
    uint32_t m_stamps[kRegisterCount] = {};       // of their last uses
    uint32_t m_lastStamp = 0;
    uint32_t m_stampBefore = 0; // this instruction: it uses what has a later one
    FrameSlotTable m_slots;
    int m_outgoingBytes = 0; // arguments on the stack
    int m_scratchSlot = 0;

    RegisterVariables m_variables;
    RegisterSet m_forValues = ~0u; // the registers that belong to no variable
    RegisterSet m_used = 0;        // by anything
    uint32_t m_liveVariables = 0;  // that later code reads; a bit for each

    JitHashMap m_labels;
    JitHashMap m_constants;
    Patch* m_patches = nullptr;
    KeptValue* m_kept = nullptr;
    Return* m_returns = nullptr;
    IrInstruction* m_upperHalf = nullptr; // a store of 0 that isn't written yet
};
