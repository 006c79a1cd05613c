#pragma once

#include "Player/slots/display.h"
#include "scriptapi/display/DisplayObjectContainer.h"

// The root of a display, and what its window shows.
class StageObject : public ContainerObject {
public:
    using ContainerObject::ContainerObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    DisplayContext* display() const { return m_display; }
    void setDisplay(DisplayContext* display) { m_display = display; } // once; null when it goes

    // SecurityError 2070 when the running code may not act for the stage's owner.
    void requireOwnerPermissions();
    static void checkOwner(DisplayObject* object); // the same if it is a stage

    void invalidate(); // "render" comes before the next picture
    bool hasInvalidations() const { return m_invalidations.Count() > 0; }
    void dispatchRender();

    double get_frameRate();
    void set_frameRate(double rate);
    int32_t get_stageWidth();
    int32_t get_stageHeight();

private:
    DisplayContext* m_display = nullptr;
    TracedList<SecurityContext> m_invalidations; // who asked for "render"
};
