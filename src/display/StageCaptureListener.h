#pragma once

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // harmless bases name what they ignore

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

#pragma GCC diagnostic pop
