#pragma once

#include "jit/IrBuffer.h"
#include "jit/JitContainers.h"
#include "jit/RegisterVariables.h"

// Leaves out stores to variables that nobody reads again, clears the notes of all instructions for the
// assembler, and finds the variables that are worth a register of their own, and the loads from
// them that are worth no other.
class DeadStores {
public:
    // Variables, 8 bytes each, and the bytes that tell their kinds.
    struct Areas {
        IrInstruction* values;
        IrInstruction* kinds;
        uint32_t count;
        uint32_t meetings; // the last ones only bring a value from several ways to one
    };

    // handler: the label to which an error in any call may lead; null for none.
    DeadStores(JitArena* arena, const Areas& areas, IrInstruction* handler);

    void remove(IrInstruction* last, bool hasLoops);
    RegisterVariables chooseVariables(); // afterwards

    bool hasValueStores() const { return m_hasValueStores; } // any that are left
    bool hasKindStores() const { return m_hasKindStores; }

private:
    struct LiveSets {
        LiveSets(JitArena* arena, uint32_t count)
            : values(arena, count)
            , kinds(arena, count)
        {
        }
        bool unite(const LiveSets& other) { return values.unite(other.values) | kinds.unite(other.kinds); }
        void clear()
        {
            values.clear();
            kinds.clear();
        }

        JitBitSet values;
        JitBitSet kinds;
        uint32_t awaitedIn = 0; // the last pass that read a jump to the label
        uint32_t placedIn = 0;  // the last pass that read the label
        bool isInLoop = false;  // the code being read lies between it and a jump back to it
        IrInstruction* label = nullptr;
        LiveSets* next = nullptr;
    };
    struct Usage {
        uint32_t inLoops; // how often it is used there; in inner ones more
        bool isDouble;
        bool isWord;
        bool isInFrame;   // its address is needed
        uint32_t changes; // read so far, from the end of the method
    };

    void pass(IrInstruction* last, bool removes);
    void visit(IrInstruction* instruction, bool removes);
    void visitLoad(uint32_t slot, IrOp op, bool removes);
    void visitStore(IrInstruction* store, bool removes);
    void visitCall(const IrInstruction* call, bool removes);
    void readAddress(const IrInstruction* value);
    LiveSets& setsOf(const IrInstruction* label);
    void jumpTo(const IrInstruction* label);
    void placeLabel(IrInstruction* label);
    uint32_t loopWeight() const;
    void countUse(uint32_t slot);
    bool isFromVariable(const IrInstruction* instruction) const;
    Usage& usageOf(const IrInstruction* access) { return m_usage[access->displacement() / 8]; }
    void noteOperands(const IrInstruction* instruction);
    int32_t takeMostUsed(bool isDouble, uint32_t least);

    JitArena* m_arena;
    const Areas m_areas;
    const IrInstruction* m_handler;
    JitHashMap m_labels;
    LiveSets m_live;
    uint32_t m_pass = 0;
    bool m_hasGrown = false; // what a jump needs to know that was read before its label
    bool m_keepsAll = false; // not all is known that is read
    bool m_hasValueStores = false;
    bool m_hasKindStores = false;
    LiveSets* m_firstLabel = nullptr;
    Usage* const m_usage;
    uint32_t m_loopDepth = 0;        // in the pass that removes
    uint32_t m_callsInLoops = 0;     // counted like uses
    bool m_findsSteadyLoads = false; // that one, with loops
};
