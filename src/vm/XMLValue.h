#pragma once

#include "vm/SlotKind.h"
#include "vm/VMObject.h"

// What the machine itself asks of XML and XMLList objects.
class XMLValue : public VMObject {
public:
    using VMObject::VMObject;

    static XMLValue* fromAtom(Atom value) // null for any other value
    {
        return value.isObjectOfBuiltinTypes(TypeBits(BuiltinType::XML, BuiltinType::XMLList))
            ? static_cast<XMLValue*>(value.object())
            : nullptr;
    }

    virtual bool equalsValue(Atom other) = 0; // as == does
    // As === does: handles on one node are the same.
    virtual bool isSameValue(XMLValue* other) { return this == other; }
    virtual bool hasSimpleContent() = 0; // no elements inside
    virtual String* toXMLString() = 0;
};
