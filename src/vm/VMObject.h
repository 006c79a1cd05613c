#pragma once

#include "vm/Ref.h"

#include <cstddef>

class ArrayObject;
class ClassClosure;
class CodeContext;
class DynamicPropertyTable;
class FunctionObject;
class Multiname;
class ScriptVTable;
class Toplevel;
class Traits;
class VMCore;
class WeakHandle;
struct SlotInfo;

// What an Atom can point to, boxed doubles excepted.
class ValueObject : public CountedGCObject {
public:
    virtual Atom toAtom() = 0;
};

// The base of every object that scripts see.
//
// Behind the C++ fields lie the slots that the class declares in script, each at
// the place that its Traits give, and, in dynamic objects, the table of properties
// that were added at run time. Subclasses override the virtual operations; the
// defaults here serve a plain object. All may raise script errors, which leave by
// longjmp.
class VMObject : public ValueObject {
public:
    VMObject(ScriptVTable* vtable, VMObject* delegate);
    VMObject(ScriptVTable* vtable, VMObject* delegate, uint32_t propertyCapacity);
    ~VMObject() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Atom toAtom() override { return Atom::Of(this); }
    virtual Atom getDescendants(const Multiname& name);
    // argv[0] is the receiver's place, here and in call and construct.
    virtual Atom callProperty(const Multiname& name, int argc, Atom* argv);

    virtual Atom getPropertyByName(Atom name);
    virtual void setPropertyByName(Atom name, Atom value);
    virtual bool deletePropertyByName(Atom name);
    virtual bool hasPropertyByName(Atom name); // own properties only
    virtual bool isNameEnumerable(Atom name);
    virtual void setNameEnumerable(Atom name, bool enumerable);

    virtual Atom getPropertyByMultiname(const Multiname& name);
    virtual void setPropertyByMultiname(const Multiname& name, Atom value);
    virtual bool deletePropertyByMultiname(const Multiname& name);
    virtual bool hasPropertyByMultiname(const Multiname& name);

    virtual Atom getPropertyByIndex(uint32_t index);
    virtual void setPropertyByIndex(uint32_t index, Atom value);
    virtual bool deletePropertyByIndex(uint32_t index);
    virtual bool hasPropertyByIndex(uint32_t index);

    virtual Atom toPrimitive(); // prefers a number
    virtual String* convertToString();
    virtual Atom call(int argc, Atom* argv);
    virtual Atom construct(int argc, Atom* argv);

    // Enumeration indexes count from 1; nextIndex(0) begins and 0 ends.
    virtual Atom nameAtIndex(int index);
    virtual Atom valueAtIndex(int index);
    virtual int nextIndex(int index);

    virtual Atom applyTypeArguments(int argc, Atom* argv);
    virtual FunctionObject* asFunctionObject() { return nullptr; }
    virtual String* toObjectString(); // "[object Name]"
    virtual CodeContext* getFunctionCodeContext() { return nullptr; }
    virtual ArrayObject* asArrayObject() { return nullptr; }
    virtual uint32_t getLength();
    virtual void setLength(uint32_t length);
    virtual ClassClosure* asClassClosure() { return nullptr; }
    virtual bool findOwnProperty(Atom name, Atom& value);
    // A class, a function or a prototype: what is put there reaches every object of its
    // site. From now on only code of that site changes it, others get PropertyNotCreatable.
    virtual void guard() { countWord |= kGuarded; }
    bool isGuarded() const { return countWord & kGuarded; }
    // Of what scripts have put into it, and of other objects. It makes nothing and runs no script: memory has run out.
    virtual void letGo();

    ScriptVTable* vtable() const { return m_vtable; }
    VMObject* delegate() const { return m_delegate; } // the prototype; reads go on there
    void setDelegate(VMObject* delegate) { m_delegate = delegate; }
    // Of the movie that has asked for it, as Toplevel::getAsker told; null of most classes with native code.
    virtual WeakHandle* asker() const { return nullptr; }
    Traits* traits() const;
    Toplevel* toplevel() const;
    VMCore* core() const;

    // Declared slots. Storing converts to the slot's type, or raises WrongType.
    Atom getSlotAtom(uint32_t index);
    VMObject* getSlotObject(uint32_t index); // null when it holds none
    void setSlotAtom(uint32_t index, Atom value);
    Atom readSlot(const SlotInfo& slot);
    void writeSlot(SlotInfo slot, Atom value);

    // Of dynamic objects only.
    DynamicPropertyTable& dynamicTable();
    void createDynamicTable(uint32_t capacity);

    // Looks for a property that was added to the object or to one of its prototypes.
    static bool findInherited(VMObject* object, Atom name, Atom& value);
    // Looks only at the prototypes; raises PropertyNotFound when none has the name.
    Atom searchDelegates(Atom name);
    [[noreturn]] void throwCannotCreate(Atom name); // PropertyNotCreatable
    void checkGuard(Atom name)                      // before each change
    {
        if (isGuarded()) [[unlikely]]
            askGuard(name);
    }

    static constexpr size_t vtableOffset();

private:
    static constexpr uint32_t kGuarded = 0x10000000; // a bit that counting references leaves alone

    Atom primitiveFrom(String* first, String* second);
    void askGuard(Atom name);

    TracedRef<ScriptVTable> m_vtable;
    CountedRef<VMObject> m_delegate;
};

constexpr size_t VMObject::vtableOffset()
{
    return offsetof(VMObject, m_vtable);
}
