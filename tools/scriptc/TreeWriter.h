#pragma once

#include "tools/scriptc/Ast.h"

#include <algorithm>
#include <vector>

namespace scriptc {

// A way out of statements, among them a `try` whose `finally` has to run first.
struct Exit {
    enum class Kind : uint8_t { End, Break, Continue, Return } kind;
    size_t target = 0; // Break, Continue: among the jump targets
    bool operator==(const Exit&) const = default;
};

// Loops, switches and labelled statements, and between them the `finally` blocks that
// code inside must pass on its way out.
struct JumpTarget {
    std::vector<Name> labels;
    int breakLabel = -1;
    int continueLabel = -1; // loops
    bool takesBreak = true;
    size_t scopeDepth = 0;
    bool isForIn = false; // of actions: names lie on the stack
    bool isWall = false;  // of actions: no jump leaves the block
    // finally
    bool isFinally = false;
    uint32_t wayRegister = 0;
    std::vector<Exit> ways;

    // What the register tells the `finally`; 0 is left for an exception.
    uint32_t NumberOfWay(Exit exit)
    {
        const auto way = std::find(ways.begin(), ways.end(), exit);
        const uint32_t number = uint32_t(way - ways.begin()) + 1;
        if (way == ways.end())
            ways.push_back(exit);
        return number;
    }
};

// What instructions and actions are written alike from. The writer has the functions and
// the constants that are used here, and in m_code a code with labels.
template <class Writer> class TreeWriter {
protected:
    void WriteStatement(const Statement* statement);
    void WriteEffect(const Expr* expr);    // leaves nothing on the stack
    void WriteOperation(const Expr* expr); // an expression of other ones, for its value

    JumpTarget& EnterJumpTarget(const Statement& statement, bool isLoop);
    void LeaveJumpTarget();
    // The statement that `break` or `continue` means; as many as there are without one.
    size_t FindJumpTarget(const JumpStatement& statement) const;

    std::vector<JumpTarget> m_jumps;
    std::vector<Name> m_labels; // of the statement that comes next

private:
    void WriteIf(const IfStatement& statement);
    void WriteFor(const ForStatement& statement);
    void WriteLabeled(const LabeledStatement& statement);

    Writer& Self() { return static_cast<Writer&>(*this); }
};

// --- statements

template <class Writer> void TreeWriter<Writer>::WriteStatement(const Statement* statement)
{
    if (statement->kind != StatementKind::Block)
        Self().NoteLine(statement->pos);
    switch (statement->kind) {
    case StatementKind::Empty:
    case StatementKind::UseNamespace:
        break;
    case StatementKind::Expression:
        WriteEffect(statement->As<ExpressionStatement>()->value);
        break;
    case StatementKind::Block:
        Self().WriteBlock(*statement->As<Block>());
        break;
    case StatementKind::Var:
        Self().WriteVar(*statement->As<VarStatement>());
        break;
    case StatementKind::If:
        WriteIf(*statement->As<IfStatement>());
        break;
    case StatementKind::While:
    case StatementKind::DoWhile: {
        const WhileStatement& loop = *statement->As<WhileStatement>();
        Self().WriteLoop(loop, loop.condition, nullptr, loop.body);
        break;
    }
    case StatementKind::For:
        WriteFor(*statement->As<ForStatement>());
        break;
    case StatementKind::ForIn:
        Self().WriteForIn(*statement->As<ForInStatement>());
        break;
    case StatementKind::Switch:
        Self().WriteSwitch(*statement->As<SwitchStatement>());
        break;
    case StatementKind::Break:
    case StatementKind::Continue:
        Self().WriteJump(*statement->As<JumpStatement>());
        break;
    case StatementKind::Return:
        Self().WriteReturn(*statement->As<ExpressionStatement>());
        break;
    case StatementKind::Throw:
        Self().WriteValue(statement->As<ExpressionStatement>()->value);
        Self().m_code.Op(Writer::kThrow);
        break;
    case StatementKind::Try:
        Self().WriteTry(*statement->As<TryStatement>());
        break;
    case StatementKind::With:
        Self().WriteWith(*statement->As<WithStatement>());
        break;
    case StatementKind::Labeled:
        WriteLabeled(*statement->As<LabeledStatement>());
        return;
    case StatementKind::DefaultXmlNamespace:
        Self().WriteDefaultXmlNamespace(statement->As<ExpressionStatement>()->value);
        break;
    }
    m_labels.clear();
}

template <class Writer> void TreeWriter<Writer>::WriteIf(const IfStatement& statement)
{
    auto& code = Self().m_code;
    const auto end = code.NewLabel();
    for (const IfStatement::Clause& clause : statement.clauses) {
        const auto next = code.NewLabel();
        Self().NoteLine(clause.condition->pos);
        Self().WriteCondition(clause.condition, next, false);
        WriteStatement(clause.body);
        if (statement.otherwise || &clause != &statement.clauses.back())
            code.Branch(Writer::kJump, end);
        code.Place(next);
    }
    if (statement.otherwise)
        WriteStatement(statement.otherwise);
    code.Place(end);
}

template <class Writer> void TreeWriter<Writer>::WriteFor(const ForStatement& statement)
{
    const std::vector<Name> labels = std::move(m_labels);
    m_labels.clear();
    if (statement.start)
        WriteStatement(statement.start);
    m_labels = labels;
    Self().WriteLoop(statement, statement.condition, statement.step, statement.body);
}

template <class Writer> void TreeWriter<Writer>::WriteLabeled(const LabeledStatement& statement)
{
    m_labels.push_back(statement.label);
    if (TakesLabels(statement.body->kind)) {
        WriteStatement(statement.body);
        return;
    }
    EnterJumpTarget(statement, false);
    WriteStatement(statement.body);
    LeaveJumpTarget();
}

// --- jumps

template <class Writer> JumpTarget& TreeWriter<Writer>::EnterJumpTarget(const Statement& statement, bool isLoop)
{
    JumpTarget& target = m_jumps.emplace_back();
    target.labels = std::move(m_labels);
    m_labels.clear();
    target.breakLabel = Self().m_code.NewLabel();
    if (isLoop)
        target.continueLabel = Self().m_code.NewLabel();
    target.takesBreak = statement.kind != StatementKind::Labeled;
    target.scopeDepth = Self().ScopeDepth();
    return target;
}

template <class Writer> void TreeWriter<Writer>::LeaveJumpTarget()
{
    Self().m_code.Place(m_jumps.back().breakLabel);
    m_jumps.pop_back();
}

template <class Writer> size_t TreeWriter<Writer>::FindJumpTarget(const JumpStatement& statement) const
{
    const bool isContinue = statement.kind == StatementKind::Continue;
    for (size_t i = m_jumps.size(); i-- > 0;) {
        const JumpTarget& target = m_jumps[i];
        if (target.isFinally || target.isWall)
            continue;
        const bool isNamed
            = std::find(target.labels.begin(), target.labels.end(), statement.label) != target.labels.end();
        const bool takes = isContinue ? target.continueLabel >= 0 : target.takesBreak;
        if (statement.label ? isNamed && (!isContinue || takes) : takes)
            return i;
    }
    return m_jumps.size();
}

// --- expressions

template <class Writer> void TreeWriter<Writer>::WriteEffect(const Expr* expr)
{
    auto& code = Self().m_code;
    switch (expr->kind) {
    case ExprKind::Call:
        Self().WriteCall(*expr->As<CallExpr>(), false);
        break;
    case ExprKind::Assign:
        Self().WriteAssign(*expr->As<AssignExpr>(), false);
        break;
    case ExprKind::Update:
        Self().WriteUpdate(*expr->As<UpdateExpr>(), false);
        break;
    case ExprKind::Comma:
        for (const Expr* item : expr->As<ListExpr>()->items)
            WriteEffect(item);
        break;
    case ExprKind::Logical: {
        const BinaryExpr& logical = *expr->As<BinaryExpr>();
        const auto end = code.NewLabel();
        Self().WriteCondition(logical.left, end, logical.op == Tok::LogicalOr);
        WriteEffect(logical.right);
        code.Place(end);
        break;
    }
    case ExprKind::Conditional: {
        const ConditionalExpr& conditional = *expr->As<ConditionalExpr>();
        const auto no = code.NewLabel();
        const auto end = code.NewLabel();
        Self().WriteCondition(conditional.condition, no, false);
        WriteEffect(conditional.yes);
        code.Branch(Writer::kJump, end).Place(no);
        WriteEffect(conditional.no);
        code.Place(end);
        break;
    }
    case ExprKind::Number:
    case ExprKind::String:
    case ExprKind::True:
    case ExprKind::False:
    case ExprKind::Null:
        break;
    default:
        Self().WriteValue(expr);
        code.Op(Writer::kPop);
    }
}

template <class Writer> void TreeWriter<Writer>::WriteOperation(const Expr* expr)
{
    switch (expr->kind) {
    case ExprKind::Unary:
        Self().WriteUnary(*expr->As<UnaryExpr>());
        break;
    case ExprKind::Update:
        Self().WriteUpdate(*expr->As<UpdateExpr>(), true);
        break;
    case ExprKind::Conditional:
        Self().WriteConditional(*expr->As<ConditionalExpr>());
        break;
    case ExprKind::Assign:
        Self().WriteAssign(*expr->As<AssignExpr>(), true);
        break;
    case ExprKind::Comma: {
        const List<Expr*> items = expr->As<ListExpr>()->items;
        for (const Expr* item : items.first(items.size() - 1))
            WriteEffect(item);
        Self().WriteValue(items.back());
        break;
    }
    default: // Binary, Logical
        Self().WriteBinary(expr);
    }
}

} // namespace scriptc
