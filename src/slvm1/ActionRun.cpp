#include "slvm1/ActionRun.h"

#include "display/SObject.h"
#include "memory/ChainHashTable.h"
#include "memory/Numbers.h"
#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "player/input/PlayerInput.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ActionConstantPool.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "runtime/PlayerTrace.h"
#include "slvm1/SlvmOne.h"
#include "swf/ActionCodes.h"
#include "swf/MovieText.h"
#include "swf/SParser.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <new>

ActionRun::ActionRun(CorePlayer& player, ActionFrame* frame, ActionEntry* entry)
    : m_player(player)
    , m_machine(player.machine)
    , m_values(player.values)
    , m_frame(frame)
    , m_entry(entry)
{
    if (!entry->code)
        return;
    m_data = entry->code->Data();
    const int size = entry->code->Size();
    m_limit = entry->end < 0 || entry->end > size ? size : entry->end;
    m_position = entry->started ? entry->resume : entry->start;
    entry->started = true;
}

ActionRun::Outcome ActionRun::Run()
{
    CorePlayer& player = m_player;
    for (;;) {
        if ((m_frame->tryBlock || player.machine.throwState) && !SettleTries())
            return player.machine.throwState == 1 ? Outcome::thrown : Outcome::returned;
        if (const ScopeNode* scope = m_frame->scopeChain; scope && scope->start >= 0)
            DropExpiredScopes();
        if (m_position < 0) {
            PlayerTrace("Accessing beyond buffer start! Bailing!\n");
            return Outcome::finished;
        }
        const int action = PeekByte(m_position);
        if (action == 0)
            return Outcome::finished;
        m_operand = m_next = m_position + 1;
        if (action >= 0x80) {
            m_operand = m_position + 3;
            m_next = m_operand + (PeekByte(m_position + 1) | PeekByte(m_position + 2) << 8);
            if (m_next > m_limit)
                ReportCorrupt();
        }
        if (m_corrupt)
            return Outcome::broken;
        m_overrun = false;
        if (m_frame->skipCount > 0)
            m_frame->skipCount--;
        else
            Execute(action);
        if (m_corrupt)
            return Outcome::broken;
        m_position = m_next;
        if (m_ended)
            return Outcome::returned;
        if (++player.machine.actionCounter == 0)
            player.machine.CheckScriptStuck();
        if (player.machine.actionFrame != m_frame || player.machine.scriptsAborted || player.abortStatus) {
            m_entry->resume = m_position;
            return Outcome::suspended;
        }
    }
}

void ActionRun::ReportCorrupt()
{
    m_corrupt = true;
    m_player.ReportCorruptSwf(m_entry->clip);
}

// ---- Operands of a record

int ActionRun::GetByte()
{
    if (m_operand >= m_next) {
        m_overrun = true;
        return 0;
    }
    return m_data[m_operand++];
}

int ActionRun::GetWord()
{
    const int low = GetByte();
    return low | GetByte() << 8;
}

uint32_t ActionRun::GetDWord()
{
    const uint32_t low = uint32_t(GetWord());
    return low | uint32_t(GetWord()) << 16;
}

const char* ActionRun::GetText()
{
    const void* end = m_operand < m_next ? memchr(m_data + m_operand, 0, size_t(m_next - m_operand)) : nullptr;
    if (!end) {
        m_overrun = true;
        m_operand = m_next;
        return "";
    }
    const char* text = reinterpret_cast<const char*>(m_data + m_operand);
    m_operand = int(static_cast<const uint8_t*>(end) - m_data) + 1;
    return text;
}

CharString ActionRun::GetMovieText()
{
    return MovieText(GetText(), m_frame->swfVersion);
}

int ActionRun::CutCount(double count) const
{
    if (!(count > -1)) // NaN is 0
        return count <= -1 ? -1 : 0;
    const int held = m_machine.operands.Count() - m_frame->stackStart;
    return count < held ? int(count) : held;
}

// ---- Registers, scopes, constants

ScriptValue* ActionRun::Register(int index)
{
    return index < m_frame->registerCount ? &m_machine.registers.At(m_frame->registerBase + index) : nullptr;
}

void ActionRun::StoreRegister()
{
    ScriptValue* slot = Register(GetByte());
    if (!slot)
        return;
    if (!HasOperands()) {
        slot->CopyRaw(Pop()); // which reports it
    } else if (PeekByte(m_next) == kActionPop) {
        slot->CopyRaw(Pop());
        m_next++;
    } else {
        slot->CopyRaw(m_machine.operands.Top());
    }
}

