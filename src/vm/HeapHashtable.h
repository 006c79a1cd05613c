#pragma once

#include "vm/DynamicPropertyTable.h"

// A collected hash table from atoms to atoms: dictionaries, registries of aliases.
class HeapHashtable : public CollectedObject {
public:
    static HeapHashtable* create(Collector* collector, uint32_t capacity = 2);

    ~HeapHashtable() override { m_table.destroy(); }
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    virtual int nextIndex(int index) { return m_table.nextNameIndex(index); }
    virtual void put(Atom key, Atom value, Toplevel* toplevel = nullptr) { m_table.add(key, value, toplevel); }
    virtual Atom get(Atom key) { return m_table.getByName(key); } // undefined when absent
    virtual Atom remove(Atom key) { return m_table.remove(key); }
    virtual bool contains(Atom key) { return m_table.contains(key); }
    virtual bool hasWeakKeys() const { return false; }

    // Keys and values are read from the table; weak ones are wrapped there.
    DynamicPropertyTable& table() { return m_table; }

protected:
    HeapHashtable(Collector* collector, uint32_t capacity) { m_table.init(collector, capacity); }

    // Objects, strings, namespaces and boxed doubles become their weak handle, with the
    // kind of a double; other values stay.
    static Atom weakWord(Atom value);

    DynamicPropertyTable m_table;
};

// Entries disappear once their key was collected.
class WeakKeyHashtable final : public HeapHashtable {
public:
    static WeakKeyHashtable* create(Collector* collector, uint32_t capacity = 2);

    int nextIndex(int index) override;
    void put(Atom key, Atom value, Toplevel* toplevel = nullptr) override;
    Atom get(Atom key) override { return HeapHashtable::get(weakWord(key)); }
    Atom remove(Atom key) override { return HeapHashtable::remove(weakWord(key)); }
    bool contains(Atom key) override { return HeapHashtable::contains(weakWord(key)); }
    bool hasWeakKeys() const override { return true; }

    // Of a table whose keys are no numbers; undefined when the key was collected.
    Atom strongKeyAt(int index) const;

private:
    using HeapHashtable::HeapHashtable;
    void removeDead();
};

// Entries disappear once their value was collected.
class WeakValueHashtable final : public HeapHashtable {
public:
    static WeakValueHashtable* create(Collector* collector, uint32_t capacity = 2);

    void put(Atom key, Atom value, Toplevel* toplevel = nullptr) override;
    Atom get(Atom key) override;
    Atom remove(Atom key) override;

private:
    using HeapHashtable::HeapHashtable;
    void removeDead();
};
