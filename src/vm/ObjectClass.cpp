#include "vm/ObjectClass.h"

#include "vm/MethodEnvironment.h"
#include "vm/Multiname.h"
#include "vm/ScriptVTable.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/abc/TraitsBindings.h"

ObjectClass::ObjectClass(ScriptVTable* classVTable)
    : ClassClosure(classVTable, createPlainInstance)
{
    toplevel()->setObjectClass(this);
    set_prototype(createPlainInstance(this)); // without a prototype of its own
}

static bool IsGiven(int argc, const Atom* argv)
{
    return argc > 0 && !argv[1].isNullOrUndefined();
}

Atom ObjectClass::construct(int argc, Atom* argv)
{
    return IsGiven(argc, argv) ? argv[1] : Atom::Of(toplevel()->newPlainObject());
}

Atom ObjectClass::call(int argc, Atom* argv)
{
    return construct(argc, argv);
}

void ObjectClass::linkPrototypes(ClassClosure* functionClass)
{
    toplevel()->builtinScript()->global()->setDelegate(prototype());
    setDelegate(functionClass->prototype());
}

// --- Natives

static bool HasDeclared(VMCore* core, Traits* type, String* name)
{
    return type->bindings()->findBinding(name, core->currentPublicNamespace()) != 0;
}

bool ObjectClass::_hasOwnProperty(Atom value, String* name)
{
    VMCore* const core = this->core();
    if (value.isNullOrUndefined())
        return false;
    name = core->internString(name ? name : core->strings.null);
    return HasDeclared(core, toplevel()->toTraits(value), name)
        || (value.isObject() && value.object()->hasPropertyByName(Atom::Of(name)));
}

bool ObjectClass::_propertyIsEnumerable(Atom value, String* name)
{
    VMCore* const core = this->core();
    name = core->internString(name ? name : core->strings.null);
    if (value.isObject())
        return value.object()->isNameEnumerable(Atom::Of(name));
    return value.isNamespace() && (name == core->strings.uri || name == core->strings.prefix);
}

void ObjectClass::_setPropertyIsEnumerable(Atom value, String* name, bool enumerable)
{
    VMCore* const core = this->core();
    name = core->internString(name ? name : core->strings.null);
    if (!value.isObject())
        toplevel()->throwReferenceErrorForName(ScriptError::PropertyNotCreatable, name);
    value.object()->setNameEnumerable(Atom::Of(name), enumerable);
}

bool ObjectClass::_isPrototypeOf(Atom prototype, Atom value)
{
    if (value.isNullOrUndefined())
        return false;
    for (VMObject* object = toplevel()->toPrototype(value); object; object = object->delegate()) {
        if (Atom::Of(object) == prototype)
            return true;
    }
    return false;
}

String* ObjectClass::_toString(Atom value)
{
    if (value.isObject())
        return value.object()->toObjectString();
    VMCore* const core = this->core();
    String* const begin
        = core->concatStrings(core->newStaticStringLatin1("[object "), toplevel()->toTraits(value)->name);
    return core->concatStrings(begin, core->newStaticStringLatin1("]"));
}
