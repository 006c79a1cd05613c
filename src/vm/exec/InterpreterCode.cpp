/*
 * Packs a method's translated words, and the tables needed to enter it, into one collected record.
 * create() measures the tables, allocates once, then points m_handlerStarts, m_defaults and
 * m_accepted into the space behind m_words. The handler starts are left for the caller to fill
 * through handlerStart().
 */
#include "vm/exec/InterpreterCode.h"

#include "vm/VMCore.h"
#include "vm/abc/TraitsBuilder.h"

#include <algorithm>

static uint32_t EvenFrameWords(const MethodSignatureRecord* signature)
{
    // Adding 2 before clearing the low bit leaves at least one spare word: 5 gives 6, and 6 gives
    // 8.
    return (signature->frameWords() + 2) & ~1u;
}

// A type without a case gets 0, so no kind passes for it unconverted. Number also takes Int atoms,
// but Int takes no Double, even a whole one.
uint8_t InterpreterCode::acceptedKinds(const Traits* type)
{
    const auto bits = [](auto... kinds) { return uint8_t(((1u << uint32_t(kinds)) | ...)); };
    switch (Traits::typeOf(type)) {
    case BuiltinType::Any:
        return 0xff;
    case BuiltinType::Object:
        return uint8_t(~bits(AtomKind::Undefined));
    case BuiltinType::Void:
        return bits(AtomKind::Undefined);
    case BuiltinType::Boolean:
        return bits(AtomKind::Boolean);
    case BuiltinType::Int:
        return bits(AtomKind::Int);
    case BuiltinType::Number:
        return bits(AtomKind::Int, AtomKind::Double);
    case BuiltinType::String:
        return bits(AtomKind::String);
    default:
        return 0;
    }
}

// Members are initialized in the order of their declaration: frameBytes needs frameWords, and
// needsCare needs frameBytes. With 8-byte atoms, 250 words make exactly 4000 bytes and still fit
// the stack; 252 do not.
InterpreterCode::InterpreterCode(MethodInfo* method, MethodSignatureRecord* signature, uint32_t defaultCount)
    : core(method->core())
    , parameterCount(signature->parameterCount())
    , localCount(signature->localCount())
    , frameWords(EvenFrameWords(signature))
    , frameBytes(size_t(frameWords) * (sizeof(Atom) + sizeof(double)))
    , needsCare(method->exceptions || method->has(MethodInfo::kNeedsRest | MethodInfo::kNeedsArguments)
          || frameBytes > kMostBytesOnStack)
    , defaultCount(defaultCount)
    , checksInterrupts(core->settings.interruptChecks)
    , acceptedResults(acceptedKinds(signature->returnType()))
    , m_signature(signature)
{
}

InterpreterCode* InterpreterCode::create(
    MethodInfo* method, MethodSignatureRecord* signature, const uint32_t* words, uint32_t count, uint32_t handlerCount)
{
    const bool isInit = method->isInitOfDeclarer();
    // Given null, readSlotDefaults only counts; the second call below fills the space reserved by
    // that count.
    const uint32_t defaultCount = isInit ? TraitsBuilder(method->declarer(), nullptr).readSlotDefaults(nullptr) : 0;
    // An even number of 4-byte words keeps the 8-byte pointers behind them aligned: 5 words take
    // the room of 6.
    const uint32_t evenCount = (count + 1) & ~1u;
    const size_t extra = evenCount * sizeof(uint32_t) + handlerCount * sizeof(uint32_t*)
        + defaultCount * sizeof(SlotDefault) + signature->parameterCount() + 1;
    InterpreterCode* const code
        = new (method->core()->collector, kGCRecord, extra) InterpreterCode(method, signature, defaultCount);
    std::copy_n(words, count, code->m_words);
    code->m_handlerStarts = reinterpret_cast<uint32_t**>(code->m_words + evenCount);
    code->m_defaults = reinterpret_cast<SlotDefault*>(code->m_handlerStarts + handlerCount);
    if (defaultCount)
        TraitsBuilder(method->declarer(), nullptr).readSlotDefaults(code->m_defaults);
    // The bytes come last because they need no alignment. Entry 0, the receiver's, is never set
    // here.
    code->m_accepted = reinterpret_cast<uint8_t*>(code->m_defaults + defaultCount);
    for (uint32_t i = 1; i <= signature->parameterCount(); i++)
        code->m_accepted[i] = acceptedKinds(signature->parameterType(i));
    return code;
}

bool InterpreterCode::gcTrace(Collector* collector, uint32_t)
{
    // The other pointers lead into this same record.
    collector->TraceObject(m_signature);
    return false;
}

// Does nothing unless the method is its declarer's init, since defaultCount is otherwise 0.
void InterpreterCode::writeDefaults(VMObject* receiver) const
{
    for (uint32_t i = 0; i < defaultCount; i++)
        receiver->writeSlot(m_defaults[i].slot, m_defaults[i].value);
}
