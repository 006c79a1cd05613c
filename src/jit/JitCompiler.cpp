#include "jit/JitCompiler.h"

#include "jit/AbcToIrCompiler.h"
#include "jit/InvokerCompiler.h"

namespace {

class JitCompiler final : public CompilerHooks {
public:
    MethodCompiler* newCompiler(
        MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* environment) override
    {
        return new AbcToIrCompiler(method, signature, toplevel, environment);
    }
    InvokeEntry makeInvokeStub(MethodInfo* method) override { return InvokerCompiler::compile(method); }
};

} // namespace

CompilerHooks* GetJitCompiler()
{
    static JitCompiler compiler;
    return &compiler;
}
