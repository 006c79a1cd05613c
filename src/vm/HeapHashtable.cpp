#include "vm/HeapHashtable.h"

#include "vm/VMObject.h"

constexpr uint32_t kWeakKind = uint32_t(AtomKind::Double); // uncounted, and traced like a box

HeapHashtable* HeapHashtable::create(Collector* collector, uint32_t capacity)
{
    return new (collector, kGCRecord | kGCFinalize) HeapHashtable(collector, capacity);
}

bool HeapHashtable::gcTrace(Collector* collector, uint32_t)
{
    m_table.gcTrace(collector);
    return false;
}

Atom HeapHashtable::weakWord(Atom value)
{
    if (!value.isCounted() && !value.isDouble())
        return value;
    return Atom(ToWord(Collector::GetWeakHandle(FromWord<void>(value.word & ~7u))) | kWeakKind);
}

static void* TargetOf(Atom weak)
{
    return WeakHandle::Get(FromWord<WeakHandle>(weak.word & ~7u));
}

// --- Weak keys

WeakKeyHashtable* WeakKeyHashtable::create(Collector* collector, uint32_t capacity)
{
    return new (collector, kGCRecord | kGCFinalize) WeakKeyHashtable(collector, capacity);
}

int WeakKeyHashtable::nextIndex(int index)
{
    while ((index = m_table.nextNameIndex(index)) != 0) {
        const Atom key = m_table.keyAt(index);
        if (!key.isDouble() || TargetOf(key))
            break;
        m_table.removeAt(index);
    }
    return index;
}

void WeakKeyHashtable::put(Atom key, Atom value, Toplevel* toplevel)
{
    const Atom weak = weakWord(key); // first: it allocates
    if (m_table.isFull())
        removeDead();
    m_table.add(weak, value, toplevel);
}

void WeakKeyHashtable::removeDead()
{
    m_table.forEach([this](Atom key, Atom, uint32_t position) {
        if (key.isDouble() && !TargetOf(key))
            m_table.removeEntry(position);
    });
}

Atom WeakKeyHashtable::strongKeyAt(int index) const
{
    const Atom key = m_table.keyAt(index);
    if (!key.isDouble())
        return key;
    ValueObject* const target = static_cast<ValueObject*>(TargetOf(key));
    return target ? target->toAtom() : kUndefinedAtom;
}

// --- Weak values

WeakValueHashtable* WeakValueHashtable::create(Collector* collector, uint32_t capacity)
{
    return new (collector, kGCRecord | kGCFinalize) WeakValueHashtable(collector, capacity);
}

void WeakValueHashtable::put(Atom key, Atom value, Toplevel* toplevel)
{
    // Nobody else keeps a boxed number, so it is gone at once.
    const Atom weak = value.isDouble() ? kUndefinedAtom : weakWord(value);
    if (m_table.isFull())
        removeDead();
    m_table.add(key, weak, toplevel);
}

Atom WeakValueHashtable::get(Atom key)
{
    const Atom value = m_table.getByName(key);
    if (!value.isDouble())
        return value;
    if (ValueObject* const target = static_cast<ValueObject*>(TargetOf(value)))
        return target->toAtom();
    m_table.remove(key);
    return kUndefinedAtom;
}

Atom WeakValueHashtable::remove(Atom key)
{
    const Atom value = get(key);
    m_table.remove(key);
    return value;
}

void WeakValueHashtable::removeDead()
{
    m_table.forEach([this](Atom, Atom value, uint32_t position) {
        if (value.isDouble() && !TargetOf(value))
            m_table.removeEntry(position);
    });
}
