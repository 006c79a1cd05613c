#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The cameras of this machine.

struct VideoCamera;

struct VideoCaptureFormat {
    int width;
    int height;
    int framesPerSecond; // 0: the camera doesn't say
    // Other sizes that it can have; the largest is 0 when there are none
    int minWidth;
    int minHeight;
    int maxWidth;
    int maxHeight;
    int stepX;
    int stepY;
};

// Pixels of 24 bits, blue first, the bottom row first. A camera may give another size than
// it was asked for, and change it.
struct VideoCaptureFrame {
    const uint8_t* pixels;
    int width;
    int height;
    int rowBytes; // a multiple of 4
};

// What OpenVideoCamera takes, in a fixed order. Only devices that give pictures.
std::vector<int> ListVideoCameras();

VideoCamera* OpenVideoCamera(int device); // null: not there, or another program has it
void CloseVideoCamera(VideoCamera* camera);
std::string GetVideoCameraName(VideoCamera* camera); // UTF-8
std::vector<VideoCaptureFormat> GetVideoCaptureFormats(VideoCamera* camera);

// The camera's own thread calls onFrame until the camera is stopped, or vanishes.
bool StartVideoCamera(VideoCamera* camera, const VideoCaptureFormat& format,
    void (*onFrame)(void* user, const VideoCaptureFrame& frame), void* user);
bool IsVideoCameraRunning(const VideoCamera* camera); // false: it vanished, or was never started
// Afterwards onFrame isn't running and won't be called again, even when the device hangs.
void StopVideoCamera(VideoCamera* camera);
