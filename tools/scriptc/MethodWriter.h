#pragma once

#include "tools/scriptc/AbcAssembler.h"
#include "tools/scriptc/BlockWriter.h"
#include "tools/scriptc/TreeWriter.h"

namespace scriptc {

// Writes the instructions of one function from its checked syntax tree.
//
// Values lie on the operand stack with the static type that the checker found;
// where the machine's verifier can't know that type a coercion follows at once, so
// that registers keep their types and calls bind early. Between statements the
// stack is empty.
class MethodWriter : private TreeWriter<MethodWriter> {
public:
    // `scopes` are those around the function, from the global object on.
    MethodWriter(BlockWriter& block, FunctionInfo& function, std::vector<ScopeEntry> scopes);

    void Write();
    const std::string& Fault() const { return m_fault; }

private:
    friend class TreeWriter<MethodWriter>;

    using Label = AbcAssembler::Label;

    static constexpr AbcOpcode kPop = OP_pop;
    static constexpr AbcOpcode kJump = OP_jump;
    static constexpr AbcOpcode kThrow = OP_throw;

    // Where a value is written to. Its object, and the parts of its name that are
    // known at run time only, lie on the stack or in registers.
    struct Target {
        const Expr* expr;
        const Local* local = nullptr; // in a register
        uint32_t slot = 0;            // of an activation or a catch object
        uint32_t readName = 0;
        uint32_t writeName = 0;
        int parts = 0; // values of the name on the stack
        bool isSuper = false;
    };

    // --- for people who look for an error (MethodWriter.cpp)
    void NoteFile(const Scope& scope);
    void NoteLine(uint32_t pos);

    // --- frame (MethodWriter.cpp)
    void WriteProlog();
    void WriteDefault(const Local& local);
    void WriteMemberValue(const Member& member);
    void WriteClassInitializer();
    void WriteScriptInitializer();
    void WriteNewClasses();
    void WriteNewClass(const ClassInfo& info);
    void WriteConstructorStart();
    void AssignRegisters();
    std::vector<AbcTrait> ActivationTraits();
    uint32_t NewRegister();
    void FreeRegister(uint32_t index);

    // --- statements (WriteStatements.cpp)
    void WriteBlock(const Block& block);
    void WriteVar(const VarStatement& statement);
    void WriteLoop(const Statement& statement, const Expr* condition, const Expr* step, const Statement* body);
    void WriteForIn(const ForInStatement& statement);
    void WriteSwitch(const SwitchStatement& statement);
    bool WriteSwitchTable(const SwitchStatement& statement, std::span<const Label> labels, Label other);
    void WriteJump(const JumpStatement& statement);
    void WriteReturn(const ExpressionStatement& statement);
    void WriteTry(const TryStatement& statement);
    void WriteTryBody(const TryStatement& statement, Label end);
    void WriteCatch(const TryStatement::Catch& item, uint32_t handler);
    void WriteFinally(const Block& block, const JumpTarget& barrier, uint32_t thrown);
    void WriteHandlerScopes();
    void WriteWith(const WithStatement& statement);
    void WriteDefaultXmlNamespace(const Expr* value);
    void WriteExit(Exit exit);
    size_t ScopeDepth() const { return m_scopes.size(); }

