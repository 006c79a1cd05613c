/*
 * Sets up what methods run with: environments that tie a method to its captured scope, the global
 * object of a script, and the table of environments of a block. A new environment enters itself
 * into that table, and a script runs when its global is first asked for. The gcTrace() methods
 * report the references that each object holds to the collector.
 */
#include "vm/MethodEnvironment.h"

#include "memory/Locks.h"
#include "vm/AbcEnvironment.h"
#include "vm/FunctionObject.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"

MethodEnvironment::MethodEnvironment(MethodInfo* method, CapturedScope* scope)
    : m_method(method)
    , m_scope(scope)
{
    // A method runs over the scopes of the type that declares it, or compiled code would
    // mistake their values.
    if (method->declarer() && method->declarer() != scope->vtable()->traits)
        scope->vtable()->toplevel->throwVerifyError(ScriptError::CorruptBytecode);
    core()->execution->onEnvironmentCreated(this);
}

MethodEnvironment* MethodEnvironment::create(ScriptVTable* vtable, MethodInfo* method, CapturedScope* scope)
{
    MethodEnvironment* const env = new (Collector::Of(vtable), kGCRecord) MethodEnvironment(method, scope);
    env->enterIntoTable();
    return env;
}

// The first environment of a method keeps the place; later ones work without being listed. Methods
// with a negative id have no place in the table.
void MethodEnvironment::enterIntoTable()
{
    AbcEnvironment* const environment = abcEnvironment();
    if (m_method->id >= 0 && !environment->method(uint32_t(m_method->id)))
        environment->setMethod(uint32_t(m_method->id), this);
}

bool MethodEnvironment::gcTrace(Collector* collector, uint32_t)
{
    for (const void* const object : std::initializer_list<const void*> {
             m_method, m_scope, m_function, m_activationVTable, m_activationScope, m_definitions, m_closures })
        collector->TraceObject(object);
    return false;
}

VMCore* MethodEnvironment::core() const
{
    return m_method->core();
}
CodeContext* MethodEnvironment::codeContext() const
{
    return abcEnvironment()->codeContext();
}

// --- Scripts

ScriptEnvironment* ScriptEnvironment::create(ScriptVTable* vtable, MethodInfo* init, CapturedScope* scope)
{
    ScriptEnvironment* const env = new (Collector::Of(vtable), kGCRecord | kGCFinalize) ScriptEnvironment(init, scope);
    env->enterIntoTable();
    return env;
}

bool ScriptEnvironment::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_global);
    return MethodEnvironment::gcTrace(collector, cursor);
}

VMObject* ScriptEnvironment::initGlobal()
{
    ScriptVTable* const table = vtable();
    VMObject* const global = new (Collector::Of(this), kGCTracedObject, table->traits->extraSize())
        VMObject(table, toplevel()->objectClass()->prototype());
    // Stored before the script runs, so that code which asks for the global meanwhile gets this
    // object and doesn't start the script again.
    m_global = global;
    return global;
}

VMObject* ScriptEnvironment::startedGlobal()
{
    if (m_global)
        return m_global;
    VMObject* const global = initGlobal();
    // Scripts of other blocks keep their global even when the call fails, and are not run a second
    // time.
    if (!pool()->isBuiltin()) {
        call(Atom::Of(global));
        return global;
    }
    // The built-in classes can only lack stack, time or memory. Then they start anew at their next
    // use: nobody can do without them.
    struct Start : AbortableLock {
        void Enter() override { }
        // Runs after success, too, so script tells the cases apart: still set means that the call
        // didn't finish. Without a global, the next startedGlobal() makes a new one.
        void Leave() override
        {
            if (!script)
                return;
            script->m_global = nullptr;
            script->core()->forgetDefinitions();
        }
        ScriptEnvironment* script; // null once it has run
    } start;
    start.script = this;
    start.Lock();
    call(Atom::Of(global));
    // Must come before Unlock(), or Leave() would drop the global that has just been finished.
    start.script = nullptr;
    start.Unlock();
    return global;
}

// --- Environments of blocks

AbcEnvironment* AbcEnvironment::create(AbcPool* pool, CodeContext* context)
{
    // The extra bytes hold m_methods, one reference for each method of the pool, in the same
    // allocation as the object.
    return new (pool->core()->collector, kGCRecord | kGCFinalize,
        pool->methodCount() * sizeof(TracedRef<MethodEnvironment>)) AbcEnvironment(pool, context);
}

AbcEnvironment::AbcEnvironment(AbcPool* pool, CodeContext* context)
    : m_pool(pool)
    , m_domainEnv(context->domainEnv())
    , m_context(context)
    , m_core(pool->core())
    , m_methodCount(pool->methodCount())
{
}

AbcEnvironment::~AbcEnvironment()
{
    // The core is only called while the collector still names it as its own.
    if (Collector::Of(this)->vmCore == m_core)
        m_core->flushPools();
}

// Traces long tables in portions; true asks for another call with the next cursor. With 1200
// methods, cursor 0 takes 0 to 499, 1 takes 500 to 999, and 2 the rest and answers false.
bool AbcEnvironment::gcTrace(Collector* collector, uint32_t cursor)
{
    // The single references are needed once, so only the first portion traces them.
    if (cursor == 0) {
        collector->TraceObject(m_pool);
        collector->TraceObject(m_domainEnv);
        collector->TraceObject(m_context);
    }
    constexpr uint32_t kTracedAtOnce = 500;
    const uint32_t begin = cursor * kTracedAtOnce;
    const uint32_t end = std::min(begin + kTracedAtOnce, m_methodCount);
    for (uint32_t i = begin; i < end; i++)
        collector->TraceObject(m_methods[i]);
    return end < m_methodCount;
}

bool CodeContext::gcTrace(Collector* collector, uint32_t)
{
    collector->TraceObject(m_domainEnv);
    collector->TraceObject(m_switches);
    return false;
}
