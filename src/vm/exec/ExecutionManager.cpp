#include "vm/exec/ExecutionManager.h"

#include "vm/AbcEnvironment.h"
#include "vm/ScratchWords.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/exec/CodeTranslator.h"
#include "vm/exec/Interpreter.h"
#include "vm/exec/MethodEntries.h"
#include "vm/exec/MethodVerifier.h"

#include <algorithm>
#include <utility>

ExecutionManager::ExecutionManager(VMCore* core)
    : m_core(core)
{
}

// --- First calls

void ExecutionManager::initMethodInfo(MethodInfo* method)
{
    if (method->isNative())
        method->flags |= MethodInfo::kTakesNative;
    method->implementation = implementationFirstCall;
    method->invoke = invokeFirstCall;
}

void ExecutionManager::onEnvironmentCreated(MethodEnvironment* env)
{
    env->implementation = env->method()->implementation;
}

static constexpr uint32_t kCallsInterpreted = 3;
static constexpr uint32_t kCallsWaiting = 29; // for company

static bool HasLoop(const uint8_t* code, const uint8_t* end)
{
    while (code < end) {
        AbcInstruction instruction {};
        if (!AbcReadInstruction(code, end, instruction) || instruction.branch < 0)
            return true; // the verifier will tell what is wrong
        if (instruction.opcode != OP_lookupswitch)
            continue;
        const uint64_t cases = uint64_t(instruction.operand2) + 1;
        if (cases * 3 > uint64_t(end - code))
            return true;
        for (uint64_t i = 0; i < cases; i++, code += 3) {
            if (AbcReadS24(code) < 0)
                return true;
        }
    }
    return false;
}

static bool ShouldInterpretFirst(const MethodInfo* method, const MethodSignatureRecord* signature)
{
    const ExecutionSettings& settings = method->core()->settings;
    return settings.jitFlags & kCompilesLate && settings.mode == JitMode::Default && !method->executionData
        && method->body // those of interfaces have none
        && !HasLoop(signature->code(), signature->code() + method->codeLength());
}

void ExecutionManager::prepare(MethodInfo* method, MethodEnvironment* env)
{
    if (method->invoke != invokeFirstCall)
        return;
    Toplevel* const toplevel = env->toplevel();
    toplevel->checkStack();
    method->resolveSignature(toplevel);
    if (method->isNative()) {
        setNative(method);
        return;
    }
    MethodSignatureRecord* const signature = method->getSignature();
    const bool isCompiled = shouldCompile(method, signature);
    const bool isCompiledLater = isCompiled && ShouldInterpretFirst(method, signature);
    if (isCompiled && !isCompiledLater) {
        verifyAndCompile(method, signature, toplevel, env->abcEnvironment());
        return;
    }
    interpret(method, signature, toplevel, env->abcEnvironment());
    if (isCompiledLater)
        static_cast<InterpreterCode*>(method->executionData.get())->expectCompilation(kCallsInterpreted);
}

// --- Compiler or interpreter

bool ExecutionManager::isJitEnabled() const
{
    return m_core->settings.compiler && m_core->settings.mode != JitMode::InterpretAll;
}

bool ExecutionManager::shouldCompile(const MethodInfo* method, const MethodSignatureRecord* signature) const
{
    constexpr uint32_t kMaxCompiledWords = 2048;
    if (!isJitEnabled())
        return false;
    return m_core->settings.mode == JitMode::CompileAll
        || (signature->frameWords() <= kMaxCompiledWords && !method->has(MethodInfo::kStaticInit));
}

void CompileAtNextCall(MethodInfo* method)
{
    method->flags &= ~uint32_t(MethodInfo::kInterpreted);
    method->implementation = implementationFirstCall;
    method->invoke = invokeFirstCall;
    method->core()->codeEpoch++; // callers that remember its interpreted form look again
}

void ExecutionManager::verifyWithWriter(MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel,
    AbcEnvironment* environment, CodeWriter* writer)
{
    ScriptException* const refusal = RunCatching(m_core, [&] {
        MethodVerifier verifier(method, signature, toplevel, environment);
        verifier.verify(writer);
    });
    if (!refusal)
        return;
    writer->abort();
    m_core->throwException(refusal);
}

void ExecutionManager::interpret(
    MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* environment)
{
    CodeTranslator translator(method, signature);
    verifyWithWriter(method, signature, toplevel, environment, &translator);
    setInterpreted(method, translator.code());
}

// Changing the protection of code memory stops all threads for a moment. So a method waits for
// others of its block, unless it is called very often.
void ExecutionManager::compileSoon(MethodEnvironment* env)
{
    MethodInfo* const method = env->method();
    InterpreterCode* const code = static_cast<InterpreterCode*>(method->executionData.get());
    AbcEnvironment* const environment = env->abcEnvironment();
    if (std::exchange(code->isWaiting, true) || environment->waitingCount == AbcEnvironment::kMostWaiting) {
        CompileAtNextCall(method);
        return;
    }
    if (method->id >= 0) // the block doesn't know synthetic ones
        environment->waiting[environment->waitingCount++] = uint32_t(method->id);
    code->callsLeft = kCallsWaiting;
}

namespace {

struct Job {
    MethodInfo* method;
    MethodSignatureRecord* signature;
    MethodCompiler* compiler;
    NativeEntry code;
    ScriptException* refusal;
};

} // namespace

// Functions as values are, mostly. Those that make an array of their arguments read it in native form.
static bool IsCalledWithAtoms(const MethodInfo* method)
{
    return method->has(MethodInfo::kFunction) && !method->has(MethodInfo::kNeedsRest | MethodInfo::kNeedsArguments);
}

