#pragma once

#include "scriptapi/display/DisplayObjectContainer.h"

class DrawingObject;

// A container with a timeline below it: that of a library symbol, or an empty one.
class SpriteObject : public ContainerObject {
public:
    SpriteObject(ScriptVTable* vtable, VMObject* prototype);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMObject* get_graphics();
    void constructChildren(); // objects for what the timeline has placed
    bool get_buttonMode() { return m_flags & kButtonMode; }
    void set_buttonMode(bool on) { setMouseFlag(kButtonMode, on); }

private:
    CountedRef<DrawingObject> m_graphics; // made when asked for
};
