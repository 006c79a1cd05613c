#pragma once

#include "scriptapi/display/DisplayObject.h"

// What the user can touch. Some of its switches lie at the node's object of the older
// script machine, where the player's rules for tabs and buttons read them.
class InteractiveObject : public DisplayObject {
public:
    using DisplayObject::DisplayObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    bool get_mouseEnabled() { return m_flags & kMouseEnabled; }
    void set_mouseEnabled(bool on) { setMouseFlag(kMouseEnabled, on); }
    bool get_doubleClickEnabled() { return m_flags & kDoubleClickEnabled; }
    void set_doubleClickEnabled(bool on) { setFlag(kDoubleClickEnabled, on); }
    bool get_tabEnabled() { return sharedFlag("tabEnabled", isTabbedByDefault()); }
    void set_tabEnabled(bool on);
    int32_t get_tabIndex();
    void set_tabIndex(int32_t index);
    Atom get_focusRect(); // null: as the stage says
    void set_focusRect(Atom value);
    EventDispatcherObject* get_contextMenu() { return m_contextMenu; }
    void set_contextMenu(EventDispatcherObject* menu) { m_contextMenu = menu; }
    VMObject* get_accessibilityImplementation() { return m_accessibilityImplementation; }
    void set_accessibilityImplementation(VMObject* value)
    {
        isTooSlowToAsk &= value == m_accessibilityImplementation;
        m_accessibilityImplementation = value;
    }
    RectangleObject* get_softKeyboardInputAreaOfInterest() { return m_softKeyboardArea; }
    void set_softKeyboardInputAreaOfInterest(RectangleObject* area);
    bool get_needsSoftKeyboard() { return m_flags & kNeedsSoftKeyboard; }
    virtual void set_needsSoftKeyboard(bool on) { setFlag(kNeedsSoftKeyboard, on); }
    bool requestSoftKeyboard();

    bool isTooSlowToAsk = false; // its accessibilityImplementation once took long, and then gave no answer

protected:
    virtual bool isTabbedByDefault() const { return false; }
    void setMouseFlag(uint32_t flag, bool on); // one that decides what is under the mouse
    bool sharedFlag(const char* name, bool fallback) const;
    void setSharedFlag(const char* name, bool on);

private:
    void noteMouseChange();

    CountedRef<EventDispatcherObject> m_contextMenu;
    CountedRef<VMObject> m_accessibilityImplementation;
    CountedRef<RectangleObject> m_softKeyboardArea;
};
