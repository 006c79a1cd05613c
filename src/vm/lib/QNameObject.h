#pragma once

#include "vm/Multiname.h"
#include "vm/VMObject.h"

// A name as a script value. A null name is the any-name, "*" in script.
class QNameObject final : public VMObject {
public:
    QNameObject(ScriptVTable* vtable, VMObject* delegate); // the empty name in no namespace
    static QNameObject* create(Toplevel* toplevel, const Multiname& name);
    static QNameObject* create(Toplevel* toplevel, Namespace* ns, Atom nameValue, bool isAttribute);
    // In the default XML namespace; a QName is copied.
    static QNameObject* create(Toplevel* toplevel, Atom nameValue, bool isAttribute);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    static QNameObject* fromAtom(Atom value) // null for any other value
    {
        return value.isObjectOfBuiltinType(BuiltinType::QName) ? static_cast<QNameObject*>(value.object()) : nullptr;
    }

    String* get_localName() const;
    String* uri() const; // null for any namespace, "" for several
    Atom get_uri() const { return uri() ? Atom::Of(uri()) : kNullAtom; }
    Multiname multiname() const { return m_name; }
    bool isAttribute() const { return multiname().isAttribute(); }
    bool equals(const QNameObject* other) const;

    int nextIndex(int index) override;
    Atom nameAtIndex(int index) override;
    Atom valueAtIndex(int index) override;

private:
    MultinameField m_name;
};
