// How compiled code calls methods of interfaces: through a small table of each class,
// by the method's number modulo its size.

#include "vm/ScriptVTable.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/abc/TraitsBindings.h"

#include <algorithm>

uint32_t InterfaceMethodId(const MethodInfo* method)
{
    return ToWord(method);
}

namespace {

// Stands where several methods share a place.
class ConflictStub final : public CallTarget {
public:
    struct Pair {
        uint32_t id;         // of the interface's method
        uint32_t dispatchId; // in the class

        friend bool operator<(const Pair& a, const Pair& b) { return a.id < b.id; }
    };

    static ConflictStub* create(Collector* collector, const Pair* pairs, uint32_t count)
    {
        return new (collector, kGCRecord, count * sizeof(Pair)) ConflictStub(pairs, count);
    }
    bool gcTrace(Collector*, uint32_t) override { return false; }

    uint32_t dispatchIdOf(uint32_t id) const
    {
        return std::lower_bound(m_pairs, m_pairs + m_count, Pair { id, 0 })->dispatchId;
    }

private:
    ConflictStub(const Pair* pairs, uint32_t count)
        : m_count(count)
    {
        implementation = call;
        std::copy_n(pairs, count, m_pairs);
    }
    static EitherResult call(CallTarget* target, uint32_t argc, const uint32_t* frame, uint32_t id);

    uint32_t m_count;
    Pair m_pairs[];
};

class ResolveStub final : public CallTarget {
public:
    ResolveStub() { implementation = call; }
    bool gcTrace(Collector*, uint32_t) override { return false; }

private:
    static EitherResult call(CallTarget* target, uint32_t argc, const uint32_t* frame, uint32_t id);
};

ScriptVTable* VTableOfReceiver(const uint32_t* frame)
{
    return FromWord<VMObject>(*frame & ~7u)->vtable();
}

EitherResult ConflictStub::call(CallTarget* target, uint32_t argc, const uint32_t* frame, uint32_t id)
{
    MethodEnvironment* const method
        = VTableOfReceiver(frame)->method(static_cast<ConflictStub*>(target)->dispatchIdOf(id));
    return method->implementation.either(method, argc, frame, id);
}

// Visits what the class has for each method that its interfaces declare.
template <class Visitor> void ForEachInterfaceMethod(Traits* type, Visitor visit)
{
    TraitsBindings* const bindings = type->bindings();
    Namespace* const publicNamespace = type->core->publicNamespaces->at(type->pool->apiVersion());
    for (uint32_t i = 0; i < type->secondaryCount(); i++) {
        Traits* const interfaceType = type->secondarySupertype(i);
        if (!interfaceType->isInterface())
            continue;
        TraitsBindings* const members = interfaceType->bindings();
        members->names().forEach([&](String* name, Namespace* ns, uint32_t member) {
            uint32_t binding = bindings->findBinding(name, ns);
            if (!binding)
                binding = bindings->findBinding(name, publicNamespace);
            const uint32_t wanted = IndexOfBinding(member);
            const uint32_t own = IndexOfBinding(binding);
            if (KindOfBinding(member) == BindingKind::Method || HasGetter(member))
                visit(members->method(wanted), own);
            if (HasSetter(member))
                visit(members->method(wanted + 1), own + 1);
        });
    }
}

CallTarget* ResolvePlace(ScriptVTable* vtable, uint32_t place)
{
    const auto forEachHere = [&](auto visit) {
        ForEachInterfaceMethod(vtable->traits, [&](const MethodInfo* method, uint32_t dispatchId) {
            const uint32_t id = InterfaceMethodId(method);
            if (id % ScriptVTable::kInterfaceSlots == place)
                visit(ConflictStub::Pair { id, dispatchId });
        });
    };
    uint32_t count = 0;
    forEachHere([&](const ConflictStub::Pair&) { count++; });
    if (count == 0)
        vtable->toplevel->throwVerifyError(ScriptError::CorruptBytecode);

    Collector* const collector = Collector::Of(vtable);
    auto* const pairs = static_cast<ConflictStub::Pair*>(collector->ScratchPush(count * sizeof(ConflictStub::Pair)));
    uint32_t next = 0;
    forEachHere([&](const ConflictStub::Pair& pair) { pairs[next++] = pair; });
    std::stable_sort(pairs, pairs + count);
    CallTarget* const target = count == 1 ? static_cast<CallTarget*>(vtable->method(pairs->dispatchId))
                                          : ConflictStub::create(collector, pairs, count);
    collector->ScratchPop(pairs);
    return target;
}

EitherResult ResolveStub::call(CallTarget*, uint32_t argc, const uint32_t* frame, uint32_t id)
{
    ScriptVTable* const vtable = VTableOfReceiver(frame);
    const uint32_t place = id % ScriptVTable::kInterfaceSlots;
    CallTarget* const target = ResolvePlace(vtable, place);
    vtable->interfaceMethods[place] = target;
    return target->implementation.either(target, argc, frame, id);
}

} // namespace

void ExecutionManager::setupInterfaceTable(ScriptVTable* vtable)
{
    if (!isJitEnabled())
        return;
    if (!m_core->interfaceResolver)
        m_core->interfaceResolver = new (m_core->collector, kGCRecord) ResolveStub;
    for (TracedRef<CallTarget>& target : vtable->interfaceMethods)
        target = m_core->interfaceResolver;
}
