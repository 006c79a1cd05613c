#include "vm/ClassTable.h"

#include "vm/MethodEnvironment.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"

ClassTable::ClassTable(AbcPool* pool, Toplevel* toplevel)
    : m_pool(pool)
    , m_toplevel(toplevel)
{
    m_classes.init(pool->core()->collector, pool->classCount());
    m_classes.setLength(pool->classCount());
}

ClassTable* ClassTable::create(AbcPool* pool, Toplevel* toplevel)
{
    return new (pool->core()->collector, kGCRecord | kGCFinalize) ClassTable(pool, toplevel);
}

bool ClassTable::gcTrace(Collector* collector, uint32_t)
{
    collector->TraceObject(m_pool);
    collector->TraceObject(m_toplevel);
    return m_classes.gcTrace(collector);
}

ClassClosure* ClassTable::getClass(uint32_t id)
{
    if (id < m_classes.length()) [[likely]] {
        if (ClassClosure* const cls = m_classes.at(id)) [[likely]]
            return cls;
        // Reading the class's name runs the script that makes it.
        Traits* const type = m_pool->classTraits(id)->instanceTraits;
        const Multiname name(type->name, type->ns, true);
        MethodInfo* const script = m_pool->findScriptByMultiname(name);
        ScriptEnvironment* const env = script ? m_toplevel->domainEnv()->scriptEnvFor(script) : nullptr;
        if (env) {
            VMObject* const global = env->startedGlobal();
            const Atom cls = m_toplevel->getProperty(Atom::Of(global), name, global->vtable());
            if (cls.isObject() && cls.object()->asClassClosure())
                return setClassIfEmpty(id, cls.object()->asClassClosure());
        }
    }
    PageHeap::Abort(); // without its own classes the machine can't even raise an error
}

ClassClosure* ClassTable::getClass(const char* name)
{
    const Traits* const type = m_pool->findClassByName(m_pool->core()->internStringLatin1(name));
    uint32_t id = 0;
    while (id < m_classes.length() && m_pool->classTraits(id)->instanceTraits != type)
        id++;
    return getClass(id);
}

ClassClosure* ClassTable::setClassIfEmpty(uint32_t id, ClassClosure* cls)
{
    if (!m_classes.at(id))
        m_classes.set(id, cls);
    return m_classes.at(id);
}
