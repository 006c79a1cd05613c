#pragma once

#include "scriptapi/events/EventDispatcher.h"

class HostWindowInterface;
class PointObject;
class RectangleObject;
class StageObject;

// The program's window, for the stage's owner. Without a window its members answer 0, false,
// null or an empty object, and do nothing.
class WindowObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void setStage(StageObject* stage); // once

    // --- Natives

    StageObject* get_stage();
    String* get_title();
    void set_title(String* title);
    int32_t get_maxProgress();
    void set_maxProgress(int32_t value);
    int32_t get_progress();
    void set_progress(int32_t value);
    String* get_progressState();
    void set_progressState(String* state);
    void set_taskbarOverlayText(String* text);
    void set_URLToOpenOnClose(String* url);
    VMObject* get_bounds();
    void set_bounds(RectangleObject* bounds);
    String* get_displayState();
    bool dockWindow(bool dock, bool right, uint32_t width);
    void minimize();
    void maximize();
    void restore();
    void close();
    bool get_visible();
    void set_visible(bool visible);
    void startMove();
    void startResize(String* edges);
    void activate();
    VMObject* globalToScreen(PointObject* point);
    bool get_alwaysInFront();
    void set_alwaysInFront(bool inFront);
    bool get_transparent();
    void set_transparent(bool on);
    VMObject* get__minSize();
    void set__minSize(PointObject* size);

private:
    HostWindowInterface* hostWindow() const; // null without one

    CountedRef<StageObject> m_stage;
};
