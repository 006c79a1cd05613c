#pragma once

#include "capture/VideoEncoder.h"
#include "capture/camera/CameraDevice.h"
#include "scriptapi/events/EventDispatcher.h"

class CameraInstance;

// A camera of the player's. One that a script made by itself stands for none: it answers
// neutral values, and settings have no effect.
class CameraObject : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;

    void listenTo(CameraInstance* camera);              // and stand for it
    CameraInstance* camera() const { return m_camera; } // null: none

    double get_activityLevel();
    int32_t get_bandwidth() { return setting(&CameraSettings::bandwidth); }
    double get_currentFPS();
    double get_fps();
    int32_t get_height();
    int32_t get_index();
    int32_t get_keyFrameInterval() { return setting(&CameraSettings::keyFrameInterval); }
    bool get_loopback();
    int32_t get_motionLevel() { return setting(&CameraSettings::motionLevel); }
    int32_t get_motionTimeout() { return setting(&CameraSettings::motionTimeoutMs); }
    bool get_muted();
    String* get_name();
    String* get_position();
    int32_t get_quality() { return setting(&CameraSettings::quality); }
    int32_t get_width();

    void setKeyFrameInterval(int32_t frames);
    void setLoopback(bool isOn);
    void setMode(int32_t width, int32_t height, double fps, bool favorArea);
    void setMotionLevel(int32_t level, int32_t timeoutMs);
    void setQuality(int32_t bandwidth, int32_t quality);

    int32_t get_performance() { return setting(&CameraSettings::performance); }
    void set_performance(int32_t value) { set(&CameraSettings::performance, value); }
    int32_t get_autoKeyframeThreshold() { return setting(&CameraSettings::autoKeyFrameThreshold); }
    void set_autoKeyframeThreshold(int32_t value) { set(&CameraSettings::autoKeyFrameThreshold, value); }
    int32_t get_noiseSensitivity() { return setting(&CameraSettings::noiseSensitivity); }
    void set_noiseSensitivity(int32_t value) { set(&CameraSettings::noiseSensitivity, value); }
    int32_t get_sharpness() { return setting(&CameraSettings::sharpness); }
    void set_sharpness(int32_t value) { set(&CameraSettings::sharpness, value); }
    int32_t get_bestQuality() { return setting(&CameraSettings::bestQuality); }
    void set_bestQuality(int32_t value) { set(&CameraSettings::bestQuality, value); }
    int32_t get_worstQuality() { return setting(&CameraSettings::worstQuality); }
    void set_worstQuality(int32_t value) { set(&CameraSettings::worstQuality, value); }
    bool get_spatialResampling() { return setting(&CameraSettings::spatialResampling) != 0; }
    void set_spatialResampling(bool isOn) { set(&CameraSettings::spatialResampling, isOn); }

    void setClipOffsets(int32_t left, int32_t top, int32_t right, int32_t bottom);
    int32_t get_leftClip() { return clip(&CameraDevice::ClipOffsets::left); }
    int32_t get_topClip() { return clip(&CameraDevice::ClipOffsets::top); }
    int32_t get_rightClip() { return clip(&CameraDevice::ClipOffsets::right); }
    int32_t get_bottomClip() { return clip(&CameraDevice::ClipOffsets::bottom); }

protected:
    CameraDevice* deviceToChange() const; // null also while it is another site's to change

private:
    const CameraDevice* device() const;
    int32_t setting(int32_t CameraSettings::*field) const;
    void set(int32_t CameraSettings::*field, int32_t value);
    int32_t clip(int32_t CameraDevice::ClipOffsets::*side) const;

    CameraInstance* m_camera = nullptr; // lives as long as the player
};

class CameraClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    CameraObject* getCamera(String* name);
    void _scanHardware();
    String* nameAt(int32_t index);
    void requireCodec(String* codec);
};
