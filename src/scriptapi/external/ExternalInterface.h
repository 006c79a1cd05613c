#pragma once

#include "scriptapi/PlayerObjects.h"

class ArrayObject;

class ExternalInterfaceClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    void _initJS();
    String* _evalJS(String* expression);
    String* _callOut(String* request);
    void _addCallback(String* name, FunctionObject* closure, bool isRemoval);
    ArrayObject* _getPropNames(Atom object); // of what is written with it

private:
    void requirePermission(); // MayNotScriptContainer
    String* evaluate(String* text);
};
