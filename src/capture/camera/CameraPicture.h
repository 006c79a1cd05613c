#pragma once

#include "memory/FixedSizeHeap.h"
#include "player/CoreHooks.h"

class CameraDevice;

// The newest frame of a camera, for the nodes that show it. Counted; main thread.
class CameraPicture final : public VideoHooks, public FixedObject {
public:
    explicit CameraPicture(CameraDevice* device)
        : m_device(device)
    {
    }

    void SetDevice(CameraDevice* device) { m_device = device; } // null: the last frame stays

    void AddRef() override { m_references++; }
    void Release() override;
    bool UpdateBitmap(BitmapImage* image) override;

private:
    CameraDevice* m_device;
    int m_references = 1;
};
