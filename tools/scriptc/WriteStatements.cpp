/*
 * Writes ActionScript bytecode for statements into m_code. Two stacks run alongside the code:
 * m_jumps holds the loops, switches and `finally` blocks around the current point, and m_scopes
 * the scope objects pushed there. Jumps and returns that have a `finally` in their way go through
 * WriteExit, which reads both stacks to find where to go and how many scopes to pop. Handlers read
 * m_scopes to push the same scopes again after a throw. Entries must therefore be added and
 * removed in step with the code that is written.
 */
#include "tools/scriptc/Declarer.h"
#include "tools/scriptc/MethodWriter.h"

#include <algorithm>

namespace scriptc {

void MethodWriter::WriteBlock(const Block& block)
{
    // Closures are stored before the first statement runs, so a statement can call a function that
    // the block declares further down.
    for (FunctionNode* function : block.functions) {
        // The scope object of a captured local has to be on the stack before the value that is
        // stored in it.
        if (function->local->isCaptured)
            PushLocalScope(*function->local);
        WriteClosure(*function);
        Convert(m_types.function, function->local->type);
        StoreLocal(*function->local);
    }
    for (const Statement* statement : block.statements)
        WriteStatement(statement);
}

void MethodWriter::WriteVar(const VarStatement& statement)
{
    for (const VarItem& item : statement.items) {
        // A declaration without a value writes no code here, so the variable keeps what it holds,
        // even on a further round of a loop.
        if (!item.value)
            continue;
        if (item.assignment) {
            WriteAssign(*item.assignment, false);
        } else if (item.local) {
            if (item.local->isCaptured) {
                PushLocalScope(*item.local);
                WriteFor(item.value, item.local->type);
            } else {
                WriteAs(item.value, item.local->type);
            }
            StoreLocal(*item.local);
        } else if (item.definition && !item.definition->HasTraitValue()) {
            PushGlobal();
            WriteFor(item.value, item.definition->type);
            // The AVM lets a const be set through initproperty in the initializer that owns it,
            // where setproperty would throw.
            m_code.Op(statement.isConst ? OP_initproperty : OP_setproperty, m_block.DefinitionName(*item.definition));
        }
    }
}

// --- loops

// The test stands at the foot: one jump a round.
void MethodWriter::WriteLoop(const Statement& statement, const Expr* condition, const Expr* step, const Statement* body)
{
    // Without a jump to the test, the body runs at least once. An endless loop has no test to jump
    // to, and do-while wants its first round untested.
    const bool isEndless = !condition || condition->kind == ExprKind::True;
    const Label continueLabel = EnterJumpTarget(statement, true).continueLabel;
    const Label test = m_code.NewLabel();
    const Label head = m_code.NewLabel();
    // Asked before the jump below, because the place right after an unconditional jump is not
    // reached from above; the head is as reachable as the loop itself.
    const bool isReachable = m_code.Reachable();
    if (!isEndless && statement.kind != StatementKind::DoWhile)
        m_code.Branch(OP_jump, test);
    m_code.PlaceLoop(head, isReachable);
    WriteStatement(body);
    // `continue` lands before the step, so a `for` still counts on; the first entry goes to the
    // test and skips the step.
    m_code.Place(continueLabel);
    NoteLine(statement.pos);
    if (step)
        WriteEffect(step);
    m_code.Place(test);
    NoteLine(statement.pos);
    if (isEndless)
        m_code.Branch(OP_jump, head);
    else
        WriteCondition(condition, head, true);
    LeaveJumpTarget();
}

void MethodWriter::WriteForIn(const ForInStatement& statement)
{
    const uint32_t object = NewRegister();
    const uint32_t index = NewRegister();
    // hasnext2 writes back to both registers: it moves the index on and may replace the object
    // with one from its prototype chain. An untyped object register can take either, and index 0
    // starts the walk.
    Convert(WriteValue(statement.object), &m_types.any);
    m_code.Op(OP_setlocal, object).Op(OP_pushbyte, 0).Op(OP_setlocal, index);

    const Label continueLabel = EnterJumpTarget(statement, true).continueLabel;
    const Label head = m_code.NewLabel();
    const bool isReachable = m_code.Reachable();
    // The first entry goes through hasnext2 as well, so an empty object never reaches the body.
    m_code.Branch(OP_jump, continueLabel);
    m_code.PlaceLoop(head, isReachable);
    const auto pushItem = [&] {
        m_code.Op(OP_getlocal, object).Op(OP_getlocal, index);
        m_code.Op(statement.isEach ? OP_nextvalue : OP_nextname);
    };
    if (statement.declaration) {
        const VarItem& item = statement.declaration->items[0];
        if (item.local) {
            if (item.local->isCaptured)
                PushLocalScope(*item.local);
            pushItem();
            // A register takes the value as it is, so the untyped item must first get the type of
            // the local.
            if (!item.local->isCaptured)
                Convert(&m_types.any, item.local->type);
            StoreLocal(*item.local);
        } else {
            PushGlobal();
            pushItem();
            m_code.Op(OP_setproperty, m_block.DefinitionName(*item.definition));
        }
    } else {
        // Prepared ahead of the item, so that whatever the target needs on the stack lies beneath
        // the value to be stored.
        const Target target = PrepareTarget(statement.target, false);
        pushItem();
        if (target.local)
            Convert(&m_types.any, target.local->type);
        StoreTarget(target);
    }
    WriteStatement(statement.body);
    m_code.Place(continueLabel);
    NoteLine(statement.pos);
    m_code.Op(OP_hasnext2, object, index).Branch(OP_iftrue, head);
    LeaveJumpTarget();
    // Killing the registers lets go of the object, which would otherwise stay referenced until the
    // method ends.
    m_code.Op(OP_kill, object).Op(OP_kill, index);
    FreeRegister(index);
    FreeRegister(object);
}

// --- switch

void MethodWriter::WriteSwitch(const SwitchStatement& statement)
{
    EnterJumpTarget(statement, false);
    std::vector<Label> labels;
    // Without a `default`, a value that matches nothing goes straight to the end of the switch.
    Label other = m_jumps.back().breakLabel;
    for (const SwitchStatement::Case& item : statement.cases) {
        labels.push_back(m_code.NewLabel());
        if (!item.value)
            other = labels.back();
    }
    // When the table is refused, nothing has been written yet, so the comparisons can start
    // afresh. They run in source order and leave out `default`, which is taken when all of them
    // fail, wherever it stands.
    if (!WriteSwitchTable(statement, labels, other)) {
        const uint32_t value = NewRegister();
        WriteValue(statement.value);
        m_code.Op(OP_setlocal, value);
        for (size_t i = 0; i < labels.size(); i++) {
            if (!statement.cases[i].value)
                continue;
            m_code.Op(OP_getlocal, value);
            WriteValue(statement.cases[i].value);
            m_code.Branch(OP_ifstricteq, labels[i]);
        }
        FreeRegister(value);
        m_code.Branch(OP_jump, other);
    }
    // Bodies follow one another in source order with no jump between them, which gives the
    // fall-through from a case without `break`.
    for (size_t i = 0; i < labels.size(); i++) {
        m_code.Place(labels[i]);
        WriteBlock(*statement.cases[i].body);
    }
    LeaveJumpTarget();
}

// An integer among constants that lie close together goes through one table.
bool MethodWriter::WriteSwitchTable(const SwitchStatement& statement, std::span<const Label> labels, Label other)
{
    constexpr size_t kFewestCases = 4;
    if (!IsInteger(m_world, statement.value->type))
        return false;
    std::vector<std::pair<int64_t, Label>> cases;
    for (size_t i = 0; i < labels.size(); i++) {
        const Expr* value = statement.cases[i].value;
        if (!value)
            continue;
        const Constant constant = EvaluateConstant(value);
        if (constant.kind != Constant::Kind::Number || value->type != m_types.int_)
            return false;
        cases.emplace_back(int64_t(constant.number), labels[i]);
    }
    // Also keeps the list from being empty, which minmax_element below relies on.
    if (cases.size() < kFewestCases)
        return false;
    const auto [lowest, highest] = std::minmax_element(
        cases.begin(), cases.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    const int64_t first = lowest->first;
    // Cases 3, 5, 6 and 9 give a range of 7, within twice the 4 cases, so a table is made in which
    // 4, 7 and 8 lead to `other`. Cases 1, 2, 3 and 9 give 9, over the limit of 8, and are
    // compared one by one.
    const size_t range = size_t(highest->first - first) + 1;
    // A uint from 2^31 on would meet the negative cases.
    if (range > 2 * cases.size() || (statement.value->type == m_types.uint && first < 0))
        return false;
    std::vector<Label> table(range, other);
    for (auto item = cases.rbegin(); item != cases.rend(); ++item) // of equal cases the first counts
        table[size_t(item->first - first)] = item->second;
    WriteFor(statement.value, m_types.int_);
    PushNumber(double(first));
    // Shifts the lowest case to entry 0. With 3 as the lowest, 5 picks entry 2, while 2 becomes
    // -1, which lies outside the table and goes to `other`.
    m_code.Op(OP_subtract_i).Switch(other, table);
    return true;
}

// --- ways out

void MethodWriter::WriteJump(const JumpStatement& statement)
{
    const bool isContinue = statement.kind == StatementKind::Continue;
    const size_t target = FindJumpTarget(statement);
    if (target < m_jumps.size()) // otherwise the checker has complained
        WriteExit({ isContinue ? Exit::Kind::Continue : Exit::Kind::Break, target });
}

void MethodWriter::WriteReturnValue(const Expr* value)
{
    // Each branch of a conditional returns by itself, so its value is converted straight to the
    // result type and no jump is needed after the first. `a ? b : c ? d : e` ends in three
    // returns.
    if (value->kind != ExprKind::Conditional) {
        WriteFor(value, m_function.signature.result);
        m_code.Op(OP_returnvalue);
        return;
    }
    const ConditionalExpr& choice = *value->As<ConditionalExpr>();
    const Label no = m_code.NewLabel();
    WriteCondition(choice.condition, no, false);
    WriteReturnValue(choice.yes);
    m_code.Place(no);
    WriteReturnValue(choice.no);
}

void MethodWriter::WriteReturn(const ExpressionStatement& statement)
{
    const bool leavesTry
        = std::any_of(m_jumps.begin(), m_jumps.end(), [](const JumpTarget& target) { return target.isFinally; });
    const bool hasResult
        = m_function.role != FunctionInfo::Role::Constructor && m_function.signature.result != &m_types.void_;
    // The `finally` must run between working out the result and returning it, so the result waits
    // in a register. All such returns of the method share m_result, where 0 means none yet, and
    // WriteExit loads it at the end.
    if (leavesTry && hasResult) {
        if (statement.value)
            WriteFor(statement.value, m_function.signature.result);
        else
            m_code.Op(OP_pushundefined);
        if (!m_result)
            m_result = NewRegister();
        m_code.Op(OP_setlocal, m_result);
        WriteExit({ Exit::Kind::Return });
    } else if (leavesTry) {
        WriteExit({ Exit::Kind::Return });
    } else if (statement.value) {
        WriteReturnValue(statement.value);
    } else {
        m_code.Op(OP_returnvoid);
    }
}

// Leaves the scopes between here and the target, by way of the next `finally`.
void MethodWriter::WriteExit(Exit exit)
{
    // Pops in the bytecode but leaves m_scopes alone, since the statements written next still
    // stand inside those scopes.
    const auto leave = [&](const JumpTarget& target, Label label) {
        for (size_t depth = m_scopes.size(); depth > target.scopeDepth; depth--)
            m_code.Op(OP_popscope);
        m_code.Branch(OP_jump, label);
    };
    // Goes from the innermost entry outwards and stops at the first `finally`. WriteFinally later
    // calls this again with the same exit, by then without that entry, so a `break` through two
    // `finally` blocks runs the inner one, then the outer one, then reaches its target. The target
    // index stays valid because entries are removed from the end.
    for (size_t i = m_jumps.size(); i-- > 0;) {
        JumpTarget& target = m_jumps[i];
        if (target.isFinally) {
            PushNumber(target.NumberOfWay(exit));
            m_code.Op(OP_setlocal, target.wayRegister);
            leave(target, target.breakLabel);
            return;
        }
        if (exit.kind != Exit::Kind::Return && i == exit.target) {
            leave(target, exit.kind == Exit::Kind::Continue ? target.continueLabel : target.breakLabel);
            return;
        }
    }
    if (m_result)
        m_code.Op(OP_getlocal, m_result).Op(OP_returnvalue);
    else
        m_code.Op(OP_returnvoid);
}

// --- try

void MethodWriter::WriteTry(const TryStatement& statement)
{
    if (!statement.finally) {
        const Label end = m_code.NewLabel();
        WriteTryBody(statement, end);
        m_code.Place(end);
        return;
    }
    // All ways out meet at the `finally`, each with its number in a register.
    JumpTarget& barrier = m_jumps.emplace_back();
    barrier.isFinally = true;
    barrier.breakLabel = m_code.NewLabel();
    barrier.wayRegister = NewRegister();
    barrier.scopeDepth = m_scopes.size();
    const uint32_t thrown = NewRegister();

    const uint32_t from = m_code.Position();
    WriteTryBody(statement, -1);
    const uint32_t to = m_code.Position();

    // The entry has gathered its ways while the body and catches were written. It goes before the
    // `finally` is written, so that a jump or return inside that block leads outwards and not back
    // to its start.
    const JumpTarget finished = std::move(m_jumps.back());
    m_jumps.pop_back();
    // The range covers the catches too, so what they throw also passes through the `finally`. The
    // handler is added after those of the body and catches because the AVM takes the first that
    // fits; type 0 catches everything.
    if (from != to)
        m_code.handlers.push_back({ from, to, to, 0, 0 });
    m_code.PlaceHandler(from != to);
    WriteHandlerScopes();
    // Way 0 stands for a thrown value. The other ways have set their number already and join at
    // the label after this line.
    m_code.Op(OP_setlocal, thrown).Op(OP_pushbyte, 0).Op(OP_setlocal, finished.wayRegister);
    m_code.Place(finished.breakLabel);
    WriteFinally(*statement.finally, finished, thrown);
    FreeRegister(thrown);
    FreeRegister(finished.wayRegister);
}

void MethodWriter::WriteFinally(const Block& block, const JumpTarget& barrier, uint32_t thrown)
{
    WriteBlock(block);
    std::vector<Label> cases;
    for (size_t i = 0; i <= barrier.ways.size(); i++)
        cases.push_back(m_code.NewLabel());
    // Entry 0 throws again, and ways[i] has entry i + 1: with a `break` as ways[0] and the normal
    // end as ways[1], the register holds 1 or 2.
    m_code.Op(OP_getlocal, barrier.wayRegister).Switch(cases[0], cases);
    m_code.Place(cases[0]);
    if (m_source)
        m_code.Op(OP_debugline, 0); // thrown on, not here: see VMCore::throwAtom
    m_code.Op(OP_getlocal, thrown).Op(OP_throw);
    Label end = -1;
    for (size_t i = 0; i < barrier.ways.size(); i++) {
        if (barrier.ways[i].kind == Exit::Kind::End) {
            // The normal end is placed last, so it runs on into the code after the statement
            // without a jump.
            end = cases[i + 1];
            continue;
        }
        m_code.Place(cases[i + 1]);
        WriteExit(barrier.ways[i]);
    }
    if (end >= 0)
        m_code.Place(end);
}

// The body and the catches. Each ends with a jump to `end`, or to the `finally` of
// the statement when there is one.
void MethodWriter::WriteTryBody(const TryStatement& statement, Label end)
{
    const auto finish = [&] {
        // The check for reachability keeps a body that cannot run to its end from adding a normal
        // way out to the `finally`.
        if (!statement.finally)
            m_code.Branch(OP_jump, end);
        else if (m_code.Reachable())
            WriteExit({ Exit::Kind::End });
    };
    const uint32_t from = m_code.Position();
    WriteBlock(*statement.body);
    finish();
    const uint32_t to = m_code.Position();
    const uint32_t first = uint32_t(m_code.handlers.size());
    // The closing jump gives even an empty body some length, so equal positions mean that no code
    // was written and there is nothing to guard.
    const bool isReachable = from != to;
    for (const TryStatement::Catch& item : statement.catches) {
        if (!isReachable)
            break;
        AbcHandler handler { from, to, to, m_block.TypeName(item.caught), 0 };
        if (item.local->isCaptured)
            handler.variable = m_block.DefinedName(m_world.PublicMembers(), item.name, {});
        // All catches get their entries before the first is written, so they stay consecutive even
        // if a nested `try` adds its own. The target is a placeholder until the position of the
        // catch is known.
        m_code.handlers.push_back(handler);
    }
    for (uint32_t i = 0; i < statement.catches.size(); i++) {
        if (isReachable)
            m_code.handlers[first + i].target = m_code.Position();
        m_code.PlaceHandler(isReachable);
        WriteCatch(statement.catches[i], first + i);
        finish();
    }
}

// A handler begins without scopes; the value that was thrown lies on the stack.
void MethodWriter::WriteHandlerScopes()
{
    // The AVM clears the scope stack on a throw, so the scopes this method has open are pushed
    // again, outermost first, from the registers that keep them.
    for (size_t i = m_outerScopes; i < m_scopes.size(); i++) {
        m_code.Op(OP_getlocal, m_scopes[i].savedIn);
        m_code.Op(m_scopes[i].kind == ScopeEntry::Kind::With ? OP_pushwith : OP_pushscope);
    }
}

void MethodWriter::WriteCatch(const TryStatement::Catch& item, uint32_t handler)
{
    WriteHandlerScopes();
    const uint32_t index = NewRegister();
    if (!item.local->isCaptured) {
        item.local->index = index;
        m_code.Op(OP_setlocal, index);
        WriteBlock(*item.body);
        FreeRegister(index);
        return;
    }
    item.local->slot = 1;
    // A captured variable lives in slot 1 of a catch object, which closures can hold on to. The
    // stack goes from value to value, object; one copy is saved for later handlers, another
    // becomes the scope, and the swap leaves object, value for setslot.
    m_code.Op(OP_newcatch, handler).Op(OP_dup).Op(OP_setlocal, index);
    m_code.Op(OP_dup).Op(OP_pushscope).Op(OP_swap).Op(OP_setslot, 1);
    m_scopes.push_back({ ScopeEntry::Kind::Catch, nullptr, nullptr, item.local, index });
    WriteBlock(*item.body);
    m_scopes.pop_back();
    m_code.Op(OP_popscope);
    FreeRegister(index);
}

// --- with, default xml namespace

void MethodWriter::WriteWith(const WithStatement& statement)
{
    const uint32_t object = NewRegister();
    WriteValue(statement.object);
    // The copy in the register lets a handler inside the body push this object again.
    m_code.Op(OP_dup).Op(OP_setlocal, object).Op(OP_pushwith);
    m_scopes.push_back({ ScopeEntry::Kind::With, nullptr, nullptr, nullptr, object });
    WriteStatement(statement.body);
    m_scopes.pop_back();
    m_code.Op(OP_popscope).Op(OP_kill, object);
    FreeRegister(object);
}

void MethodWriter::WriteDefaultXmlNamespace(const Expr* value)
{
    if (value->kind == ExprKind::String) {
        // A literal goes into the instruction as a constant; any other value is worked out at run
        // time and taken from the stack by dxnslate.
        m_code.Op(OP_dxns, m_block.abc.String(value->As<StringExpr>()->value));
        return;
    }
    WriteValue(value);
    m_code.Op(OP_dxnslate);
}

} // namespace scriptc
