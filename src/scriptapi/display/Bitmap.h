#pragma once

#include "scriptapi/display/DisplayObject.h"

class BitmapDataLink;
class BitmapDataObject;

// Shows a BitmapData.
class ShownBitmapObject final : public DisplayObject {
public:
    ShownBitmapObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void ctor(BitmapDataObject* bitmapData, String* pixelSnapping, bool smoothing);
    VMObject* get_bitmapData();
    void set_bitmapData(BitmapDataObject* bitmapData);
    String* get_pixelSnapping();
    void set_pixelSnapping(String* snapping);
    bool get_smoothing();
    void set_smoothing(bool on);

private:
    BitmapDataLink* link() const; // null without a node
    void takeCharacter();

    CountedRef<BitmapDataObject> m_bitmapData;
};
