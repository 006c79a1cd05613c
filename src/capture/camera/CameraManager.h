#pragma once

#include "capture/camera/CaptureFormat.h"
#include "memory/FixedSizeHeap.h"

#include <string>
#include <vector>

class CameraDevice;
struct FrameBuffer;

// What makes a camera's pictures: here a device of the machine. Screen sharing derives from
// it and puts its own pictures in their place.
//
// Main thread, under the device's lock, except CopyFrame.
class CameraManager : public FixedObject {
public:
    enum Mode { kDevice, kScreen, kStage };

    // It owns the camera, and feeds it.
    CameraManager(CameraDevice* device, int systemDevice);
    virtual ~CameraManager();
    CameraManager(const CameraManager&) = delete;
    CameraManager& operator=(const CameraManager&) = delete;

    int virtualMode = kDevice;
    int systemDevice; // its number may be another when it is plugged in again
    CameraDevice* Device() const { return m_device; }
    const std::string& Name() const { return m_name; }

    bool IsRunning() const { return m_camera && IsVideoCameraRunning(m_camera); } // of a device of the machine

    virtual void OnAttached() { }
    virtual void Open();
    virtual void Close();
    virtual void Start(const CaptureFormat& format);
    virtual void Stop();
    virtual std::vector<CaptureFormat> ListFormats(const CaptureRequest& request);
    // On the source's thread, within CameraDevice::CaptureFrame.
    virtual bool CopyFrame(FrameBuffer& to);

protected:
    std::string m_name; // UTF-8

private:
    static void OnSample(void* self, const VideoCaptureFrame& frame);

    CameraDevice* const m_device;
    VideoCamera* m_camera = nullptr;
    const VideoCaptureFrame* m_sample = nullptr; // while it is delivered
    PictureSize m_size {};                       // that the running capture gives
};
