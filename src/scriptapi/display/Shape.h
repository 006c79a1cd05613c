#pragma once

#include "scriptapi/display/DisplayObject.h"

class DrawingObject;

// A drawing without children.
class ShapeObject final : public DisplayObject {
public:
    ShapeObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMObject* get_graphics();

private:
    CountedRef<DrawingObject> m_graphics; // made when asked for
};

// The objects of timelines that scripts can't make.
template <class Base> class PlacedObject : public Base {
public:
    using Base::Base;

    static void checkConstruct(ClassClosure* cls) // ClassNotConstructible
    {
        if (!static_cast<ScriptVmHost*>(cls->core())->nodeUnderConstruction)
            ClassClosure::constructNotAllowed(cls);
    }
};

class MorphShapeObject final : public PlacedObject<DisplayObject> {
public:
    using PlacedObject::PlacedObject;
};
