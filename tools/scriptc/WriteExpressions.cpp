#include "tools/scriptc/MethodWriter.h"

#include "tools/scriptc/Checker.h"

#include <cmath>

namespace scriptc {
namespace {

bool IsArithmetic(const Expr* expr)
{
    if (expr->kind != ExprKind::Binary)
        return false;
    const Tok op = expr->As<BinaryExpr>()->op;
    return op == Tok::Plus || op == Tok::Minus || op == Tok::Star;
}

bool IsBitOperator(Tok op)
{
    return op == Tok::And || op == Tok::Or || op == Tok::Xor || op == Tok::LeftShift || op == Tok::RightShift
        || op == Tok::UnsignedShift;
}

AbcOpcode OpcodeOf(Tok op)
{
    switch (op) {
    case Tok::Plus:
        return OP_add;
    case Tok::Minus:
        return OP_subtract;
    case Tok::Star:
        return OP_multiply;
    case Tok::Slash:
        return OP_divide;
    case Tok::Percent:
        return OP_modulo;
    case Tok::LeftShift:
        return OP_lshift;
    case Tok::RightShift:
        return OP_rshift;
    case Tok::UnsignedShift:
        return OP_urshift;
    case Tok::And:
        return OP_bitand;
    case Tok::Or:
        return OP_bitor;
    case Tok::Xor:
        return OP_bitxor;
    case Tok::Equal:
    case Tok::NotEqual:
        return OP_equals;
    case Tok::StrictEqual:
    case Tok::StrictNotEqual:
        return OP_strictequals;
    case Tok::Less:
        return OP_lessthan;
    case Tok::LessEqual:
        return OP_lessequals;
    case Tok::Greater:
        return OP_greaterthan;
    case Tok::GreaterEqual:
        return OP_greaterequals;
    case Tok::kw_in:
        return OP_in;
    default:
        return OP_instanceof;
    }
}

// Never null for the verifier either, so a sum with it is a String without a coercion.
bool IsNeverNull(const Expr* expr, const Type* string)
{
    if (expr->kind == ExprKind::String)
        return true;
    if (expr->kind == ExprKind::Unary)
        return expr->As<UnaryExpr>()->op == Tok::kw_typeof;
    if (expr->kind == ExprKind::Binary)
        return expr->As<BinaryExpr>()->op == Tok::Plus && expr->type == string;
    if (expr->kind != ExprKind::Call)
        return false;
    const CallExpr* call = expr->As<CallExpr>();
    const ClassInfo* to = NamedClass(call->callee);
    return to && &to->type == string && call->arguments.size() == 1;
}

} // namespace

// --- constants and conversions

void MethodWriter::PushNumber(double value)
{
    const bool isWhole = value == std::trunc(value) && !(value == 0 && std::signbit(value));
    if (std::isnan(value))
        m_code.Op(OP_pushnan);
    else if (isWhole && value >= -128 && value <= 127)
        m_code.Op(OP_pushbyte, uint32_t(int32_t(value)));
    else if (isWhole && value >= -32768 && value <= 32767)
        m_code.Op(OP_pushshort, uint32_t(int32_t(value)));
    else if (isWhole && value >= -2147483648.0 && value <= 2147483647.0)
        m_code.Op(OP_pushint, m_block.abc.Int(int32_t(value)));
    else if (isWhole && value >= 0 && value <= 4294967295.0)
        m_code.Op(OP_pushuint, m_block.abc.Uint(uint32_t(value)));
    else
        m_code.Op(OP_pushdouble, m_block.abc.Double(value));
}

void MethodWriter::PushString(std::string_view text)
{
    m_code.Op(OP_pushstring, m_block.abc.String(text));
}

void MethodWriter::Convert(const Type* from, const Type* to)
{
    if (from == to)
        return;
    if (to == &m_types.any)
        m_code.Op(OP_coerce_a);
    else if (to == m_types.int_)
        m_code.Op(OP_convert_i);
    else if (to == m_types.uint)
        m_code.Op(OP_convert_u);
    else if (to == m_types.number)
        m_code.Op(OP_convert_d);
    else if (to == m_types.boolean)
        m_code.Op(OP_convert_b);
    else if (to == m_types.string)
        m_code.Op(OP_coerce_s);
    else
        m_code.Op(OP_coerce, m_block.TypeName(to));
}

void MethodWriter::WriteAs(const Expr* expr, const Type* to)
{
    // What meets as an untyped value would have to be wrapped for that.
    if (expr->kind == ExprKind::Conditional && expr->type == &m_types.any)
        WriteChoice(*expr->As<ConditionalExpr>(), to);
    else
        Convert(WriteFor(expr, to), to);
}

// Integer sums needn't go through doubles where only the low 32 bits are kept.
const Type* MethodWriter::WriteFor(const Expr* expr, const Type* to)
{
    if (IsInteger(m_world, to) && !IsInteger(m_world, expr->type) && IsWrapping(expr)) {
        WriteWrapping(expr);
        return m_types.int_;
    }
    return WriteValue(expr);
}

// Whether the low 32 bits of the result are those of integer arithmetic. Sums of a
// few integers are exact as doubles; a product only when one side is small.
bool MethodWriter::IsWrapping(const Expr* expr, int depth) const
{
    constexpr int kDeepest = 8;
    constexpr double kLargestFactor = 1 << 21;
    if (IsInteger(m_world, expr->type))
        return true;
    if (depth >= kDeepest)
        return false;
    if (expr->kind == ExprKind::Unary)
        return expr->As<UnaryExpr>()->op == Tok::Minus && IsWrapping(expr->As<UnaryExpr>()->operand, depth + 1);
    if (!IsArithmetic(expr))
        return false;
    const BinaryExpr& binary = *expr->As<BinaryExpr>();
    if (binary.op != Tok::Star)
        return IsWrapping(binary.left, depth + 1) && IsWrapping(binary.right, depth + 1);
    const auto isSmall = [](const Expr* factor) {
        const Constant constant = EvaluateConstant(factor);
        return constant.kind == Constant::Kind::Number && std::fabs(constant.number) <= kLargestFactor;
    };
    return depth == 0 && IsInteger(m_world, binary.left->type) && IsInteger(m_world, binary.right->type)
        && (isSmall(binary.left) || isSmall(binary.right));
}

void MethodWriter::WriteWrapping(const Expr* expr)
{
    if (IsInteger(m_world, expr->type)) {
        WriteValue(expr);
    } else if (expr->kind == ExprKind::Unary) {
        WriteWrapping(expr->As<UnaryExpr>()->operand);
        m_code.Op(OP_negate_i);
    } else {
        const BinaryExpr& binary = *expr->As<BinaryExpr>();
        WriteWrapping(binary.left);
        WriteWrapping(binary.right);
        m_code.Op(binary.op == Tok::Plus ? OP_add_i : binary.op == Tok::Minus ? OP_subtract_i : OP_multiply_i);
    }
}

// --- expressions

const Type* MethodWriter::WriteValue(const Expr* expr)
{
    switch (expr->kind) {
    case ExprKind::Number:
        PushNumber(expr->As<NumberExpr>()->value);
        break;
    case ExprKind::String:
        PushString(expr->As<StringExpr>()->value);
        break;
    case ExprKind::True:
        m_code.Op(OP_pushtrue);
        break;
    case ExprKind::False:
        m_code.Op(OP_pushfalse);
        break;
    case ExprKind::Null:
        m_code.Op(OP_pushnull);
        break;
    case ExprKind::This:
        m_code.Op(OP_getlocal0);
        break;
    case ExprKind::Name:
    case ExprKind::Member:
        WriteRead(expr);
        break;
    case ExprKind::Descendants: {
        const MemberExpr& member = *expr->As<MemberExpr>();
        WriteValue(member.object);
        PushNameParts(member.property, member.object);
        m_code.Op(OP_getdescendants, PropertyNameIndex(member.property, member.ref, false));
        break;
    }
    case ExprKind::Filter:
        WriteFilter(*expr->As<FilterExpr>());
        break;
    case ExprKind::Call:
        WriteCall(*expr->As<CallExpr>(), true);
        break;
    case ExprKind::New:
        WriteNew(*expr->As<CallExpr>());
        break;
    case ExprKind::VectorType:
        WriteVectorClass(expr->As<VectorExpr>()->vector);
        Convert(&m_types.any, m_types.class_);
        break;
    case ExprKind::VectorLiteral:
        WriteVectorLiteral(*expr->As<VectorExpr>());
        break;
    case ExprKind::Array:
        WriteArray(*expr->As<ListExpr>());
        break;
    case ExprKind::Object:
        for (const ObjectExpr::Pair& pair : expr->As<ObjectExpr>()->pairs) {
            PushString(pair.name);
            WriteValue(pair.value);
        }
        m_code.Op(OP_newobject, uint32_t(expr->As<ObjectExpr>()->pairs.size()));
        break;
    case ExprKind::Function:
        WriteFunction(*expr->As<FunctionExpr>());
        break;
    case ExprKind::RegExp:
        WriteRegExp(*expr->As<RegExpExpr>());
        break;
    case ExprKind::Xml:
        WriteXml(*expr->As<XmlExpr>());
        break;
    case ExprKind::Unary:
    case ExprKind::Update:
    case ExprKind::Binary:
    case ExprKind::Logical:
    case ExprKind::Conditional:
    case ExprKind::Assign:
    case ExprKind::Comma:
        WriteOperation(expr);
        break;
    }
    return expr->type;
}

// --- conditions

// Branches to the target when the expression is true (jumpIf) or false.
void MethodWriter::WriteCondition(const Expr* expr, Label target, bool jumpIf)
{
    while (expr->kind == ExprKind::Unary && expr->As<UnaryExpr>()->op == Tok::Not) {
        expr = expr->As<UnaryExpr>()->operand;
        jumpIf = !jumpIf;
    }
    if (expr->kind == ExprKind::Logical) {
        WriteLogicalCondition(*expr->As<BinaryExpr>(), target, jumpIf);
        return;
    }
    if (expr->kind == ExprKind::Binary) {
        const BinaryExpr& binary = *expr->As<BinaryExpr>();
        AbcOpcode branch = OP_nop;
        switch (binary.op) {
        case Tok::Less:
            branch = jumpIf ? OP_iflt : OP_ifnlt;
            break;
        case Tok::LessEqual:
            branch = jumpIf ? OP_ifle : OP_ifnle;
            break;
        case Tok::Greater:
            branch = jumpIf ? OP_ifgt : OP_ifngt;
            break;
        case Tok::GreaterEqual:
            branch = jumpIf ? OP_ifge : OP_ifnge;
            break;
        case Tok::Equal:
            branch = jumpIf ? OP_ifeq : OP_ifne;
            break;
        case Tok::NotEqual:
            branch = jumpIf ? OP_ifne : OP_ifeq;
            break;
        case Tok::StrictEqual:
            branch = jumpIf ? OP_ifstricteq : OP_ifstrictne;
            break;
        case Tok::StrictNotEqual:
            branch = jumpIf ? OP_ifstrictne : OP_ifstricteq;
            break;
        default:
            break;
        }
        if (branch != OP_nop) {
            WriteValue(binary.left);
            WriteValue(binary.right);
            m_code.Branch(branch, target);
            return;
        }
    }
    WriteValue(expr);
    m_code.Branch(jumpIf ? OP_iftrue : OP_iffalse, target);
}

// a && b && c: one loop, however long the chain.
void MethodWriter::WriteLogicalCondition(const BinaryExpr& expr, Label target, bool jumpIf)
{
    std::vector<const Expr*> operands { expr.right };
    const Expr* first = expr.left;
    for (; first->kind == ExprKind::Logical && first->As<BinaryExpr>()->op == expr.op;
         first = first->As<BinaryExpr>()->left)
        operands.push_back(first->As<BinaryExpr>()->right);
    operands.push_back(first);

    // The value of a single operand that decides the whole: true for ||.
    const bool decides = expr.op == Tok::LogicalOr;
    const Label skip = m_code.NewLabel();
    for (size_t i = operands.size(); i-- > 1;)
        WriteCondition(operands[i], decides == jumpIf ? target : skip, decides);
    WriteCondition(operands[0], target, jumpIf);
    m_code.Place(skip);
}

// --- operators

void MethodWriter::WriteUnary(const UnaryExpr& expr)
{
    const Expr* operand = expr.operand;
    switch (expr.op) {
    case Tok::Minus:
        if (operand->kind == ExprKind::Number) {
            PushNumber(-operand->As<NumberExpr>()->value);
            return;
        }
        WriteValue(operand);
        m_code.Op(OP_negate);
        break;
    case Tok::Plus:
        Convert(WriteValue(operand), expr.type);
        break;
    case Tok::Tilde:
        WriteFor(operand, m_types.int_);
        m_code.Op(OP_bitnot);
        break;
    case Tok::Not:
        WriteValue(operand);
        m_code.Op(OP_not);
        break;
    case Tok::kw_typeof:
        if (GetReference(operand).ref && GetReference(operand).ref->kind == RefKind::Dynamic)
            ReadTarget(PrepareTarget(operand, false)); // which nothing need have
        else
            WriteValue(operand);
        m_code.Op(OP_typeof);
        break;
    case Tok::kw_void:
        WriteEffect(operand);
        m_code.Op(OP_pushundefined);
        break;
    default:
        WriteDelete(operand);
    }
}

void MethodWriter::WriteDelete(const Expr* operand)
{
    const auto [ref, property] = GetReference(operand);
    if (!ref) { // there is nothing to delete, and that always works
        WriteEffect(operand);
        m_code.Op(OP_pushtrue);
        return;
    }
    const Target target = PrepareTarget(operand, false);
    m_code.Op(OP_deleteproperty, target.writeName);
}

// Left-leaning chains in a loop; a || b as a value keeps the first side that decides.
void MethodWriter::WriteBinary(const Expr* expr)
{
    std::vector<const BinaryExpr*> chain;
    const Expr* first = expr;
    while (first->kind == ExprKind::Binary || first->kind == ExprKind::Logical) {
        if (!chain.empty() && IsBitOperator(chain.back()->op) && IsArithmetic(first) && IsWrapping(first))
            break;
        chain.push_back(first->As<BinaryExpr>());
        first = chain.back()->left;
    }
    if (IsBitOperator(chain.back()->op))
        WriteFor(first, m_types.int_);
    else
        WriteValue(first);
    bool isNeverNull = IsNeverNull(first, m_types.string);
    for (auto item = chain.rbegin(); item != chain.rend(); ++item) {
        WriteOperator(**item, isNeverNull);
        isNeverNull = (*item)->op == Tok::Plus && (*item)->type == m_types.string;
    }
}

// The left side lies on the stack.
void MethodWriter::WriteOperator(const BinaryExpr& expr, bool isNeverNull)
{
    if (expr.kind == ExprKind::Logical) {
        const Label end = m_code.NewLabel();
        Convert(expr.left->type, expr.type);
        m_code.Op(OP_dup).Branch(expr.op == Tok::LogicalOr ? OP_iftrue : OP_iffalse, end).Op(OP_pop);
        Convert(WriteValue(expr.right), expr.type);
        m_code.Place(end);
        return;
    }
    if (expr.op == Tok::kw_as || expr.op == Tok::kw_is) {
        WriteTypeTest(expr);
        return;
    }
    if (IsBitOperator(expr.op))
        WriteFor(expr.right, m_types.int_);
    else
        WriteValue(expr.right);
    m_code.Op(OpcodeOf(expr.op));
    if (expr.op == Tok::NotEqual || expr.op == Tok::StrictNotEqual)
        m_code.Op(OP_not);
    if (expr.op == Tok::Plus && expr.type == m_types.string && !isNeverNull && !IsNeverNull(expr.right, m_types.string))
        m_code.Op(OP_coerce_s);
}

void MethodWriter::WriteTypeTest(const BinaryExpr& expr)
{
    const bool isTest = expr.op == Tok::kw_is;
    if (expr.tested) {
        m_code.Op(isTest ? OP_istype : OP_astype, m_block.TypeName(expr.tested));
        return;
    }
    WriteValue(expr.right);
    m_code.Op(isTest ? OP_istypelate : OP_astypelate);
}

void MethodWriter::WriteChoice(const ConditionalExpr& expr, const Type* to)
{
    const Label no = m_code.NewLabel();
    const Label end = m_code.NewLabel();
    WriteCondition(expr.condition, no, false);
    WriteAs(expr.yes, to);
    m_code.Branch(OP_jump, end).Place(no);
    WriteAs(expr.no, to);
    m_code.Place(end);
}

// --- literals

void MethodWriter::WriteClosure(FunctionNode& node)
{
    m_code.Op(OP_newfunction, m_block.AddClosure(*node.info, m_scopes));
}

void MethodWriter::WriteFunction(const FunctionExpr& expr)
{
    FunctionNode& node = *expr.function;
    const Local* self = nullptr;
    for (const Local* local : node.info->locals) {
        if (local->kind == Local::Kind::Self && local->isUsed)
            self = local;
    }
    if (!self) {
        WriteClosure(node);
        return;
    }
    // An object around the function keeps it under its own name.
    const uint32_t name = m_block.QualifiedName(m_world.PublicMembers(), node.name);
    m_code.Op(OP_newobject, 0).Op(OP_pushscope);
    m_scopes.push_back({ ScopeEntry::Kind::Self, nullptr, nullptr, self });
    WriteClosure(node);
    m_code.Op(OP_dup);
    PushScope(m_scopes.size() - 1);
    m_code.Op(OP_swap).Op(OP_setproperty, name);
    m_scopes.pop_back();
    m_code.Op(OP_popscope);
}

void MethodWriter::WriteRegExp(const RegExpExpr& expr)
{
    const Definition& regExp = *m_types.regExp->classInfo->definition;
    PushOwner(regExp);
    PushString(expr.pattern);
    PushString(expr.flags);
    m_code.Op(OP_constructprop, m_block.DefinitionName(regExp), 2);
}

// The text of the literal, made into XML by the class.
void MethodWriter::WriteXml(const XmlExpr& expr)
{
    const Definition& xml = *(expr.isList ? m_types.xmlList : m_types.xml)->classInfo->definition;
    PushOwner(xml);
    std::string text;
    bool isFirst = true;
    const auto flush = [&] {
        if (text.empty() && !isFirst)
            return;
        PushString(text);
        if (!isFirst)
            m_code.Op(OP_add);
        isFirst = false;
        text.clear();
    };
    for (const XmlExpr::Part& part : expr.parts) {
        if (!part.value) {
            text += part.text;
            continue;
        }
        const bool isAttribute = part.kind == XmlExpr::PartKind::AttributeValue;
        if (isAttribute)
            text += '"';
        flush();
        WriteValue(part.value);
        m_code.Op(isAttribute ? OP_esc_xattr : OP_esc_xelem).Op(OP_add);
        if (isAttribute)
            text += '"';
    }
    flush();
    m_code.Op(OP_constructprop, m_block.DefinitionName(xml), 1);
}

// x.(e): a loop over the items of x, each of them the innermost scope of e. Kept
// items are added to a list: storing them by index would turn attributes into text.
void MethodWriter::WriteFilter(const FilterExpr& expr)
{
    const Definition& list = *m_types.xmlList->classInfo->definition;
    const uint32_t object = NewRegister();
    const uint32_t index = NewRegister();
    const uint32_t item = NewRegister();
    const uint32_t result = NewRegister();
    WriteValue(expr.object);
    m_code.Op(OP_checkfilter).Op(OP_setlocal, object).Op(OP_pushbyte, 0).Op(OP_setlocal, index);
    PushOwner(list);
    m_code.Op(OP_constructprop, m_block.DefinitionName(list), 0).Op(OP_setlocal, result);

    const Label test = m_code.NewLabel();
    const Label head = m_code.NewLabel();
    const bool isReachable = m_code.Reachable();
    m_code.Branch(OP_jump, test).PlaceLoop(head, isReachable);
    m_code.Op(OP_getlocal, object).Op(OP_getlocal, index).Op(OP_nextvalue);
    m_code.Op(OP_dup).Op(OP_setlocal, item).Op(OP_pushwith);
    m_scopes.push_back({ ScopeEntry::Kind::With, nullptr, nullptr, nullptr, item });
    WriteValue(expr.condition);
    m_scopes.pop_back();
    m_code.Op(OP_popscope).Branch(OP_iffalse, test);
    m_code.Op(OP_getlocal, result).Op(OP_getlocal, item).Op(OP_add);
    Convert(&m_types.any, m_types.xmlList);
    m_code.Op(OP_setlocal, result);
    m_code.Place(test);
    m_code.Op(OP_getlocal, object).Op(OP_getlocal, index).Op(OP_hasnext);
    m_code.Op(OP_dup).Op(OP_setlocal, index).Branch(OP_iftrue, head);

    m_code.Op(OP_getlocal, result);
    for (uint32_t used : { object, item, result }) {
        m_code.Op(OP_kill, used);
        FreeRegister(used);
    }
    FreeRegister(index);
}

// --- vectors

// The class whose instances have that type.
void MethodWriter::WriteClassValue(const Type* type)
{
    if (type->kind == Type::Kind::Any)
        m_code.Op(OP_pushnull);
    else if (type->kind == Type::Kind::Vector)
        WriteVectorClass(type);
    else
        PushDefinition(*type->classInfo->definition);
}

void MethodWriter::WriteVectorClass(const Type* vector)
{
    PushDefinition(*m_types.vector->classInfo->definition);
    WriteClassValue(vector->element);
    m_code.Op(OP_applytype, 1);
}

void MethodWriter::WriteArray(const ListExpr& expr)
{
    for (const Expr* item : expr.items)
        WriteValue(item);
    m_code.Op(OP_newarray, uint32_t(expr.items.size()));
    for (size_t i = 0; i < expr.items.size(); i++) {
        if (!IsHole(expr.items[i]))
            continue;
        m_code.Op(OP_dup);
        PushNumber(double(i));
        m_code.Op(OP_deleteproperty, m_block.LateName()).Op(OP_pop);
    }
}

void MethodWriter::WriteVectorLiteral(const VectorExpr& expr)
{
    WriteVectorClass(expr.vector);
    PushNumber(double(expr.items.size()));
    m_code.Op(OP_construct, 1);
    Convert(&m_types.any, expr.vector);
    const uint32_t element = m_block.LateName();
    for (size_t i = 0; i < expr.items.size(); i++) {
        m_code.Op(OP_dup);
        PushNumber(double(i));
        WriteFor(expr.items[i], expr.vector->element);
        m_code.Op(OP_setproperty, element);
    }
}

} // namespace scriptc
