#pragma once

#include "HarmlessBases.h"
#include "raster/SurfaceHooks.h"

struct IntRect;

HARMLESS_BASES_BEGIN

// How a stage comes into its window.
enum WindowMode : int { kAutoMode, kCpuMode, kGpuMode, kDirectMode, kWindowlessMode, kTransparentMode };

// What shows one stage in a window.
class StageHostHooks : public SurfaceHooks {
public:
    virtual void Destroy() { } // its stage goes; the base belongs to its maker

    virtual void RenderFrame() { }
    virtual bool IsPictureWhole() const { return true; } // false: painting was given up, and begins again
    virtual bool UpdateButtons(int x, int y, bool down, bool render = true) { return false; }
    virtual void GetViewRect(IntRect& out) { }
    virtual void GetStageScreenSize(int& width, int& height) { }
    // False when empty. Code that paints over the stage would call it.
    virtual bool GetDirtyClipRect(IntRect& out) { return false; }
    virtual bool IsFullScreen() { return false; }
    virtual int GetWindowMode() { return kAutoMode; }
    virtual void SetWindowMode(int mode) { }
    virtual void DestroyPresenter() { }
    virtual void NotifyAccessibility(int mode) { }
};

HARMLESS_BASES_END
