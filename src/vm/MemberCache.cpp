/*
 * Remembers lookups in tables where a hash of the key picks a single place and a different key
 * found there is overwritten. Types and names are kept as bare address words that hold nothing
 * alive, so entries count only until clear(). Joined names are the exception: their entry owns a
 * counted reference to the string.
 */
#include "vm/MemberCache.h"

#include "vm/InternTables.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/lib/NumberConversion.h"

#include <algorithm>
#include <cstring>
#include <iterator>

void MemberCache::clear()
{
    std::fill(std::begin(m_entries), std::end(m_entries), Entry {});
    std::fill(std::begin(m_lateEntries), std::end(m_lateEntries), LateEntry {});
    for (JoinedName& joined : m_joinedNames) {
        DecrementCount(FromWord<void>(joined.name));
        joined = {};
    }
}

String* MemberCache::join(VMCore* core, String* text, int32_t number)
{
    constexpr int kLongest = 32; // of texts that are worth it
    constexpr int kMostDigits = 12;
    const bool isName = text && text->isInterned() && !text->isWide() && text->length() <= kLongest;
    const auto make = [&] {
        char buffer[kLongest + kMostDigits];
        int length = kMostDigits;
        // Written with kLongest characters free in front, so that the text can be put right before
        // the digits: "item" and 7 become "item7" without a new string.
        const char* const digits = IntToStringRadix(number, buffer + kLongest, length, 10, false);
        if (isName) {
            // Keys come again, also when there are more than the cache holds: then nothing is made.
            char* const begin = const_cast<char*>(digits) - text->length();
            memcpy(begin, text->latin1(), size_t(text->length()));
            if (String* const known = StringTable::stringAt(m_names.findLatin1(begin, text->length() + length)))
                return known;
        }
        return (text ? text : core->strings.null)->append(digits, length, 0); // no text of the number's own
    };
    if (!isName)
        return make();
    JoinedName& joined = m_joinedNames[(ToWord(text) / uint32_t(sizeof(String)) ^ uint32_t(number)) % kJoinedNames];
    if (joined.text != ToWord(text) || joined.number != number) {
        String* const name = make(); // may empty the cache
        // Counted before the old name is released, as both can be the same string: "a1" with 2 and
        // "a" with 12 both give "a12".
        IncrementCount(name);
        DecrementCount(FromWord<void>(joined.name));
        joined = { ToWord(text), number, ToWord(name) };
    }
    return FromWord<String>(joined.name);
}

// Compares the parts of the name, not its address, since a name made at run time may lie anywhere.
uint32_t MemberCache::findLate(Toplevel* toplevel, Traits* traits, const Multiname& name)
{
    // Names that come up together lie side by side.
    const uint32_t place = ToWord(name.name) / uint32_t(sizeof(String)) ^ ToWord(traits) >> 5;
    LateEntry& entry = m_lateEntries[place % kLateEntries];
    const uint32_t namespaces = ToWord(name.ns);
    if (entry.traits != ToWord(traits) || entry.name != ToWord(name.name) || entry.namespaces != namespaces
        || entry.flags != name.flags) {
        // Looked up before the entry changes: if this raises, the old entry stays whole.
        const uint32_t binding = toplevel->getBinding(traits, name);
        entry = { ToWord(traits), ToWord(name.name), namespaces, name.flags, binding };
    }
    return entry.binding;
}

void MemberCache::fill(Entry& entry, Toplevel* toplevel, Traits* traits, const Multiname& name)
{
    const uint32_t binding = toplevel->getBinding(traits, name);
    const SlotInfo slot = IsSlotBinding(binding) ? traits->bindings()->slot(IndexOfBinding(binding)) : SlotInfo {};
    entry = { ToWord(traits), ToWord(&name), binding, slot };
}
