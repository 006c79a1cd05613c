#include "capture/camera/CameraDraft.h"

CameraDraft::CameraDraft(const CameraDevice& camera)
    : device(camera.index)
    , m_before(camera.settings)
    , m_clipBefore(camera.clipOffsets)
    , m_modeBefore(device.ModeVersion())
{
    device.Imitate(camera);
}

void CameraDraft::ApplyTo(CameraDevice& camera) const
{
    static constexpr int32_t CameraSettings::*kNumbers[]
        = { &CameraSettings::keyFrameInterval, &CameraSettings::bandwidth, &CameraSettings::motionLevel,
              &CameraSettings::motionTimeoutMs, &CameraSettings::quality, &CameraSettings::zlibLevel,
              &CameraSettings::blockLimit, &CameraSettings::colourDepth, &CameraSettings::prime,
              &CameraSettings::shortDiffs, &CameraSettings::cursorCapture, &CameraSettings::performance,
              &CameraSettings::autoKeyFrameThreshold, &CameraSettings::noiseSensitivity, &CameraSettings::sharpness,
              &CameraSettings::bestQuality, &CameraSettings::worstQuality, &CameraSettings::spatialResampling };
    if (device.ModeVersion() != m_modeBefore)
        camera.CopyMode(device);
    const LockGuard guard(camera.lock);
    const auto take = [&](auto CameraSettings::*field) {
        if (device.settings.*field != m_before.*field)
            camera.settings.*field = device.settings.*field;
    };
    for (const auto field : kNumbers)
        take(field);
    take(&CameraSettings::loopback);
    take(&CameraSettings::codecId);
    if (device.clipOffsets != m_clipBefore)
        camera.clipOffsets = device.clipOffsets;
}
