#pragma once

#include "HarmlessBases.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

// A video display that keeps its picture and gives out single pixels. Counted.
class FrameSourceHooks {
public:
    virtual ~FrameSourceHooks() = default;
    virtual void AddRef() { }
    virtual void Release() { }
    // On the thread of any band.
    virtual bool GetPixel(int x, int y, uint32_t& out) { return false; }
    virtual bool GetPixels(int x, int y, int count, uint32_t* out) { return false; }
    virtual uint8_t* ScratchRow(int bytes, int band) { return nullptr; }
    virtual bool CheckRowCache(uint32_t key, int count, int band) { return false; }
};

HARMLESS_BASES_END
