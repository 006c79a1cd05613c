#include "jit/PrologueRecorder.h"

#include "jit/IrEmitter.h"
#include "vm/AbcEnvironment.h"
#include "vm/abc/ScopeTypeChain.h"

IrInstruction* PrologueRecorder::load(IrInstruction* base, size_t offset)
{
    return writeLoad(IrLoad32, base, int32_t(offset), kObjectRegion, LoadQualifier::Unchanging);
}

IrInstruction* PrologueRecorder::scope()
{
    if (!m_scope)
        m_scope = load(m_env, MethodEnvironment::scopeOffset());
    return m_scope;
}

IrInstruction* PrologueRecorder::vtable()
{
    if (!m_vtable)
        m_vtable = load(scope(), CapturedScope::vtableOffset());
    return m_vtable;
}

IrInstruction* PrologueRecorder::domain()
{
    if (!m_domain)
        m_domain = load(load(scope(), CapturedScope::environmentOffset()), AbcEnvironment::domainEnvOffset());
    return m_domain;
}
