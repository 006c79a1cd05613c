#pragma once

#include "HarmlessBases.h"

HARMLESS_BASES_BEGIN

struct IntRect;
class BitmapSurface;

// Hears of each rectangle of the stage that is copied to the window, before and after;
// kept in CorePlayer::stageCaptureListener. It neither draws nor runs scripts.
class StageCaptureListener {
public:
    virtual ~StageCaptureListener() = default;

    virtual void BeforePresent(BitmapSurface& stage, const IntRect& rect, int flag) { }
    virtual void AfterPresent(BitmapSurface& stage, const IntRect& rect, int flag) { }
};

HARMLESS_BASES_END
