#pragma once

#include "VideoCapture.h"

#include <vector>

// One size and rate of a camera.
struct CaptureFormat : VideoCaptureFormat {
    bool isResized = false; // within the camera's range of sizes
};

struct PictureSize {
    int width;
    int height;
};

// What was asked for: sizes from 1 to 1920, rates from 0 to 60.
struct CaptureRequest {
    int width;
    int height;
    int framesPerSecond;
    bool favourArea; // size counts before the rate
};

// One of each size and rate, the last one first. What says no rate counts as 30 a second.
std::vector<CaptureFormat> ListCaptureFormats(const std::vector<VideoCaptureFormat>& formats);

// Null without formats.
const CaptureFormat* ChooseCaptureFormat(const std::vector<CaptureFormat>& formats, const CaptureRequest& request);

// The largest part of the format that has the shape of the request.
PictureSize FitToShape(const CaptureFormat& format, const CaptureRequest& request);

// The format in a size of its camera's that covers the wanted one, where it has others.
CaptureFormat NegotiateFormat(const CaptureFormat& format, int width, int height);
