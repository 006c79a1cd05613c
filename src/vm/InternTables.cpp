#include "vm/InternTables.h"

#include <algorithm>

namespace {

constexpr uint32_t kInitialCapacity = 1024;
constexpr uint32_t kFirstStep = 7; // of a probe; each step is one longer
constexpr uint32_t kDeleted = 1;   // a place whose member is gone

// Of strings: two words a place, so that a search seldom looks at another string.
uint32_t* NewStringSlots(uint32_t capacity)
{
    return FixedNewWordArray(size_t(capacity) * 2, kZeroFill);
}

// The hash of digits takes few of the places: spread over all.
uint32_t FirstPlace(uint32_t hash, uint32_t mask)
{
    const uint32_t mixed = hash * 0x9e3779b1u;
    return (mixed ^ mixed >> 15) & mask;
}

} // namespace

// --- Strings

StringTable::StringTable()
    : m_slots(NewStringSlots(kInitialCapacity))
    , m_capacity(kInitialCapacity)
{
}

StringTable::~StringTable()
{
    for (uint32_t i = 0; i < m_capacity; i++) {
        if (String* const string = stringAt(slotAt(i)))
            DecrementCount(string);
    }
    FixedFree(m_slots);
}

template <class Equals> uint32_t* StringTable::search(uint32_t hash, Equals equals)
{
    makeRoom();
    uint32_t index = FirstPlace(hash, m_capacity - 1);
    uint32_t* free = nullptr;
    for (uint32_t step = kFirstStep;; step++) {
        uint32_t* const slot = slotAt(index);
        if (*slot <= kDeleted) {
            if (!free)
                free = slot;
            if (*slot == 0)
                break;
        } else if (slot[1] == hash && equals(stringAt(slot))) {
            return slot;
        }
        index = (index + step) & (m_capacity - 1);
    }
    free[1] = hash; // for insert
    return free;
}

uint32_t* StringTable::find(const String* string)
{
    return search(string->hashCode(), [=](const String* member) { return member->equals(string); });
}

uint32_t* StringTable::findLatin1(const char* text, int length)
{
    return search(hashLatin1(text, length), [=](const String* member) { return member->equalsLatin1(text, length); });
}

uint32_t* StringTable::findUtf16(const char16_t* units, int length)
{
    return search(hashUtf16(units, length), [=](const String* member) { return member->equalsUtf16(units, length); });
}

uint32_t* StringTable::findIndex(uint32_t index)
{
    return search(hashUintDigits(index), [=](const String* member) {
        uint32_t value;
        return member->asArrayIndex(value) && value == index;
    });
}

void StringTable::insert(uint32_t* slot, String* string)
{
    if (*slot == kDeleted)
        m_deleted--;
    IncrementCount(string);
    *slot = ToWord(string);
    m_count++;
}

// Four fifths of the table may be in use.
void StringTable::makeRoom()
{
    if (uint64_t(m_capacity) * 4 >= uint64_t(m_deleted + m_count + 1) * 5)
        return;
    const uint32_t oldCapacity = m_capacity;
    uint32_t* const oldSlots = m_slots;
    const uint32_t capacity = m_capacity < 2 * m_count ? m_capacity * 2 : m_capacity;
    m_slots = NewStringSlots(capacity); // may leave by an abort
    m_capacity = capacity;
    for (uint32_t i = 0; i < oldCapacity; i++) {
        const uint32_t* const old = oldSlots + size_t(i) * 2;
        if (!stringAt(old))
            continue;
        uint32_t index = FirstPlace(old[1], m_capacity - 1);
        for (uint32_t step = kFirstStep; *slotAt(index); step++)
            index = (index + step) & (m_capacity - 1);
        std::copy_n(old, 2, slotAt(index));
    }
    m_deleted = 0;
    FixedFree(oldSlots);
}

void StringTable::dropUnmarked(Collector* collector)
{
    for (uint32_t i = 0; i < m_capacity; i++) {
        String* const string = stringAt(slotAt(i));
        if (!string || collector->IsMarked(string))
            continue;
        *slotAt(i) = kDeleted;
        m_deleted++;
        m_count--;
        DecrementCount(string);
    }
}

// --- Namespaces

NamespaceTable::NamespaceTable()
    : m_slots(FixedNewWordArray(kInitialCapacity, kZeroFill))
    , m_capacity(kInitialCapacity)
{
}

NamespaceTable::~NamespaceTable()
{
    for (uint32_t i = 0; i < m_capacity; i++) {
        if (m_slots[i] != kDeleted)
            DecrementCount(FromWord<void>(m_slots[i]));
    }
    FixedFree(m_slots);
}

uint32_t* NamespaceTable::search(uint32_t uriWord, uint32_t version) const
{
    uint32_t index = uriWord >> 3 & (m_capacity - 1);
    for (uint32_t step = kFirstStep; m_slots[index]; step++) {
        if (m_slots[index] != kDeleted) {
            const Namespace* const ns = FromWord<Namespace>(m_slots[index]);
            if (ns->uriWord() == uriWord && ns->apiVersion() == version)
                break;
        }
        index = (index + step) & (m_capacity - 1);
    }
    return &m_slots[index];
}

Namespace* NamespaceTable::find(uint32_t uriWord, uint32_t version) const
{
    return FromWord<Namespace>(*search(uriWord, version));
}

Namespace* NamespaceTable::intern(Namespace* ns)
{
    if (uint64_t(m_used) * 5 >= uint64_t(m_capacity) * 4)
        rebuild(m_capacity * 2, false);
    uint32_t* const slot = search(ns->uriWord(), ns->apiVersion());
    if (!*slot) {
        IncrementCount(ns);
        *slot = ToWord(ns);
        m_count++;
        m_used++;
    }
    return FromWord<Namespace>(*slot);
}

void NamespaceTable::rebuild(uint32_t capacity, bool mayFail)
{
    uint32_t* const slots = FixedNewWordArray(capacity, mayFail ? kZeroFill | kMayFail : kZeroFill);
    if (!slots)
        return;
    uint32_t* const oldSlots = m_slots;
    const uint32_t oldCapacity = m_capacity;
    m_slots = slots;
    m_capacity = capacity;
    m_used = m_count;
    for (uint32_t i = 0; i < oldCapacity; i++) {
        if (oldSlots[i] <= kDeleted)
            continue;
        const Namespace* const ns = FromWord<Namespace>(oldSlots[i]);
        *search(ns->uriWord(), ns->apiVersion()) = oldSlots[i];
    }
    FixedFree(oldSlots);
}

void NamespaceTable::dropUnmarked(Collector* collector)
{
    for (uint32_t i = 0; i < m_capacity; i++) {
        if (m_slots[i] <= kDeleted)
            continue;
        Namespace* const ns = FromWord<Namespace>(m_slots[i]);
        if (collector->IsMarked(ns))
            continue;
        m_slots[i] = kDeleted;
        m_count--;
        DecrementCount(ns);
    }
    // Without memory for that the marks of the gone ones stay in place.
    if (m_count != m_used)
        rebuild(m_capacity, true);
}
