#include "tools/scriptc/Checker.h"
#include "tools/scriptc/MemoryOps.h"
#include "tools/scriptc/MethodWriter.h"

namespace scriptc {

// Arguments of calls that bind early are converted by the machine.
void MethodWriter::PushArguments(List<Expr*> arguments, const Signature* signature)
{
    for (size_t i = 0; i < arguments.size(); i++) {
        if (signature && i < signature->parameters.size())
            WriteFor(arguments[i], signature->parameters[i]);
        else
            WriteValue(arguments[i]);
    }
}

void MethodWriter::WriteCall(const CallExpr& expr, bool wantsValue)
{
    const uint32_t count = uint32_t(expr.arguments.size());
    if (!expr.callee) { // super(...)
        const FunctionInfo* base = m_function.owner->base->constructor;
        m_code.Op(OP_getlocal0);
        PushArguments(expr.arguments, base ? &base->signature : nullptr);
        m_code.Op(OP_constructsuper, count);
        if (wantsValue)
            m_code.Op(OP_pushundefined);
        return;
    }
    if (expr.isMemoryOp) {
        WriteMemoryOp(expr, wantsValue);
        return;
    }
    if (ClassInfo* info = NamedClass(expr.callee)) {
        WriteConversion(expr, *info);
    } else if (expr.callee->kind == ExprKind::Name
            ? WriteNameCall(expr, wantsValue)
            : expr.callee->kind == ExprKind::Member && WriteMemberCall(expr, wantsValue)) {
        return;
    } else {
        WriteValueCall(expr);
    }
    if (!wantsValue)
        m_code.Op(OP_pop);
}

void MethodWriter::WriteMemoryOp(const CallExpr& expr, bool wantsValue)
{
    const MemoryOp& op = *FindMemoryOp(expr.callee->As<NameExpr>()->property.name->text);
    for (const Expr* argument : expr.arguments)
        WriteFor(argument, op.isStore && op.isFloat && argument == expr.arguments[0] ? m_types.number : m_types.int_);
    m_code.Op(op.opcode);
    if (op.isStore && wantsValue)
        m_code.Op(OP_pushundefined);
    else if (!op.isStore && !wantsValue)
        m_code.Op(OP_pop);
}

// C(x)
void MethodWriter::WriteConversion(const CallExpr& expr, ClassInfo& to)
{
    const Type* type = m_world.TypeOf(&to);
    const bool hasInstruction = IsNumeric(m_world, type) || type == m_types.boolean || type == m_types.string;
    if (expr.arguments.size() == 1 && (hasInstruction || !to.isBuiltin)) {
        const Type* from = WriteFor(expr.arguments[0], type);
        if (type == m_types.string)
            m_code.Op(OP_convert_s); // also of a String, which may be null
        else
            Convert(from, type);
        return;
    }
    const Definition& definition = *to.definition;
    PushOwner(definition);
    PushArguments(expr.arguments, nullptr);
    m_code.Op(OP_callproperty, m_block.DefinitionName(definition), uint32_t(expr.arguments.size()));
    Convert(&m_types.any, expr.type);
}

// A value that is called gets no receiver.
void MethodWriter::WriteValueCall(const CallExpr& expr)
{
    if (expr.callee->kind == ExprKind::VectorType)
        WriteVectorClass(expr.callee->As<VectorExpr>()->vector);
    else
        WriteValue(expr.callee);
    m_code.Op(OP_pushnull);
    PushArguments(expr.arguments, nullptr);
    m_code.Op(OP_call, uint32_t(expr.arguments.size()));
    Convert(&m_types.any, expr.type);
}

// The owner lies on the stack, and the parts of the name.
void MethodWriter::WritePropertyCall(const CallExpr& expr, uint32_t name, const Reference& ref, bool wantsValue)
{
    const FunctionInfo* function = nullptr;
    if (ref.kind == RefKind::Definition)
        function = ref.definition->function;
    else if (ref.member && ref.member->kind == Member::Kind::Method)
        function = ref.member->function;
    PushArguments(expr.arguments, function ? &function->signature : nullptr);
    const uint32_t count = uint32_t(expr.arguments.size());
    const bool isSuper = expr.callee->kind == ExprKind::Member && !expr.callee->As<MemberExpr>()->object;
    if (ref.kind == RefKind::Dynamic) {
        // Without a receiver for functions that a scope keeps as a value.
        m_code.Op(OP_callproplex, name, count);
        if (!wantsValue)
            m_code.Op(OP_pop);
        return;
    }
    if (!wantsValue) {
        m_code.Op(isSuper ? OP_callsupervoid : OP_callpropvoid, name, count);
        return;
    }
    m_code.Op(isSuper ? OP_callsuper : OP_callproperty, name, count);
    if (!function || expr.type == &m_types.void_ || expr.type == &m_types.any)
        return;

    // Where the call binds late or the method is shared, only the compiler knows the type.
    const Type* object = expr.callee->kind == ExprKind::Member && expr.callee->As<MemberExpr>()->object
        ? expr.callee->As<MemberExpr>()->object->type
        : nullptr;
    const bool bindsLate = count > function->signature.parameters.size() && function->usesArguments;
    if (expr.type != function->signature.result || bindsLate
        || (object && ref.member && IsInheritedByInterface(object, *ref.member)))
        Convert(&m_types.any, expr.type);
}

bool MethodWriter::WriteNameCall(const CallExpr& expr, bool wantsValue)
{
    const NameExpr& callee = *expr.callee->As<NameExpr>();
    const Reference& ref = callee.ref;
    switch (ref.kind) {
    case RefKind::InstanceMember:
    case RefKind::StaticMember:
        if (ref.member->kind != Member::Kind::Method)
            return false;
        if (ref.kind == RefKind::InstanceMember)
            PushThis();
        else
            PushStaticOwner(*ref.member);
        WritePropertyCall(expr, m_block.MemberName(*ref.member), ref, wantsValue);
        return true;
    case RefKind::Definition:
        if (!ref.definition->function)
            return false;
        PushOwner(*ref.definition);
        WritePropertyCall(expr, m_block.DefinitionName(*ref.definition), ref, wantsValue);
        return true;
    case RefKind::Dynamic:
        if (callee.property.qualifier || callee.property.computed) {
            const Target target = PrepareTarget(&callee, false);
            WritePropertyCall(expr, target.readName, ref, wantsValue);
        } else {
            const uint32_t name = PropertyNameIndex(callee.property, ref, false);
            m_code.Op(OP_findpropstrict, name);
            WritePropertyCall(expr, name, ref, wantsValue);
        }
        return true;
    default:
        return false;
    }
}

bool MethodWriter::WriteMemberCall(const CallExpr& expr, bool wantsValue)
{
    const MemberExpr& callee = *expr.callee->As<MemberExpr>();
    if (callee.isFullName) {
        if (!callee.ref.definition->function)
            return false;
        PushOwner(*callee.ref.definition);
        WritePropertyCall(expr, m_block.DefinitionName(*callee.ref.definition), callee.ref, wantsValue);
        return true;
    }
    if (callee.object)
        WriteValue(callee.object);
    else
        m_code.Op(OP_getlocal0);
    PushNameParts(callee.property, callee.object);
    WritePropertyCall(expr, PropertyNameIndex(callee.property, callee.ref, false), callee.ref, wantsValue);
    return true;
}

void MethodWriter::WriteNew(const CallExpr& expr)
{
    const uint32_t count = uint32_t(expr.arguments.size());
    if (expr.callee->kind == ExprKind::VectorType) {
        const Type* vector = expr.callee->As<VectorExpr>()->vector;
        const FunctionInfo* constructor = vector->classInfo ? vector->classInfo->constructor : nullptr;
        WriteVectorClass(vector);
        PushArguments(expr.arguments, constructor ? &constructor->signature : nullptr);
        m_code.Op(OP_construct, count);
        Convert(&m_types.any, vector);
        return;
    }
    const ClassInfo* info = NamedClass(expr.callee);
    const bool isInScope = info && FindScope(ScopeEntry::Kind::Class, info) < m_scopes.size();
    if (!info || isInScope) {
        WriteValue(expr.callee);
        PushArguments(expr.arguments, info ? &info->constructor->signature : nullptr);
        m_code.Op(OP_construct, count);
        return;
    }
    PushOwner(*info->definition);
    PushArguments(expr.arguments, &info->constructor->signature);
    m_code.Op(OP_constructprop, m_block.DefinitionName(*info->definition), count);
}

} // namespace scriptc
