#pragma once

#include "media/video/StereoFilm.h"
#include "raster/BitmapImage.h"
#include "scriptapi/events/EventDispatcher.h"
#include "swf/Geometry.h"

class NetStreamObject;
class PointObject;
class RectangleObject;
class StageObject;
class StreamPicture;
struct StagePicture;

// One of the places for films below a stage.
class StageVideoObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void setStage(StageObject* stage, int) { m_stage = stage; } // once
    void takePicture();                                         // the stream's newest; runs no script
    void service();                                             // in every frame; may run script
    bool getPicture(StagePicture& out);                         // false: none is shown
    void endFilmOf(const ScriptThread* movie);                  // if that has made the stream

    // --- Natives

    void attachNetStream(NetStreamObject* netStream);
    VMObject* get_viewPort();
    void set_viewPort(RectangleObject* rect);
    VMObject* get_pan();
    void set_pan(PointObject* point);
    VMObject* get_zoom();
    void set_zoom(PointObject* point);
    int32_t get_depth() { return m_depth; }
    void set_depth(int32_t depth);
    int32_t get_videoWidth();
    int32_t get_videoHeight();
    bool hasColorSpace(int32_t index);

private:
    struct Pair {
        double x;
        double y;
    };

    [[noreturn]] void refuse(ScriptError id);
    void setPair(Pair& pair, PointObject* point, const char* parameter, double lowest, double highest);
    StreamPicture* picture() const; // null without a stream
    IntRect placeInWindow() const;
    const BitmapImage& visiblePicture() const; // with its views mixed
    void crop();

    CountedRef<StageObject> m_stage;
    CountedRef<NetStreamObject> m_source;
    Pair m_corner = {};
    Pair m_size = {};
    Pair m_pan = {};
    Pair m_zoom = { 1, 1 };
    int32_t m_depth = 0;
    BitmapImage m_image;                  // the stream's picture
    BitmapImage m_mixed;                  // of two views
    std::unique_ptr<StereoFilm> m_stereo; // while a film has two
    BitmapImage m_shown;                  // the part of it that is seen
    IntRect m_place;                      // where it was painted last, in pixels of the window
    int m_serial = 0;                     // of the picture
    int m_version = 0;                    // of what is seen of it
    bool m_hasPicture = false;
    IntPoint m_knownSize; // of the picture, as scripts have heard
    bool m_isChanged = false;
};
