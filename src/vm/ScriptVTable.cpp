#include "vm/ScriptVTable.h"

#include "vm/AbcEnvironment.h"
#include "vm/MethodEnvironment.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/abc/TraitsBindings.h"

ScriptVTable* ScriptVTable::create(Traits* traits, ScriptVTable* base, Toplevel* toplevel)
{
    const uint32_t methodCount = traits->bindings()->methodCount();
    return new (traits->core->collector, kGCRecord, methodCount * sizeof(TracedRef<MethodEnvironment>))
        ScriptVTable(traits, base, toplevel, methodCount);
}

ScriptVTable* ScriptVTable::createVectorClass(ScriptVTable* pattern, Traits* element)
{
    Toplevel* const toplevel = pattern->toplevel;
    VMCore* const core = toplevel->core();
    AbcPool* const pool = pattern->traits->pool;
    Traits* const instanceTraits = pool->applyVectorType(toplevel, core->types[BuiltinType::Vector], element);
    String* const name
        = core->internString(core->concatStrings(instanceTraits->name, core->newStaticStringLatin1("$")));
    Traits* const classTraits
        = Traits::newParameterizedTraits(pattern->traits, name, instanceTraits->ns, pattern->traits->base, element);
    classTraits->checkBindings(toplevel);
    classTraits->instanceTraits = instanceTraits;

    ScriptVTable* const cls = create(classTraits, pattern->base, toplevel);
    cls->instance = create(instanceTraits, pattern->instance, toplevel);
    cls->instance->init = pattern->instance->init;
    const auto linkLike = [](ScriptVTable* vtable, const ScriptVTable* pattern) {
        CapturedScope* const scope = pattern->init->scope();
        vtable->link(scope->cloneWithVTable(vtable, scope->environment()));
    };
    linkLike(cls, pattern);
    linkLike(cls->instance, pattern->instance);
    return cls;
}

ScriptVTable::ScriptVTable(Traits* traits, ScriptVTable* base, Toplevel* toplevel, uint32_t methodCount)
    : toplevel(toplevel)
    , traits(traits)
    , base(base)
    , creationProc(base ? base->creationProc : noInstanceCreation)
    , m_methodCount(methodCount)
{
}

bool ScriptVTable::gcTrace(Collector* collector, uint32_t cursor)
{
    if (cursor == 0) {
        for (const void* const object : std::initializer_list<const void*> { toplevel, traits, base, instance, init })
            collector->TraceObject(object);
        for (const TracedRef<CallTarget>& target : interfaceMethods)
            collector->TraceObject(target);
    }
    constexpr uint32_t kTracedAtOnce = 500;
    const uint32_t begin = cursor * kTracedAtOnce;
    const uint32_t end = std::min(begin + kTracedAtOnce, m_methodCount);
    for (uint32_t i = begin; i < end; i++)
        collector->TraceObject(methods[i]);
    return end < m_methodCount;
}

void ScriptVTable::link(CapturedScope* scope)
{
    if (m_linked)
        return;
    traits->resolve(toplevel);
    if (!traits->declaringScope)
        traits->declaringScope = scope->types();

    if (traits->init && !init)
        init = MethodEnvironment::create(this, traits->init, scope);
    TraitsBindings* const bindings = traits->bindings();
    TraitsBindings* const inherited = base ? base->traits->bindings() : nullptr;
    for (uint32_t i = 0; i < m_methodCount; i++) {
        MethodInfo* const method = bindings->method(i);
        if (!method)
            continue;
        const bool isInherited = inherited && i < inherited->methodCount() && i < base->m_methodCount
            && inherited->method(i) == method && base->methods[i];
        methods[i] = isInherited ? base->methods[i].get() : MethodEnvironment::create(this, method, scope);
    }
    if (base && base->traits->isDictionary())
        traits->flags |= Traits::kSeparateTable;
    traits->core->execution->setupInterfaceTable(this);
    m_linked = true;
}

VMObject* ScriptVTable::noInstanceCreation(ClassClosure* cls)
{
    cls->toplevel()->throwTypeError(ScriptError::CorruptBytecode);
}
