#include "player/script/GlobalPlaces.h"

#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptObject.h"

// ---- A place

GlobalPlace::GlobalPlace(GlobalPlace* holder, ScriptObject* object, const ScriptValue& name)
{
    m_holder = holder;
    m_object = object;
    m_name = name;
}

SecurityDomain* GlobalPlace::Site() const
{
    return m_holder ? m_holder->Site() : m_object->GetSecurityContext()->domain;
}

bool GlobalPlace::IsHeld() const
{
    if (!m_holder)
        return Site()->globalObject == m_object;
    const ScriptProperty* const property
        = m_holder->m_object->FindProperty(m_name, true, nullptr, ScriptObject::Seen::all);
    return property && property->value.IsObject() && property->value.GetObject() == m_object && m_holder->IsHeld();
}

// ---- The search

// Holds no counts: the objects stay where they are meanwhile.
struct GlobalPlaces::Step : CollectedObject {
    TracedPointer<Step> holder;
    ScriptObject* object = nullptr;
    const ScriptProperty* property = nullptr; // of the holder
    int depth = 0;
    bool isFound = false;
};

GlobalPlaces::GlobalPlaces(CorePlayer& player)
    : m_player(player)
    , m_shared(s_first && &s_first->m_player == &player ? *s_first : *this)
    , m_isFirst(s_first, &m_shared)
{
}

GlobalPlace* GlobalPlaces::Find(ScriptObject* object)
{
    if (&m_shared != this)
        return m_shared.Find(object);
    const SecurityContext* const context = object ? object->GetSecurityContext() : nullptr;
    ScriptObject* const global = context ? static_cast<ScriptObject*>(context->domain->globalObject) : nullptr;
    if (!global || object->GetClip())
        return nullptr;
    if (m_global != global)
        Search(global);
    uintptr_t found = 0;
    if (!m_steps->Lookup(uintptr_t(object), &found))
        return nullptr;
    // Frameworks have a few. A page with hundreds must not keep the player busy after its end.
    constexpr int kMostFound = 100;
    Step& step = *reinterpret_cast<Step*>(found);
    if (!step.isFound && m_found++ >= kMostFound)
        return nullptr;
    step.isFound = true;
    return MakePlace(step);
}

// What lies nearest is found first, so that the names are few.
void GlobalPlaces::Search(ScriptObject* global)
{
    constexpr int kMostObjects = 10000; // a site may keep all its data there
    constexpr int kMostNames = 8;
    const KnownNames& known = m_player.machine.known;
    TracedList<Step> steps;
    const auto add = [&](Step* holder, ScriptObject* object, const ScriptProperty* property) {
        if (object->GetClip() || m_steps->Lookup(uintptr_t(object)))
            return;
        Step* const step = new (m_player.collector, kGCZeroFill | kGCPointers) Step;
        step->holder = holder;
        step->object = object;
        step->property = property;
        step->depth = holder ? holder->depth + 1 : 0;
        m_steps->Insert(uintptr_t(object), uintptr_t(step));
        steps.Add(m_player.collector, step);
    };
    m_steps.emplace(1021, m_player.collector);
    m_global = global;
    add(nullptr, global, nullptr);
    for (int i = 0; i < steps.Count() && steps.Count() < kMostObjects; i++) {
        Step* const step = steps.At(i);
        if (step->object->GetKind() == ScriptObject::kArray || step->depth == kMostNames)
            continue;
        for (ScriptPropertyIterator members(step->object); const ScriptProperty* member = members.Next();) {
            const bool isOwn = !member->HasAccessor() && member->value.IsObject()
                && member->name.Word() != known.prototype.Word() && member->name.Word() != known.constructor.Word();
            if (isOwn)
                add(step, member->value.GetObject(), member);
        }
    }
}

GlobalPlace* GlobalPlaces::MakePlace(const Step& step)
{
    GlobalPlace* const holder = step.holder ? MakePlace(*step.holder) : nullptr;
    return new (m_player.collector, kGCZeroFill | kGCPointers | kGCFinalize)
        GlobalPlace(holder, step.object, step.property ? step.property->name : ScriptValue());
}