    // --- expressions (WriteExpressions.cpp)
    // Each gives the type of what it leaves on the stack, as the verifier knows it.
    const Type* WriteValue(const Expr* expr);
    const Type* WriteFor(const Expr* expr, const Type* to); // for a place that converts by itself
    void WriteAs(const Expr* expr, const Type* to);         // converted
    void WriteCondition(const Expr* expr, Label target, bool jumpIf);
    void WriteLogicalCondition(const BinaryExpr& expr, Label target, bool jumpIf);
    void Convert(const Type* from, const Type* to);
    void PushNumber(double value);
    void PushString(std::string_view text);
    bool IsWrapping(const Expr* expr, int depth = 0) const;
    void WriteWrapping(const Expr* expr);
    void WriteUnary(const UnaryExpr& expr);
    void WriteDelete(const Expr* operand);
    void WriteBinary(const Expr* expr);
    void WriteOperator(const BinaryExpr& expr, bool isNeverNull);
    void WriteTypeTest(const BinaryExpr& expr);
    void WriteConditional(const ConditionalExpr& expr) { WriteChoice(expr, expr.type); }
    void WriteChoice(const ConditionalExpr& expr, const Type* to);
    void WriteReturnValue(const Expr* value);
    void WriteFunction(const FunctionExpr& expr);
    void WriteClosure(FunctionNode& node);
    void WriteRegExp(const RegExpExpr& expr);
    void WriteXml(const XmlExpr& expr);
    void WriteFilter(const FilterExpr& expr);
    void WriteArray(const ListExpr& expr);
    void WriteVectorLiteral(const VectorExpr& expr);
    void WriteVectorClass(const Type* vector);
    void WriteClassValue(const Type* type);

    // --- references and calls (WriteReferences.cpp)
    void WriteRead(const Expr* expr);
    void WriteNameRead(const NameExpr& expr);
    void WriteMemberRead(const MemberExpr& expr);
    bool IsUnknownToVerifier(const MemberExpr& expr) const;
    bool IsInheritedByInterface(const Type* object, const Member& member) const;
    void ReadLocal(const Local& local);
    void StoreLocal(const Local& local);     // the value lies on the stack, of the right type
    bool PushLocalScope(const Local& local); // the object that holds a captured local
    void PushScope(size_t index);
    void PushThis();
    void PushGlobal();
    void PushClass(const ClassInfo* info);
    void PushStaticOwner(const Member& member);
    void PushOwner(const Definition& definition); // the global object that holds it
    void PushDefinition(const Definition& definition);
    int PushNameParts(const PropertyName& property, const Expr* object); // null: searched, or of the superclass
    uint32_t PropertyNameIndex(const PropertyName& property, const Reference& ref, bool forWriting);
    void PushArguments(List<Expr*> arguments, const Signature* signature);
    void WriteCall(const CallExpr& expr, bool wantsValue);
    void WriteMemoryOp(const CallExpr& expr, bool wantsValue);
    void WriteConversion(const CallExpr& expr, ClassInfo& to);
    bool WriteNameCall(const CallExpr& expr, bool wantsValue);
    bool WriteMemberCall(const CallExpr& expr, bool wantsValue);
    void WriteValueCall(const CallExpr& expr);
    void WriteNew(const CallExpr& expr);
    void WriteAssign(const AssignExpr& expr, bool wantsValue);
    void WriteUpdate(const UpdateExpr& expr, bool wantsValue);
    bool WriteRegisterUpdate(const UpdateExpr& expr, const Local& local, bool wantsValue);
    void WritePropertyCall(const CallExpr& expr, uint32_t name, const Reference& ref, bool wantsValue);
    Target PrepareTarget(const Expr* expr, bool alsoReads);
    void ReadTarget(const Target& target);
    void StoreTarget(const Target& target);
    void StoreKeeping(const Target& target, bool keeps);

    size_t FindScope(ScopeEntry::Kind kind, const void* what) const;

    BlockWriter& m_block;
    World& m_world;
    const BuiltinTypes& m_types;
    FunctionInfo& m_function;
    AbcAssembler m_code;
    const Source* m_source = nullptr; // null: nobody asks for lines
    std::vector<ScopeEntry> m_scopes; // outer ones first
    size_t m_outerScopes;
    std::vector<uint32_t> m_freeRegisters;
    uint32_t m_registerCount = 1;
    uint32_t m_activation = 0; // register
    uint32_t m_result = 0;     // register of a value that returns through a `finally`; 0: not needed yet
    std::string m_fault;
};

} // namespace scriptc
