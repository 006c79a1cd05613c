#include "tools/testkit/Fuzz.h"
#include "vm/TestCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/abc/MethodInfo.h"
#include "vm/abc/TraitsBindings.h"

namespace {

// One machine for all inputs: a refused block must leave nothing behind that hurts the
// next one.
struct Machine {
    Machine()
    {
        PageHeap::Create();
        collector = new Collector;
        scope = new CollectorEntryScope(collector);
        core = new TestCore(collector);
        core->initBuiltins(CoreBlockForTests());
        MakeBareToplevel(core);
    }
    ~Machine()
    {
        delete core;
        delete scope;
        delete collector;
        PageHeap::Destroy();
    }

    Collector* collector;
    CollectorEntryScope* scope;
    TestCore* core;
};

// Everything that trusts what the reader has checked.
void UseAll(AbcPool* pool, Toplevel* toplevel)
{
    for (uint32_t i = 0; i < pool->multinameCount(); i++)
        pool->multiname(i);
    for (uint32_t i = 0; i < pool->classCount(); i++) {
        Traits* const type = pool->classTraits(i);
        type->resolve(toplevel);
        type->instanceTraits->resolve(toplevel);
        type->instanceTraits->metadata();
        if (!type->instanceTraits->isInterface()) {
            ScriptVTable* const vtable = ScriptVTable::create(type->instanceTraits, nullptr, toplevel);
            VMObject* const object = new (type->core->collector, kGCTracedObject, type->instanceTraits->extraSize())
                VMObject(vtable, nullptr);
            type->instanceTraits->writeSlotDefaults(object);
            for (uint32_t slot = 0; slot < type->instanceTraits->bindings()->slotCount(); slot++)
                object->setSlotAtom(slot, object->getSlotAtom(slot));
        }
    }
    for (uint32_t i = 0; i < pool->scriptCount(); i++)
        pool->scriptTraits(i)->resolve(toplevel);
    for (uint32_t i = 0; i < pool->methodCount(); i++) {
        MethodInfo* const method = pool->method(i);
        method->getName();
        method->resolveSignature(toplevel);
        method->isInlineCandidate();
        if (method->activation())
            method->activation()->resolve(toplevel);
    }
}

} // namespace

FUZZ_TARGET(AbcBlock)
{
    static Machine* machine;
    static int inputs;
    if (inputs++ % 1000 == 0) {
        delete machine;
        machine = new Machine;
    }
    TestCore* const core = machine->core;
    ErrorOf(core, [&] {
        AbcBuffer* const buffer = AbcBuffer::createCopy(machine->collector, data, uint32_t(size));
        ScriptDomain* const domain = ScriptDomain::create(core, core->builtinDomain);
        AbcPool* const pool = core->parseActionBlock(buffer, core->toplevel, domain, nullptr, 18);
        UseAll(pool, core->toplevel);
        machine->collector->CollectNow();
        UseAll(pool, core->toplevel); // from what was taken and is worked out again
    });
}
