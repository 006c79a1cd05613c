#pragma once

#include "scriptapi/display/DisplayObject.h"

// What the user can touch.
class InteractiveObject : public DisplayObject {
public:
    using DisplayObject::DisplayObject;

    bool get_mouseEnabled() { return m_flags & kMouseEnabled; }
    void set_mouseEnabled(bool on) { setMouseFlag(kMouseEnabled, on); }
    bool get_doubleClickEnabled() { return m_flags & kDoubleClickEnabled; }
    void set_doubleClickEnabled(bool on) { setFlag(kDoubleClickEnabled, on); }

protected:
    void setMouseFlag(uint32_t flag, bool on); // one that decides what is under the mouse
};