void ActionRun::DropExpiredScopes()
{
    for (ScopeNode* node = m_frame->scopeChain; node && node->start >= 0; node = node->next) {
        // The action behind a body still sees its object.
        if (m_position >= node->start && m_position <= node->end)
            return;
        m_frame->scopeChain = node->next;
    }
}

void ActionRun::With()
{
    const int size = GetWord();
    ScriptObject* object = m_values.ToObject(Pop());
    ScopeNode* chain = m_frame->scopeChain;
    if (!object || !chain || chain->depth >= ScopeNode::kMaxDepth) {
        m_next = size < m_limit - m_next ? m_next + size : m_limit;
        return;
    }
    ScriptValue value;
    ScopeNode* node = ScopeNode::Create(&m_player, value.InitObject(object), chain);
    node->start = m_next;
    node->end = m_next + size;
    m_frame->scopeChain = node;
}

// The table lies in collected memory, where the movie keeps it and its pools alive.
static void KeepConstantPool(ScriptPlayer* movie, int position, ActionConstantPool* pool)
{
    Collector* collector = movie->player->collector;
    if (!movie->constantPools) {
        void* room = collector->Alloc(sizeof(ChainHashTable), kGCZeroFill | kGCPointers);
        WriteBarrierSlot(&movie->constantPools, ::new (room) ChainHashTable(16, collector));
    }
    movie->constantPools->Insert(uintptr_t(position), uintptr_t(pool));
}

void ActionRun::ConstantPool()
{
    // A loaded movie keeps its pools: loops over frames run the same records again.
    ScriptThread* code = m_machine.codeMovie;
    ScriptPlayer* movie = code ? static_cast<ScriptPlayer*>(code->rootMovie) : nullptr;
    if (movie && movie->buffer != m_entry->code)
        movie = nullptr;
    uintptr_t found = 0;
    if (movie && movie->constantPools && movie->constantPools->Lookup(uintptr_t(m_operand), &found)) {
        m_frame->constantPool = reinterpret_cast<ActionConstantPool*>(found);
        return;
    }
    ActionConstantPool* pool = ActionConstantPool::Read(&m_player, m_entry->code, m_operand, m_next);
    m_frame->constantPool = pool;
    if (movie)
        KeepConstantPool(movie, m_operand, pool);
}

void ActionRun::Push()
{
    enum : uint8_t {
        kText,
        kFloat,
        kNull,
        kUndefined,
        kRegister,
        kBoolean,
        kDouble,
        kInteger,
        kConstant, // the number of one
        kFarConstant,
    };
    while (m_operand < m_next && !m_corrupt) {
        const int kind = GetByte();
        switch (kind) {
        case kText:
            PushValue(m_values.MakeStringForVersion(GetText(), m_frame->swfVersion));
            break;
        case kFloat:
            m_machine.PushNumber(std::bit_cast<float>(GetDWord()));
            break;
        case kNull:
            PushValue(ScriptValue::FromWord(ScriptValue::kNull));
            break;
        case kUndefined:
            PushValue(ScriptValue());
            break;
        case kRegister: {
            if (const ScriptValue* slot = Register(GetByte()))
                PushValue(*slot);
            else
                PushValue(ScriptValue());
            break;
        }
        case kBoolean:
            PushValue(ScriptValue::FromBoolean(GetByte() != 0));
            break;
        case kDouble: {
            const uint64_t high = GetDWord();
            m_machine.PushNumber(std::bit_cast<double>(high << 32 | GetDWord()));
            break;
        }
        case kInteger:
            PushValue(ScriptValue().InitInt(int32_t(GetDWord()), &m_player));
            break;
        case kConstant:
        case kFarConstant: {
            const int index = kind == kConstant ? GetByte() : GetWord();
            if (ActionConstantPool* pool = m_frame->constantPool)
                PushValue(pool->At(index, m_frame->swfVersion));
            break;
        }
        default:
            ReportCorrupt();
            break;
        }
    }
}

// ---- Flow

void ActionRun::Branch(int offset)
{
    m_next += int16_t(offset);
}

