#pragma once

#include "jit/CodeBlockAllocator.h"
#include "jit/IrEmitter.h"
#include "jit/X86Assembler.h"

#include <optional>

// Makes the way into one method for callers that have atoms: checks how many they are, converts
// them to the form that the method takes, and boxes its result. Does what
// MethodEnvironment::coerceEnter does, without looking anything up.
class InvokerCompiler final : public Compilation, IrEmitterBase {
public:
    static InvokeEntry compile(MethodInfo* method); // null for methods that make an array of theirs

private:
    explicit InvokerCompiler(MethodInfo* method);
    InvokeEntry emit();

    void writeBody();
    void convertArgument(uint32_t index, uint32_t offset);
    void store(Ir value, uint32_t offset) { storeByKind(value, m_frame, int32_t(offset), kAreaRegion); }
    Ir branch(IrOp op, Ir condition) { return head->writeBranch(op, condition, nullptr); }
    void land(Ir jump) { land({ jump }); }
    void land(std::initializer_list<Ir> jumps);

    MethodSignatureRecord* const m_signature;
    Ir m_env = nullptr;
    Ir m_argv = nullptr;
    Ir m_frame = nullptr;
    std::optional<X86Assembler> m_assembler;
};
