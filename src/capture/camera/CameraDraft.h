#pragma once

#include "capture/camera/CameraDevice.h"

// What scripts set on a camera before the user allows it: they read it here, and it counts from then on. Others may use
// the camera meanwhile, so only what was changed does.
class CameraDraft : public FixedObject {
public:
    explicit CameraDraft(const CameraDevice& camera);

    void ApplyTo(CameraDevice& camera) const;

    CameraDevice device; // never opens

private:
    const CameraSettings m_before;
    const CameraDevice::ClipOffsets m_clipBefore;
    const int m_modeBefore;
};
