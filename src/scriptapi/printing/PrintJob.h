#pragma once

#include "player/PrintJob.h"
#include "scriptapi/events/EventDispatcher.h"

class RectangleObject;
class SpriteObject;

class PrintJobObject final : public EventDispatcherObject {
public:
    PrintJobObject(ScriptVTable* vtable, VMObject* prototype);

    bool start();
    void send();
    int32_t get_paperHeight() { return job() ? job()->PaperHeight() : 0; }
    int32_t get_paperWidth() { return job() ? job()->PaperWidth() : 0; }
    int32_t get_pageHeight() { return job() ? job()->PageHeight() : 0; }
    int32_t get_pageWidth() { return job() ? job()->PageWidth() : 0; }
    String* get_orientation();
    bool add(SpriteObject* sprite, RectangleObject* area, bool asBitmap, int32_t frame);

private:
    PrintJob* job() { return PrintJob::Of(*player(), this); } // null once it has ended
};
