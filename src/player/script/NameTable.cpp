#include "player/script/NameTable.h"

#include "memory/CharString.h"
#include "memory/KeyHash.h"
#include "memory/Unicode.h"

#include <algorithm>
#include <cstring>
#include <utility>

static uint32_t HashUnits(const char16_t* units, int count)
{
    KeyHash hash;
    for (int i = 0; i < count; i++)
        hash.Add(units[i]);
    return hash.Value();
}

// The units lie in an object of their own, which the collector never scans.
ScriptName* NameTable::MakeName(Collector* collector, const char16_t* units, int count)
{
    char16_t* copy = static_cast<char16_t*>(collector->AllocExtra(2, size_t(count) * 2, 0));
    memcpy(copy, units, size_t(count) * 2);
    copy[count] = 0;
    ScriptName* name = static_cast<ScriptName*>(collector->Alloc(sizeof(ScriptName), kGCZeroFill | kGCPointers));
    name->m_content = copy;
    name->m_length = count;
    name->m_folded = name;
    name->m_isPath = std::any_of(units, units + count, [](char16_t c) { return c == '.' || c == '/' || c == ':'; });
    return name;
}

static ScriptName** NewRoom(int capacity, uint32_t flags = 0)
{
    return static_cast<ScriptName**>(FixedNewArray(size_t(capacity), sizeof(ScriptName*), kZeroFill | flags));
}

NameTable::NameTable(Collector* collector)
    : m_collector(collector)
{
    MoveTo(NewRoom(1024), 1024);
}

NameTable::~NameTable()
{
    FixedFree(m_names);
}

ScriptName** NameTable::FindSlot(const char16_t* units, int count, uint32_t hash) const
{
    const uint32_t mask = uint32_t(m_capacity - 1);
    for (uint32_t i = hash & mask;; i = (i + 1) & mask) {
        ScriptName* name = m_names[i];
        if (!name
            || (name->Hash() == hash && name->Length() == count
                && memcmp(name->GetBuffer(nullptr), units, size_t(count) * 2) == 0))
            return &m_names[i];
    }
}

void NameTable::MoveTo(ScriptName** room, int capacity)
{
    ScriptName** const old = std::exchange(m_names, room);
    const int oldCapacity = std::exchange(m_capacity, capacity);
    for (int i = 0; i < oldCapacity; i++) {
        if (ScriptName* name = old[i])
            *FindSlot(name->GetBuffer(nullptr), name->Length(), name->Hash()) = name;
    }
    FixedFree(old);
}

ScriptName* NameTable::Intern(const char16_t* units, int count)
{
    const uint32_t hash = HashUnits(units, count);
    if (ScriptName* name = *FindSlot(units, count, hash))
        return name;

    // Allocating may collect, which changes the table: the place is looked up after it.
    ScriptName* name = MakeName(m_collector, units, count);
    name->m_hashLow = hash & 0xffff;
    name->m_hashHigh = hash >> 16;
    char16_t* folded = static_cast<char16_t*>(FixedNewArray(size_t(count) + 1, 2));
    memcpy(folded, units, size_t(count) * 2);
    MapWideCase(folded, count, false);
    if (memcmp(folded, units, size_t(count) * 2) != 0)
        Collector::WriteBarrier(m_collector, name, &name->m_folded, Intern(folded, count));
    FixedFree(folded);

    if ((m_count + 1) * 4 > m_capacity * 3)
        MoveTo(NewRoom(m_capacity * 2), m_capacity * 2);
    *FindSlot(units, count, hash) = name;
    m_count++;
    return name;
}

ScriptName* NameTable::Intern(ScriptString* string)
{
    int count;
    const char16_t* units = string->GetBuffer(&count);
    return Intern(units, count);
}

ScriptName* NameTable::Intern(const char* utf8)
{
    char16_t room[128];
    const int count = UTF8ToUTF16(utf8, -1, nullptr, 0);
    if (count <= 128) {
        UTF8ToUTF16(utf8, -1, room, 128);
        return Intern(room, count);
    }
    char16_t* units = UTF8ToUTF16Dup(utf8);
    ScriptName* name = Intern(units, count);
    FixedFree(units);
    return name;
}

ScriptName* NameTable::InternIndex(int32_t number)
{
    char16_t digits[12];
    int start = 12;
    uint32_t rest = number < 0 ? 0u - uint32_t(number) : uint32_t(number);
    do {
        digits[--start] = char16_t('0' + rest % 10);
        rest /= 10;
    } while (rest);
    if (number < 0)
        digits[--start] = '-';
    return Intern(digits + start, 12 - start);
}

// Without more memory: each name moves into the first gap that a search for it meets.
void NameTable::CloseGaps()
{
    for (bool hasMoved = true; hasMoved;) {
        hasMoved = false;
        for (int i = 0; i < m_capacity; i++) {
            ScriptName* const name = m_names[i];
            if (!name)
                continue;
            ScriptName** const slot = FindSlot(name->GetBuffer(nullptr), name->Length(), name->Hash());
            if (slot == &m_names[i])
                continue;
            m_names[i] = nullptr;
            *slot = name;
            hasMoved = true;
        }
    }
}

void NameTable::Presweep()
{
    int live = 0;
    for (int i = 0; i < m_capacity; i++) {
        if (m_names[i] && !m_collector->IsMarked(m_names[i]))
            m_names[i] = nullptr;
        live += m_names[i] != nullptr;
    }
    if (live == m_count)
        return;
    m_count = live;
    // Also closes the gaps that searches would stop at.
    int capacity = 1024;
    while (live * 2 > capacity)
        capacity *= 2;
    // A sweep must not end for want of memory.
    if (ScriptName** const room = NewRoom(capacity, kMayFail))
        MoveTo(room, capacity);
    else
        CloseGaps();
}

KnownNames::KnownNames(NameTable& table)
{
    const struct {
        ScriptValue& slot;
        const char* text;
    } names[] = {
        { empty, "" },
        { this_, "this" },
        { super, "super" },
        { arguments, "arguments" },
        { object, "Object" },
        { function, "Function" },
        { array, "Array" },
        { constructor, "constructor" },
        { constructorLink, "__constructor__" },
        { proto, "__proto__" },
        { prototype, "prototype" },
        { length, "length" },
        { toString, "toString" },
        { valueOf, "valueOf" },
        { resolve, "__resolve" },
        { scroll, "scroll" },
        { parent, "_parent" },
        { root, "_root" },
        { global, "_global" },
        { hitArea, "hitArea" },
        { xName, "x" },
        { yName, "y" },
        { width, "width" },
        { height, "height" },
        { a, "a" },
        { b, "b" },
        { c, "c" },
        { d, "d" },
        { tx, "tx" },
        { ty, "ty" },
        { broadcastMessage, "broadcastMessage" },
        { number, "Number" },
        { string, "String" },
        { boolean, "Boolean" },
    };
    for (const auto& name : names)
        name.slot.InitStringOrName(table.Intern(name.text), true);
    for (int event = 0; event < kEventCount; event++)
        handlers[event].InitStringOrName(table.Intern(ClipEventHandlerName(event)), true);
}
