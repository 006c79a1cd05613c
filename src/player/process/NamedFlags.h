#pragma once

#include "memory/ChainHashTable.h"

// Booleans by name. The table keeps copies of the names.
class NamedFlags : public ChainHashTable {
public:
    NamedFlags()
        : ChainHashTable(15)
    {
    }
    ~NamedFlags() override { Clear(); }

    void Set(const char* name, bool value);
    bool Get(const char* name, bool& value); // false: not known

protected:
    void FreeNode(Node* node) override;
    uint32_t Hash(uintptr_t key) override;
    bool Equals(uintptr_t a, uintptr_t b) override;
};
