#pragma once

#include <cstddef>
#include <cstdint>

// Value words, argument slots and generated code hold addresses in 32 bits.
// That works because heaps, code memory, stacks and the program itself lie below
// 4 GB. ToWord and FromWord are the only ways between such a word and a pointer;
// memory from malloc or a standard container and addresses in shared libraries
// never become words.

// Prints "Inconsistent heap state: " and the reason, then ends the process.
[[noreturn]] void HeapCheckFailed(const char* reason);

// An object or a function as a word; an address above 4 GB ends the process.
template <class T> inline uint32_t ToWord(T* pointer)
{
    const uintptr_t address = reinterpret_cast<uintptr_t>(pointer);
    if (address >> 32) [[unlikely]]
        HeapCheckFailed("Address above 4 GB");
    return uint32_t(address);
}

inline uint32_t ToWord(std::nullptr_t)
{
    return 0;
}

template <class T> inline T* FromWord(uint32_t word)
{
    return reinterpret_cast<T*>(uintptr_t(word));
}
