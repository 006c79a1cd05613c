#include "jit/JitCompiler.h"

#include "jit/AbcToIrCompiler.h"
#include "jit/CodeBlockAllocator.h"
#include "jit/InvokerCompiler.h"
#include "memory/PageHeap.h"

namespace {

class JitCompiler final : public CompilerHooks {
public:
    MethodCompiler* newCompiler(MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel) override
    {
        return new AbcToIrCompiler(method, signature, toplevel);
    }
    void beginBatch(AbcPool* pool) override { getCodeBlockAllocator(pool)->beginBatch(); }
    void endBatch(AbcPool* pool) override { getCodeBlockAllocator(pool)->endBatch(); }
    InvokeEntry makeInvokeStub(MethodInfo* method) override { return InvokerCompiler::compile(method); }
};

bool MayMakeCode()
{
    constexpr size_t kPageSize = 4096;
    void* const page = AllocCodeMemory(kPageSize, kMayFail);
    const bool may = page && CommitCodeMemory(page, kPageSize) && SetCodeMemoryExecutable(page, kPageSize, true);
    if (page)
        FreeCodeMemory(page, kPageSize);
    return may;
}

} // namespace

CompilerHooks* GetJitCompiler()
{
    static JitCompiler compiler;
    return MayMakeCode() ? &compiler : nullptr;
}
