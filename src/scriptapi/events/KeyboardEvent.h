#pragma once

#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "scriptapi/events/Event.h"

class KeyboardEventObject : public PlayerEventObject {
public:
    using PlayerEventObject::PlayerEventObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override
    {
        collector->TraceObject(previous);
        return PlayerEventObject::gcTrace(collector, cursor);
    }

    uint32_t get_charCode() { return m_charCode; }
    void set_charCode(uint32_t value) { m_charCode = value; }
    bool get_ctrlKey() { return m_ctrlKey; }
    void set_ctrlKey(bool value) { m_ctrlKey = value; }
    bool get_altKey() { return m_altKey; }
    void set_altKey(bool value) { m_altKey = value; }
    bool get_shiftKey() { return m_shiftKey; }
    void set_shiftKey(bool value) { m_shiftKey = value; }
    void updateAfterEvent() { player()->frames.renderAfterEvent = true; }

    // Of the same key, sent farther inside. This one is for those who could hear nothing of that.
    CountedRef<KeyboardEventObject> previous;

private:
    uint32_t m_charCode = 0;
    bool m_ctrlKey = false;
    bool m_altKey = false;
    bool m_shiftKey = false;
};
