#pragma once

#include "memory/PointerHashMap.h"

#include <memory>
#include <vector>

class SObject;

// Which child of a node has which number. Among ten thousand it takes a hundred steps to find one, also right after
// others have changed places. Only children that are linked are in it, so it keeps none alive.
class ChildOrder {
public:
    explicit ChildOrder(SObject* firstChild);
    ~ChildOrder();
    ChildOrder(const ChildOrder&) = delete;
    ChildOrder& operator=(const ChildOrder&) = delete;

    void Add(SObject* child); // that is linked already
    void Drop(SObject* child);

    SObject* At(int index) const; // that exists
    int IndexOf(const SObject* child) const;

private:
    // Neighbours. Blocks keep their numbers when others come between them.
    struct Block {
        uint32_t number;
        std::vector<SObject*> children;
    };

    size_t PlaceOf(const SObject* child) const; // of its block
    void Append(SObject* child);
    void Split(size_t place);

    std::vector<std::unique_ptr<Block>> m_blocks; // in order; none is empty
    PointerHashMap m_numbers = {};                // of the blocks that the children are in
    uint32_t m_lastNumber = 0;
};
