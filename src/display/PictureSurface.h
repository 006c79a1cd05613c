#pragma once

#include "raster/BitmapImage.h"

class BitmapSurface;
class StageCanvas;

// Pixels that a display node is drawn into, and the image by which fills show them. They grow
// with the content and shrink only when much of them lies idle.
class PictureSurface {
public:
    PictureSurface() = default;
    ~PictureSurface() { Free(); }
    PictureSurface(const PictureSurface&) = delete;
    PictureSurface& operator=(const PictureSurface&) = delete;

    // Makes room for content of that size. New pixels hold anything. False without memory.
    // While memory is short the pixels may go, unless they are being drawn or are to stay.
    bool Reserve(StageCanvas& display, int width, int height, int format, int flags, bool stays);
    void Free();

    BitmapSurface* Get() const { return m_surface; } // stays locked
    BitmapImage* GetImage() { return m_surface ? &m_image : nullptr; }
    bool TakeIsNew(); // since it was asked last

private:
    class Link;

    bool Suits(int width, int height, int format) const;

    BitmapSurface* m_surface = nullptr;
    BitmapImage m_image; // of the content alone
    bool m_isNew = false;
};
