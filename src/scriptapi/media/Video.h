#pragma once

#include "scriptapi/display/DisplayObject.h"

class NetStream;
class NetStreamObject;

// Shows the pictures of a stream.
class VideoObject final : public DisplayObject {
public:
    using DisplayObject::DisplayObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void ctor(int width, int height);
    void attachNetStream(NetStreamObject* netStream);
    void clear();
    int get_deblocking();
    void set_deblocking(int value);
    bool get_smoothing();
    void set_smoothing(bool on);
    int get_videoWidth();
    int get_videoHeight();

private:
    NetStream* shownStream() const;
    void setFlags(int mask, int value);

    CountedRef<NetStreamObject> m_source;
};