// Compiles those that wait in the same environment, too.
void ExecutionManager::verifyAndCompile(
    MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* environment)
{
    CompilerHooks& hooks = *m_core->settings.compiler;
    Job jobs[1 + AbcEnvironment::kMostWaiting];
    uint32_t count = 0;
    const auto add = [&](MethodInfo* each, MethodSignatureRecord* itsSignature) {
        if (!IsCalledWithAtoms(each)) // decided once: verifying may make it a function
            each->flags |= MethodInfo::kTakesNative;
        Job& job = jobs[count];
        job = { each, itsSignature, hooks.newCompiler(each, itsSignature, toplevel), {}, nullptr };
        job.refusal
            = RunCatching(m_core, [&] { verifyWithWriter(each, itsSignature, toplevel, environment, job.compiler); });
        if (!job.refusal)
            count++;
        else
            delete job.compiler;
        return job.refusal;
    };
    if (ScriptException* const refusal = add(method, signature))
        m_core->throwException(refusal);
    uint32_t waiting[AbcEnvironment::kMostWaiting]; // verifying may bring others
    const uint32_t waitingCount = std::exchange(environment->waitingCount, 0);
    std::copy_n(environment->waiting, waitingCount, waiting);
    for (uint32_t i = 0; i < waitingCount; i++) {
        MethodInfo* const other = environment->pool()->method(waiting[i]);
        if (other != method && other->has(MethodInfo::kInterpreted))
            add(other, other->getSignature());
    }

    hooks.beginBatch(environment->pool());
    for (uint32_t i = 0; i < count; i++)
        jobs[i].refusal = RunCatching(m_core, [&] { jobs[i].code = jobs[i].compiler->emitNativeCode(); });
    hooks.endBatch(environment->pool());
    for (uint32_t i = 0; i < count; i++) {
        delete jobs[i].compiler;
        if (jobs[i].code)
            setNativeCode(jobs[i].method, jobs[i].code);
    }
    if (jobs[0].refusal)
        m_core->throwException(jobs[0].refusal);
    if (jobs[0].code)
        return;
    if (m_core->settings.jitFailureIsFatal) {
        const Atom message = Atom::Of(m_core->newStaticStringLatin1("JIT failed"));
        m_core->throwException(
            new (m_core->collector, kGCRecord | kGCFinalize) ScriptException(message, /*uncatchable=*/true));
    }
    interpret(method, signature, toplevel, environment);
    method->flags |= MethodInfo::kCompilationFailed;
}

// --- Entries

// Stubs read arguments word by word; they can't when an array must be made of doubles.
InvokeEntry ExecutionManager::invokeEntryFor(MethodInfo* method) const
{
    const MethodSignatureRecord* const signature = method->getSignature();
    const bool isPlain = !method->has(MethodInfo::kNeedsRest | MethodInfo::kNeedsArguments)
        || signature->nativeFrameSize() <= (signature->parameterCount() + 1) * sizeof(uint32_t);
    return isJitEnabled() && isPlain ? firstInvocationTrampoline : MethodEnvironment::coerceEnter;
}

void ExecutionManager::setNative(MethodInfo* method)
{
    method->implementation = method->native;
    method->executionData = method->getSignature();
    method->invoke = invokeEntryFor(method);
}

void ExecutionManager::setNativeCode(MethodInfo* method, NativeEntry code)
{
    method->flags &= ~uint32_t(MethodInfo::kInterpreted);
    method->flags |= MethodInfo::kCompiled;
    MethodSignatureRecord* const signature = method->getSignature();
    method->executionData = signature;
    if (method->has(MethodInfo::kTakesNative)) {
        method->implementation = code;
        method->invoke = invokeEntryFor(method);
    } else {
        void* const entry = reinterpret_cast<void*>(code.either);
        method->implementation = BoxingImplementation(signature);
        method->invoke = reinterpret_cast<InvokeEntry>(entry);
        if (Traits::isNumberType(signature->returnType())) {
            method->invokeNumber = reinterpret_cast<InvokeNumberEntry>(entry);
            method->invoke = invokeBoxingNumber;
        }
    }
    m_core->codeEpoch++; // callers that remember its interpreted form look again
}

void ExecutionManager::setInterpreted(MethodInfo* method, InterpreterCode* code)
{
    method->flags |= MethodInfo::kInterpreted;
    method->executionData = code;
    method->implementation = InterpretedImplementation(code->signature());
    method->invoke = interpretMethod;
}

// --- Spread arguments

Atom ExecutionManager::apply(MethodEnvironment* env, Atom receiver, VMObject* source)
{
    constexpr uint32_t kMaxArguments = 16000000; // a larger frame would end the player
    const uint32_t count = source->getLength();  // asked once: a script may answer, and something else each time
    if (count > kMaxArguments)
        env->toplevel()->throwError(ScriptError::OutOfMemory);
    return WithScratchWords(m_core->collector, size_t(count) + 1, [&](uint32_t* words) {
        Atom* const argv = reinterpret_cast<Atom*>(words);
        std::fill_n(argv, count + 1, kUndefinedAtom); // reading may run script, and collections
        argv[0] = receiver;
        for (uint32_t i = 0; i < count; i++)
            argv[i + 1] = source->getPropertyByIndex(i);
        return env->call(int(count), argv);
    });
}

Atom ExecutionManager::call(MethodEnvironment* env, Atom receiver, int argc, const Atom* arguments)
{
    return WithScratchWords(m_core->collector, size_t(argc) + 1, [&](uint32_t* words) {
        Atom* const argv = reinterpret_cast<Atom*>(words);
        argv[0] = receiver;
        std::copy_n(arguments, argc, argv + 1); // the callee converts them in place
        return env->call(argc, argv);
    });
}
