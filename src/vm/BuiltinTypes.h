#pragma once

#include "vm/SlotKind.h"

class AbcPool;
class Traits;

// The types of the built-in block that the machine tests by identity.
class BuiltinTypes {
public:
    enum ClassType {
        kObjectClass,
        kClassClass,
        kMathClass,
        kIntClass,
        kUintClass,
        kNumberClass,
        kStringClass,
        kBooleanClass,
        kVectorClass,
        kClassTypes,
    };

    Traits* operator[](BuiltinType type) const { return m_types[uint32_t(type)]; } // null before the block is read
    Traits* classType(ClassType type) const { return m_classTypes[type]; }         // of the class objects

    // Called by the reader of the built-in block: when Object appears, after the
    // instances, after the classes.
    void setObject(Traits* object);
    void initInstanceTypes(AbcPool* pool);
    void initClassTypes(AbcPool* pool);

private:
    Traits* m_types[uint32_t(BuiltinType::None)] = {};
    Traits* m_classTypes[kClassTypes] = {};
};
