#pragma once

#include "vm/ClassClosure.h"

class MethodEnvironment;

// A function as a value. Like a class it can construct, with a prototype.
class FunctionObject : public ClassClosure {
public:
    FunctionObject(ScriptVTable* vtable, VMObject* delegate, MethodEnvironment* method);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Atom call(int argc, Atom* argv) override;
    Atom construct(int argc, Atom* argv) override;
    FunctionObject* asFunctionObject() override { return this; }
    ClassClosure* asClassClosure() override { return nullptr; }
    String* toObjectString() override; // "[object Function-12]"
    CodeContext* getFunctionCodeContext() override;
    // What the function sees as its receiver: the global object for null and undefined.
    virtual Atom get_coerced_receiver(Atom receiver);
    virtual CodeContext* binder() const { return nullptr; } // that calls run for; null: for the caller

    // Natives
    Atom call(Atom receiver, const Atom* arguments, int count);
    Atom apply(Atom receiver, Atom arguments);
    Atom get_prototype() { return ClassClosure::get_prototype(); }
    void set_prototype(Atom prototype); // or PrototypeIsNoObject
    int32_t get_length();               // the number of parameters

    MethodEnvironment* method() const { return m_method; }

    static constexpr size_t methodOffset(); // for compiled code

private:
    TracedRef<MethodEnvironment> m_method;
};

constexpr size_t FunctionObject::methodOffset()
{
    return offsetof(FunctionObject, m_method);
}

class FunctionClass final : public ClassClosure {
public:
    explicit FunctionClass(ScriptVTable* classVTable);

    Atom construct(int argc, Atom* argv) override; // an empty function; FunctionFromText with arguments

    FunctionObject* newFunction(MethodEnvironment* method); // which it then owns
    VMObject* newEmptyFunction();
};

// A method taken off its object: called, it still runs on that object. A built-in one also runs
// with the rights of the content that took it, else what a guest hands to others would work with
// theirs.
class MethodClosure : public FunctionObject {
public:
    MethodClosure(
        ScriptVTable* vtable, VMObject* delegate, MethodEnvironment* method, Atom receiver, CodeContext* binder);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Atom call(int argc, Atom* argv) override;
    Atom construct(int argc, Atom* argv) override; // MethodNotConstructible
    CodeContext* getFunctionCodeContext() override;
    CodeContext* binder() const override { return m_binder; }
    Atom get_coerced_receiver(Atom) override { return receiver(); }

    Atom receiver() const { return m_receiver; }

private:
    AtomSlot m_receiver;
    TracedRef<CodeContext> m_binder;
};

class MethodClosureClass final : public ClassClosure {
public:
    explicit MethodClosureClass(ScriptVTable* classVTable);

    // The same one as long as it lives; of a built-in method each site has its own.
    MethodClosure* closureOf(MethodEnvironment* method, Atom receiver);
    MethodClosure* closureOf(MethodEnvironment* method, Atom receiver, CodeContext* binder);
};
