#pragma once

#include "player/CorePlayer.h"
#include "player/script/ScriptValues.h"
#include "raster/BitmapSurface.h"
#include "raster/PlayerBitmapData.h"
#include "raster/pixels/ArgbSpans.h"
#include "runtime/PlayerTrace.h"
#include "slvm1/NativeArguments.h"

// A running call on a bitmap that has pixels of its own. The bitmap is held: a conversion may
// run a script that disposes of it, and then the surface is null.
struct BitmapCall {
    enum Method : int {
        kConstructor,
        kGetPixel,
        kSetPixel,
        kFillRect,
        kCopyPixels,
        kApplyFilter,
        kScroll,
        kThreshold,
        kDraw,
        kPixelDissolve,
        kGetPixel32,
        kSetPixel32,
        kFloodFill,
        kGetColorBoundsRect,
        kPerlinNoise,
        kColorTransform,
        kHitTest,
        kPaletteMap,
        kMerge,
        kNoise,
        kCopyChannel,
        kClone,
        kDispose,
        kGenerateFilterRect,
        kCompare,
        kLoadBitmap = 40,
        kWidth = 100,
        kHeight = 102,
        kRectangle = 104,
        kTransparent = 106,
    };

    enum Result : int { // of methods that answer nothing else
        kNotRun = -1,
        kDone = 0,
        kNoBitmap = -2,
        kNoPixels = -3,
        kNoRectangle = -4,
        kNoFilter = -5,
        kRefused = -5, // draw
        kFilterFailed = -6,
        kNoMatrix = -4,
        kOtherWidth = -3,
        kOtherHeight = -4,
    };

    NativeCallRecord* call;
    CorePlayer& player;
    PlayerBitmapData* bitmap;

    int Integer(int index, int otherwise = 0) const
    {
        return index < call->argumentCount ? player.values.ToInteger(call->arguments[index]) : otherwise;
    }
    bool Boolean(int index, bool otherwise) const
    {
        return index < call->argumentCount ? player.values.ToBoolean(call->arguments[index]) : otherwise;
    }
    double Number(int index) const { return NumberArgument(call, index); }
    void Trace(int code) const { PlayerTrace("Failure %f\n", double(code)); }

    BitmapSurface* Surface() const { return bitmap->GetSurface(); }
    IntRect Bounds() const { return { 0, bitmap->GetWidth(), 0, bitmap->GetHeight() }; }
    // As the surface keeps the colour.
    uint32_t Stored(int argb) const
    {
        const uint32_t color = uint32_t(argb) | 0xff000000;
        return bitmap->IsTransparent() ? PremultiplyPixel(color, uint32_t(argb) >> 24) : color;
    }
};

// Runs the methods that take pixels from another bitmap.
int RunBitmapCopy(const BitmapCall& in);
