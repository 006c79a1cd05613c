#include "jit/JitCompiler.h"

#include "jit/AbcToIrCompiler.h"
#include "jit/CodeBlockAllocator.h"
#include "jit/InvokerCompiler.h"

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

} // namespace

CompilerHooks* GetJitCompiler()
{
    static JitCompiler compiler;
    return &compiler;
}
