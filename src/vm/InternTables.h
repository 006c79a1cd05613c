#pragma once

#include "vm/Namespace.h"
#include "vm/String.h"

// The tables behind VMCore's interning. They keep their members alive until the next
// collection finds nothing else that refers to them: presweep drops what is unmarked.

class StringTable {
public:
    StringTable();
    ~StringTable();
    StringTable(const StringTable&) = delete;
    StringTable& operator=(const StringTable&) = delete;

    // Each search answers a place: that of the equal string, else one for a new string.
    uint32_t* find(const String* string);
    uint32_t* findLatin1(const char* text, int length);
    uint32_t* findUtf16(const char16_t* units, int length);
    uint32_t* findIndex(uint32_t index); // a string that spells the array index
    static String* stringAt(const uint32_t* slot) { return *slot > 1 ? FromWord<String>(*slot) : nullptr; }
    void insert(uint32_t* slot, String* string); // the place that a search answered just now

    void dropUnmarked(Collector* collector);

    uint32_t count() const { return m_count; }
    uint32_t deleted() const { return m_deleted; }
    uint32_t capacity() const { return m_capacity; }

private:
    template <class Equals> uint32_t* search(uint32_t hash, Equals equals);
    void makeRoom();
    uint32_t* slotAt(uint32_t index) const { return m_slots + size_t(index) * 2; }

    uint32_t* m_slots; // by twos: 0 empty, 1 deleted, or a counted String; and its hash code
    uint32_t m_capacity;
    uint32_t m_count = 0;
    uint32_t m_deleted = 0;
};

class NamespaceTable {
public:
    NamespaceTable();
    ~NamespaceTable();
    NamespaceTable(const NamespaceTable&) = delete;
    NamespaceTable& operator=(const NamespaceTable&) = delete;

    Namespace* find(uint32_t uriWord, uint32_t version) const;
    Namespace* intern(Namespace* ns); // the equal one that was first
    void dropUnmarked(Collector* collector);

    uint32_t count() const { return m_count; }

private:
    uint32_t* search(uint32_t uriWord, uint32_t version) const;
    void rebuild(uint32_t capacity, bool mayFail);

    uint32_t* m_slots; // 0 empty, 1 deleted, or a counted Namespace
    uint32_t m_capacity;
    uint32_t m_count = 0;
    uint32_t m_used = 0; // with the deleted ones
};
