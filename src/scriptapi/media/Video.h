#pragma once

#include "scriptapi/display/DisplayObject.h"

class CameraObject;
class NetStream;
class NetStreamObject;

// Shows the pictures of a stream or of a camera.
class VideoObject final : public DisplayObject {
public:
    using DisplayObject::DisplayObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void ctor(int width, int height);
    void attachNetStream(NetStreamObject* netStream);
    void attachCamera(CameraObject* camera);
    void clear();
    int get_deblocking();
    void set_deblocking(int value);
    bool get_smoothing();
    void set_smoothing(bool on);
    int get_videoWidth();
    int get_videoHeight();

    void tellRenderState(const char* decoder); // that makes its pictures

private:
    NetStream* shownStream() const;

    CountedRef<VMObject> m_source;
};
