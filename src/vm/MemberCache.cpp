#include "vm/MemberCache.h"

#include "vm/Toplevel.h"

#include <algorithm>
#include <iterator>

void MemberCache::clear()
{
    std::fill(std::begin(m_entries), std::end(m_entries), Entry {});
}

void MemberCache::fill(Entry& entry, Toplevel* toplevel, Traits* traits, const Multiname& name)
{
    const uint32_t binding = toplevel->getBinding(traits, name);
    const SlotInfo slot = IsSlotBinding(binding) ? traits->bindings()->slot(IndexOfBinding(binding)) : SlotInfo {};
    entry = { ToWord(traits), ToWord(&name), binding, slot };
}
