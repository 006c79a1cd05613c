#pragma once

#include "HarmlessBases.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class RasterPlayer;

// The movie that bitmap characters belong to.
class BitmapMovieHooks {
public:
    virtual ~BitmapMovieHooks() = default;
    virtual RasterPlayer* GetRasterPlayer() = 0;
    virtual const uint8_t* GetJpegTables(int& length) = 0; // that its images share
};

HARMLESS_BASES_END
