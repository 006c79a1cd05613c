// Exceptions, and returns that finally blocks hold up.
//
// The player's throw state says what is on its way: 1 an exception, whose value lies on the
// exception stack, 2 a return, whose value lies on the operand stack. Before each action
// SettleTries takes it one step further.

#include "player/CorePlayer.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "slvm1/ActionRun.h"

enum ThrowState : int { kNothing = 0, kException = 1, kReturn = 2 };

void ActionRun::Try()
{
    constexpr int kHasCatch = 1, kHasFinally = 2, kCatchInRegister = 4;
    const int flags = GetByte();
    const int trySize = GetWord();
    const int catchSize = GetWord();
    const int finallySize = GetWord();
    const int catchRegister = flags & kCatchInRegister ? GetByte() : -1;
    const char* catchName = flags & kCatchInRegister ? "" : GetText();
    const bool hasFinally = (flags & kHasFinally) && finallySize > 0;
    if (!(flags & kHasCatch) && !hasFinally)
        return;
    TryBlock* block = new (m_player.collector, kGCZeroFill | kGCPointers | kGCFinalize) TryBlock;
    int position = m_next;
    const auto take = [&position](int size) {
        const CodeRange range { position, position + size };
        position = range.end;
        return range;
    };
    block->tryRange = take(trySize);
    if (flags & kHasCatch) {
        block->hasCatch = true;
        block->catchRange = take(catchSize);
        block->catchRegister = catchRegister;
        block->catchName = m_values.MakeName(catchName);
    }
    if (hasFinally)
        block->finallyRange = take(finallySize);
    block->stackDepth = m_machine.operands.Count();
    block->outer = m_frame->tryBlock;
    m_frame->tryBlock = block;
}

void ActionRun::Throw()
{
    m_machine.exceptions.Push(Pop());
    m_machine.throwState = kException;
}

void ActionRun::Return()
{
    // A function that returns without a value on the stack returns undefined.
    if (!HasOperands())
        PushValue(ScriptValue());
    if (m_frame->tryBlock)
        m_machine.throwState = kReturn;
    else
        m_ended = true;
}

bool ActionRun::SettleTries()
{
    int& state = m_machine.throwState;
    // Several blocks may end at one place, so this goes on until nothing changes.
    for (;;) {
        TryBlock* block = m_frame->tryBlock;
        if (state == kNothing) {
            if (!block || block->Covers(m_position))
                return true;
            m_frame->tryBlock = block->outer;
            if (!block->isActive)
                continue;
            state = block->savedThrowState;
            m_machine.operands.Truncate(block->stackDepth);
            (state == kReturn ? m_machine.operands : m_machine.exceptions).Push(block->savedValue);
            continue;
        }
        if (!block)
            return false;
        if (!block->isActive && state == kException && block->hasCatch)
            EnterCatch(*block);
        else if (!block->isActive && !block->finallyRange.IsEmpty())
            EnterFinally(*block);
        else // what comes out of a finally block replaces what it held up
            m_frame->tryBlock = block->outer;
    }
}

void ActionRun::EnterCatch(TryBlock& block)
{
    const ScriptValue value = m_machine.exceptions.Pop();
    m_machine.throwState = kNothing;
    m_machine.operands.Truncate(block.stackDepth);
    m_position = block.catchRange.start;
    if (block.catchRegister >= 0) {
        if (ScriptValue* const slot = Register(block.catchRegister))
            slot->CopyRaw(value);
    } else {
        ScriptObject* scope = m_player.classes.NewObject();
        scope->DefineMember(block.catchName, value);
        ScopeNode* node = ScopeNode::Create(&m_player, ScriptValue::FromObject(scope), m_frame->scopeChain);
        node->start = block.catchRange.start;
        node->end = block.catchRange.end;
        m_frame->scopeChain = node;
    }
    if (block.finallyRange.IsEmpty()) {
        m_frame->tryBlock = block.outer;
    } else {
        block.tryRange = block.catchRange;
        block.hasCatch = false;
    }
}

void ActionRun::EnterFinally(TryBlock& block)
{
    int& state = m_machine.throwState;
    block.savedValue = state == kReturn ? Pop() : m_machine.exceptions.Pop();
    m_machine.operands.Truncate(block.stackDepth);
    block.isActive = true;
    block.savedThrowState = state;
    state = kNothing;
    m_position = block.finallyRange.start;
}