// Comparisons mostly decide a jump right behind them: then no value is made.
void ActionRun::PushTruth(bool truth)
{
    for (int i = 0; i < 2 && PeekByte(m_next) == kActionNot; i++) {
        truth = !truth;
        m_next++;
    }
    if (PeekByte(m_next) != kActionIf || m_limit - m_next < 5) {
        PushValue(ScriptValue::FromBoolean(truth));
        return;
    }
    const int length = m_data[m_next + 1] | m_data[m_next + 2] << 8;
    const int offset = m_data[m_next + 3] | m_data[m_next + 4] << 8;
    if (length < 2 || length > m_limit - m_next - 3) {
        PushValue(ScriptValue::FromBoolean(truth)); // the record is looked at in its turn
        return;
    }
    m_next += 3 + length;
    if (truth)
        Branch(offset);
}

void ActionRun::Execute(int action)
{
    CorePlayer& player = m_player;
    switch (ActionCode(action)) {
    // Timelines
    case kActionNextFrame:
    case kActionPreviousFrame:
        if (ScriptThread* clip = Target())
            clip->GotoAndStop(clip->currentFrame + (action == kActionNextFrame ? 1 : -1));
        break;
    case kActionPlay:
        if (ScriptThread* clip = Target())
            clip->Play();
        break;
    case kActionStop:
        if (ScriptThread* clip = Target())
            clip->StopPlaying();
        break;
    case kActionToggleQuality:
        ToggleQuality();
        break;
    case kActionStopSounds:
        SlvmOne::Of(player).services->StopAllAccessible();
        break;
    case kActionGotoFrame: {
        const int frame = GetWord();
        if (ScriptThread* clip = Target())
            clip->GotoAndStop(frame);
        break;
    }
    case kActionGoToLabel:
        GotoLabel();
        break;
    case kActionGotoFrame2:
        GotoFrame2();
        break;
    case kActionWaitForFrame:
        WaitForFrame();
        break;
    case kActionWaitForFrame2:
        WaitForFrame2();
        break;
    case kActionCall:
        CallFrame();
        break;
    case kActionSetTarget:
        SetTarget(GetMovieText().Text());
        break;
    case kActionSetTarget2:
        SetTarget2();
        break;
    case kActionTargetPath:
        TargetPath();
        break;
    case kActionGetProperty:
        GetProperty();
        break;
    case kActionSetProperty:
        SetProperty();
        break;
    case kActionCloneSprite:
        CloneSprite();
        break;
    case kActionRemoveSprite:
        RemoveSprite();
        break;
    case kActionStartDrag:
        StartDrag();
        break;
    case kActionEndDrag:
        player.input.StopDrag();
        break;
    case kActionGetURL:
        GetURL();
        break;
    case kActionGetURL2:
        GetURL2();
        break;
    case kActionTrace:
        Trace();
        break;

    // Numbers and truth. The value pushed last is b.
    case kActionAdd:
    case kActionSubtract:
    case kActionMultiply:
    case kActionModulo: {
        const double b = player.values.ToNumber(Pop());
        const double a = player.values.ToNumber(Pop());
        player.machine.PushNumber(action == kActionAdd ? a + b
                : action == kActionSubtract            ? a - b
                : action == kActionMultiply            ? a * b
                                                       : NumberModulo(a, b));
        break;
    }
    case kActionDivide:
        Divide();
        break;
    case kActionAdd2:
        Add2();
        break;
    case kActionIncrement:
        Increment(1);
        break;
    case kActionDecrement:
        Increment(-1);
        break;
    case kActionToNumber:
        player.machine.PushNumber(player.values.ToNumber(Pop()));
        break;
    case kActionToInteger:
        PushValue(ScriptValue().InitInt(player.values.ToInteger(Pop()), &player));
        break;
    case kActionRandomNumber:
        RandomNumber();
        break;
    case kActionGetTime:
        player.machine.PushNumber(std::floor(player.frames.Now() - player.frames.startTime));
        break;
    case kActionBitAnd:
    case kActionBitOr:
    case kActionBitXor:
    case kActionBitLShift:
    case kActionBitRShift:
    case kActionBitURShift:
        Bitwise(action);
        break;
    case kActionEquals:
    case kActionLess: {
        const double b = player.values.ToNumber(Pop());
        const double a = player.values.ToNumber(Pop());
        PushTruth(action == kActionEquals ? a == b : a < b);
        break;
    }
    case kActionLess2: {
        const ScriptValue b = Pop();
        Less2(Pop(), b);
        break;
    }
    case kActionGreater: {
        const ScriptValue b = Pop();
        const ScriptValue a = Pop();
        Less2(b, a);
        break;
    }
    case kActionEquals2:
        Equals2();
        break;
    case kActionStrictEquals: {
        const ScriptValue b = Pop();
        const ScriptValue a = Pop();
        PushTruth(ScriptValue::SameKind(a, b) && player.values.Equals(a, b));
        break;
    }
    case kActionAnd:
    case kActionOr: {
        const bool b = player.values.ToBoolean(Pop());
        const bool a = player.values.ToBoolean(Pop());
        PushTruth(action == kActionAnd ? a && b : a || b);
        break;
    }
    case kActionNot:
        PushValue(ScriptValue::FromBoolean(!player.values.ToBoolean(Pop())));
        break;

    // Texts
    case kActionStringEquals:
    case kActionStringLess:
    case kActionStringGreater:
        CompareTexts(action);
        break;
    case kActionStringAdd:
        StringAdd();
        break;
    case kActionStringLength:
    case kActionMBStringLength:
        StringLength();
        break;
    case kActionStringExtract:
    case kActionMBStringExtract:
        StringExtract();
        break;
    case kActionCharToAscii:
    case kActionMBCharToAscii:
        CharToAscii();
        break;
    case kActionAsciiToChar:
    case kActionMBAsciiToChar:
        AsciiToChar(action);
        break;
    case kActionToString:
        PushValue(player.values.ToScriptString(Pop()));
        break;
    case kActionTypeOf:
        PushValue(player.values.MakeStringForVersion(player.values.TypeOf(Pop()), m_frame->swfVersion));
        break;

    // The stack, registers and constants
    case kActionPush:
        Push();
        break;
    case kActionPop:
        if (HasOperands())
            Pop();
        break;
    case kActionPushDuplicate: {
        const ScriptValue top = Pop();
        PushValue(top);
        PushValue(top);
        break;
    }
    case kActionStackSwap: {
        const ScriptValue b = Pop();
        const ScriptValue a = Pop();
        PushValue(b);
        PushValue(a);
        break;
    }
    case kActionStoreRegister:
        StoreRegister();
        break;
    case kActionConstantPool:
        ConstantPool();
        break;

    // Variables, members, objects
    case kActionGetVariable:
        GetVariable();
        break;
    case kActionSetVariable:
        SetVariable();
        break;
    case kActionDefineLocal:
        DefineLocal();
        break;
    case kActionDefineLocal2:
        DefineLocal2();
        break;
    case kActionGetMember:
        GetMember();
        break;
    case kActionSetMember:
        SetMember();
        break;
    case kActionDelete:
        Delete(true);
        break;
    case kActionDelete2:
        Delete(false);
        break;
    case kActionEnumerate: {
        ScriptValue value;
        player.variables.GetVariable(Target(), player.values.ToName(Pop()), value);
        Enumerate(value);
        break;
    }
    case kActionEnumerate2:
        Enumerate(Pop());
        break;
    case kActionInitArray:
        InitArray();
        break;
    case kActionInitObject:
        InitObject();
        break;

    // Functions and classes
    case kActionDefineFunction:
    case kActionDefineFunction2:
        DefineFunction(action == kActionDefineFunction2);
        break;
    case kActionCallFunction:
    case kActionNewObject:
        Call(action == kActionNewObject);
        break;
    case kActionCallMethod:
    case kActionNewMethod:
        CallMethod(action == kActionNewMethod);
        break;
    case kActionReturn:
        Return();
        break;
    case kActionInstanceOf: {
        const ScriptValue constructor = Pop();
        PushTruth(player.classes.InstanceOf(Pop(), constructor));
        break;
    }
    case kActionCastOp:
        CastOp();
        break;
    case kActionImplementsOp:
        ImplementsOp();
        break;
    case kActionExtends:
        Extends();
        break;

    // Flow
    case kActionJump:
        Branch(GetWord());
        break;
    case kActionIf: {
        const int offset = GetWord();
        if (player.values.ToBoolean(Pop()))
            Branch(offset);
        break;
    }
    case kActionWith:
        With();
        break;
    case kActionTry:
        Try();
        break;
    case kActionThrow:
        Throw();
        break;
    case kActionStrictMode:
        break;
    }
}
