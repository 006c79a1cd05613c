#include "capture/camera/CameraManager.h"
#include "capture/FrameBuffer.h"
#include "capture/camera/CameraDevice.h"

#include <algorithm>
#include <cstring>

CameraManager::CameraManager(CameraDevice* device, int systemDevice)
    : systemDevice(systemDevice)
    , m_device(device)
{
    if (VideoCamera* const camera = OpenVideoCamera(systemDevice)) {
        m_name = GetVideoCameraName(camera);
        CloseVideoCamera(camera);
    }
}

CameraManager::~CameraManager()
{
    CloseVideoCamera(m_camera);
    delete m_device;
}

void CameraManager::Open()
{
    if (!m_camera)
        m_camera = OpenVideoCamera(systemDevice);
}

void CameraManager::Close()
{
    CloseVideoCamera(m_camera);
    m_camera = nullptr;
}

std::vector<CaptureFormat> CameraManager::ListFormats(const CaptureRequest&)
{
    VideoCamera* const camera = OpenVideoCamera(systemDevice);
    if (!camera)
        return {};
    const std::vector<CaptureFormat> formats = ListCaptureFormats(GetVideoCaptureFormats(camera));
    CloseVideoCamera(camera);
    return formats;
}

void CameraManager::Start(const CaptureFormat& format)
{
    m_size = { m_device->Width(), m_device->Height() };
    if (m_camera)
        StartVideoCamera(m_camera, format, OnSample, this);
}

void CameraManager::Stop()
{
    if (m_camera)
        StopVideoCamera(m_camera);
}

void CameraManager::OnSample(void* self, const VideoCaptureFrame& frame)
{
    CameraManager* const source = static_cast<CameraManager*>(self);
    source->m_sample = &frame;
    source->m_device->CaptureFrame();
    source->m_sample = nullptr;
}

// The centre of the picture.
bool CameraManager::CopyFrame(FrameBuffer& to)
{
    constexpr int kBytesPerPixel = 3;
    if (!m_sample)
        return false;
    const VideoCaptureFrame& from = *m_sample;
    const int width = std::min(m_size.width, from.width);
    const int height = std::min(m_size.height, from.height);
    if (width <= 0 || height <= 0 || !to.SetSize(width, height, kBytesPerPixel))
        return false;
    const uint8_t* const first = from.pixels + ptrdiff_t((from.height - height) / 2) * from.rowBytes
        + ptrdiff_t((from.width - width) / 2) * kBytesPerPixel;
    for (int row = 0; row < height; row++)
        memcpy(to.data + ptrdiff_t(row) * to.rowBytes, first + ptrdiff_t(row) * from.rowBytes,
            size_t(width) * kBytesPerPixel);
    return true;
}
