#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

class Collector;

// A hash table of word keys and values with a chain of nodes for each bucket.
//
// The base hash is the key itself; other kinds of key come with two functions or
// with a derived class. With a Collector the buckets and nodes are collected
// memory, so values that are collected objects stay alive; the table then lies in
// a collected object or a root, and the owner counts the references to counted
// values. One thread at a time, or under the owner's lock.
class ChainHashTable : public FixedObject {
public:
    using HashFunction = uint32_t (*)(uintptr_t key);
    using EqualsFunction = bool (*)(uintptr_t a, uintptr_t b);

    explicit ChainHashTable(uint32_t buckets, Collector* collector = nullptr);
    ChainHashTable(uint32_t buckets, HashFunction hash, EqualsFunction equals);
    virtual ~ChainHashTable();
    ChainHashTable(const ChainHashTable&) = delete;
    ChainHashTable& operator=(const ChainHashTable&) = delete;

    bool Insert(uintptr_t key, uintptr_t value); // or replaces; false without memory for a node
    bool Lookup(uintptr_t key, uintptr_t* value = nullptr);
    bool Remove(uintptr_t key);
    uint32_t Count() const { return m_count; }
    void Clear();

    // Bucket by bucket, in each the newest entry first. The callback may remove
    // the entry that it is called for, and no other.
    void ForEach(void (*callback)(uintptr_t value, void* argument), void* argument);

    uint32_t BucketCount() const { return m_bucketCount; }

protected:
    struct Node {
        Node* next;
        uintptr_t key;
        uintptr_t value;
    };

    // A derived class that replaces these calls Clear in its own destructor.
    virtual Node* AllocNode(); // null when there is no memory
    virtual void FreeNode(Node* node);
    virtual uint32_t Hash(uintptr_t key);
    virtual bool Equals(uintptr_t a, uintptr_t b);

private:
    Node** AllocBuckets(uint32_t count, uint32_t flags);
    template <class T> void Store(T** slot, T* pointer);
    Node** FindLink(uintptr_t key);
    void Grow();

    Node** m_buckets = nullptr;
    uint32_t m_bucketCount;
    uint32_t m_count = 0;
    Collector* m_collector = nullptr;
    HashFunction m_hash = nullptr;
    EqualsFunction m_equals = nullptr;
};
