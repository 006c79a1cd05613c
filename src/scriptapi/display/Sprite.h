#pragma once

#include "scriptapi/display/DisplayObjectContainer.h"

class DrawingObject;
class SoundTransformObject;

// A container with a timeline below it: that of a library symbol, or an empty one.
class SpriteObject : public ContainerObject {
public:
    SpriteObject(ScriptVTable* vtable, VMObject* prototype);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMObject* get_graphics();
    void constructChildren(); // objects for what the timeline has placed; only clips play it
    bool get_buttonMode() { return m_flags & kButtonMode; }
    void set_buttonMode(bool on) { setMouseFlag(kButtonMode, on); }
    bool get_useHandCursor() { return sharedFlag("useHandCursor", true); }
    void set_useHandCursor(bool on) { setSharedFlag("useHandCursor", on); }
    SpriteObject* get_hitArea() { return m_hitArea; }
    void set_hitArea(SpriteObject* area);
    DisplayObject* get_dropTarget();
    void startDrag(bool lockCenter, RectangleObject* bounds);
    void stopDrag();
    void startTouchDrag(int32_t touchPointID, bool lockCenter, RectangleObject* bounds);
    void stopTouchDrag(int32_t touchPointID);
    VMObject* get_soundTransform();
    void set_soundTransform(SoundTransformObject* transform);

protected:
    bool isTabbedByDefault() const override { return m_flags & kButtonMode; }

private:
    CountedRef<DrawingObject> m_graphics; // made when asked for
    CountedRef<SpriteObject> m_hitArea;
};
