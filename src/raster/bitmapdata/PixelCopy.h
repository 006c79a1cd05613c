#pragma once

#include "swf/Geometry.h"

#include <cstdint>

class BitmapImage;
class BitmapSurface;

// What pixels are copied from: a surface, or the image of a character, which is decoded and
// held for as long as this lives. Images have 32 bits a pixel.
struct PixelTarget {
    explicit PixelTarget(BitmapSurface* surface);
    explicit PixelTarget(BitmapImage* image);
    ~PixelTarget();
    PixelTarget(const PixelTarget&) = delete;
    PixelTarget& operator=(const PixelTarget&) = delete;

    bool IsValid() const;
    bool Lock(const IntRect& rect) const;
    void Unlock() const;
    const uint8_t* GetAddress(int x, int y, int& rowStep) const; // while it is locked

    int width = 0;
    int height = 0;
    int format; // a SurfaceFormat
    BitmapSurface* surface = nullptr;
    BitmapImage* image = nullptr;
};

// Clips two rectangles of the same size, each to its own picture, and cuts from either what
// the other loses. False when nothing is left.
bool ClipCopyRects(int width, int height, const BitmapSurface& second, IntRect& rect, IntRect& secondRect);
bool ClipCopyRects(int width, int height, int secondWidth, int secondHeight, IntRect& rect, IntRect& secondRect);

// Scales each pixel by the alpha of another one. Out may be the pixels themselves.
void ScaleSpanByAlpha(const uint32_t* pixels, const uint32_t* alphas, uint32_t* out, int count);
void ScaleSpanByAlphaPlain(const uint32_t* pixels, const uint32_t* alphas, uint32_t* out, int count);

// Moves the content; what it leaves behind stays as it is.
void SurfaceScroll(BitmapSurface* surface, int dx, int dy);
