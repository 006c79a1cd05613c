#pragma once

#include "tools/scriptc/AbcFile.h"
#include "tools/scriptc/ByteSink.h"
#include "vm/AbcOpcodes.h"

#include <span>
#include <string>

// Assembles the code of one method and keeps count of its stacks.
//
//   AbcAssembler code(abc.file);
//   code.Op(OP_getlocal0).Op(OP_pushscope);
//   AbcAssembler::Label end = code.NewLabel();
//   code.Op(OP_getlocal1).Branch(OP_iffalse, end);
//   ...
//   code.Place(end);
//   code.Op(OP_returnvoid);
//   abc.file.bodies.push_back(code.Finish(method, localCount, outerScopes));
//
// The registers 0 to 3 get their short instructions. What nothing can reach (behind a return, say) isn't written. The
// first fault (stacks that differ at a label, a label without a place) is kept in Fault().

namespace scriptc {

class AbcAssembler {
public:
    using Label = int;

    explicit AbcAssembler(const AbcFile& file)
        : m_file(file)
    {
    }

    AbcAssembler& Op(AbcOpcode opcode);
    AbcAssembler& Op(AbcOpcode opcode, uint32_t operand);
    AbcAssembler& Op(AbcOpcode opcode, uint32_t first, uint32_t second);

    Label NewLabel();
    AbcAssembler& Branch(AbcOpcode opcode, Label target);
    AbcAssembler& Switch(Label defaultCase, std::span<const Label> cases); // at least one case
    // The line of the source that the code behind it comes from.
    AbcAssembler& Line(uint32_t line);
    // The target of branches before it.
    AbcAssembler& Place(Label label);
    // The target of branches behind it. With `reachable` the code goes on with the
    // stacks as they are, although a jump may have ended it: the loop's test stands
    // at its foot. Puts a label instruction there.
    AbcAssembler& PlaceLoop(Label label, bool reachable);
    // A place that only exceptions reach: one value on the stack, no scope.
    AbcAssembler& PlaceHandler(bool reachable = true);

    // Raw bytes, for code that is wrong on purpose.
    AbcAssembler& Byte(uint8_t byte);

    bool Reachable() const { return m_reachable; }
    uint32_t Position() const { return uint32_t(m_code.Size()); }
    int StackDepth() const { return m_stack; }
    int ScopeDepth() const { return m_scope; } // without the outer scopes
    const std::string& Fault() const { return m_fault; }

    std::vector<AbcHandler> handlers;

    // Fills the references to labels and gives the body.
    AbcBody Finish(uint32_t method, uint32_t localCount, uint32_t outerScopes);

private:
    struct LabelState {
        int position = -1;
        int stack = -1; // -1: nothing has branched here yet
        int scope = -1;
    };
    struct Reference {
        uint32_t at;   // of the 3 bytes
        uint32_t base; // that the offset counts from
        Label label;
    };

    bool Begin(AbcOpcode opcode, int extraPops = 0);
    void Refer(Label label, uint32_t base);
    void Meet(LabelState& state);
    void Fail(const std::string& fault);

    const AbcFile& m_file;
    ByteSink m_code;
    std::vector<LabelState> m_labels;
    std::vector<Reference> m_references;
    std::string m_fault;
    int m_stack = 0;
    int m_scope = 0;
    int m_maxStack = 0;
    int m_maxScope = 0;
    bool m_reachable = true;
    uint32_t m_line = 0; // 0: depends on the way here
};

} // namespace scriptc
