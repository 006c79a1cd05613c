#pragma once

#include "vm/Atom.h"

class String;
class Traits;
class VMObject;

// What scripts learn about the types of values. The functions are natives: the first
// argument is the global object whose script calls.
class DescribeTypeClass {
public:
    // What a description holds; scripts have the same constants.
    enum Flags : uint32_t {
        kHideNamespacedMethods = 1, // members whose namespace a base uses, too
        kIncludeBases = 2,
        kIncludeInterfaces = 4,
        kIncludeVariables = 8,
        kIncludeAccessors = 16,
        kIncludeMethods = 32,
        kIncludeMetadata = 64,
        kIncludeConstructor = 128,
        kIncludeTraits = 256,
        kUseInstanceTraits = 512, // of a class: what its instances have
        kHideObject = 1024,       // leaves out what every object has
    };

    // A tree of plain objects; null for a value without such a type.
    static Atom describeTypeJSON(VMObject* global, Atom value, uint32_t flags);
    static String* getQualifiedClassName(VMObject* global, Atom value);
    static String* getQualifiedSuperclassName(VMObject* global, Atom value); // null for Object and its subclasses
};
