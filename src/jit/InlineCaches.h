#pragma once

#include "jit/CodeBlockAllocator.h"

class Multiname;

// A place in the code that reads, writes or calls a property by name, and what the name meant in
// the type that came by last. The handler looks whether the type is still that one; if not, it
// binds anew.
struct PropertyCache : CacheRecord {
    uint32_t handler = 0;
    uint32_t target = 0;   // the slot's offset in the object, the method's environment, or the key of what was added
    uint32_t slotType = 0; // or the offset of the object's table
    const Multiname* name = nullptr; // that the block keeps
};

// A place that needs the global object with a definition. The key is the method's environment,
// which knows what is defined.
struct DefinitionCache : CacheRecord {
    int32_t epoch = 0; // of the definitions; the code compares it with the core's
    uint32_t global = 0;
    const Multiname* name = nullptr;
    uint32_t site = 0; // among those of the method
};

// Handlers that know nothing yet.
uint32_t GetPropertyMiss();  // Atom (cache, env, object)
uint32_t SetPropertyMiss();  // void (cache, env, object, value)
uint32_t CallPropertyMiss(); // Atom (cache, env, object, argc, argv); argv[0] is the object
