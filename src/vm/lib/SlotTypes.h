#pragma once

#include "vm/Ref.h"

class Namespace;
class String;

// The fields of the generated structs that hold what a class declares in script:
// int32_t, uint32_t, double, and these. CountedRef and AtomSlot are those with pointers.

class BoolSlot {
public:
    BoolSlot(bool value = false)
        : m_word(value)
    {
    }
    operator bool() const { return m_word; }

private:
    uint32_t m_word;
};

template <class T> using ObjectSlot = CountedRef<T>;
using StringSlot = CountedRef<String>;
using NamespaceSlot = CountedRef<Namespace>;
