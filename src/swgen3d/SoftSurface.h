#pragma once

#include "memory/FixedSizeHeap.h"
#include "swgen3d/PixelFormat.h"

// An image that the software renderer reads or draws: a target, a depth buffer or a level of a
// texture.
//
// Its owner sees the external buffer in the format it asked for, routines the internal one in a
// format they know. Where both formats agree they share memory, else the older one is brought up
// to date when it is locked. Stencil values have a buffer of their own.

enum class SurfaceLock : int {
    kNone,
    kRead,
    kWrite,
    kReadWrite,
    kDiscard, // writes all of it
};

struct SurfaceBuffer {
    uint8_t* data;
    int width;
    int height;
    int depth;
    int bytesPerPixel;
    int rowBytes;
    int rowPixels;
    int sliceBytes;
    int slicePixels;
    PixelFormat format;
    SurfaceLock lockMode;
    int version;
    int paletteStamp;
};

class SoftSurface : public FixedObject {
public:
    // Rows of a target have room for whole quads; those of a texture follow each other without gaps.
    enum class Use { kTexture, kTarget };

    // With data, the pixels lie in memory of the caller, which is never freed. The flag keeps what
    // was drawn at the precision of the external format.
    SoftSurface(int width, int height, int depth, PixelFormat format, Use use, bool keepsPrecision = false,
        uint8_t* data = nullptr, bool isDepthComplementary = false);
    ~SoftSurface();
    SoftSurface(const SoftSurface&) = delete;
    SoftSurface& operator=(const SoftSurface&) = delete;

    // Gets the memory now rather than at the first lock. False when there is none.
    bool Allocate();

    // The address of a pixel; null when there is no memory.
    uint8_t* LockExternal(int x, int y, int z, SurfaceLock mode);
    uint8_t* LockInternal(int x, int y, int z, SurfaceLock mode);
    uint8_t* LockStencil();
    void UnlockExternal() { m_external.lockMode = SurfaceLock::kNone; }
    void UnlockInternal() { m_internal.lockMode = SurfaceLock::kNone; }
    void UnlockStencil() { m_stencil.lockMode = SurfaceLock::kNone; }

    const SurfaceBuffer& External() const { return m_external; }
    const SurfaceBuffer& Internal() const { return m_internal; }
    const SurfaceBuffer& Stencil() const { return m_stencil; }

    // Part of a rectangle that lies outside is ignored. Width or height 0: all of it.
    void ClearColor(uint32_t argb, int x, int y, int width, int height);
    void ClearDepth(float depth, int x, int y, int width, int height);
    void ClearStencil(uint8_t value, int x, int y, int width, int height);

private:
    static SurfaceBuffer MakeBuffer(int width, int height, int depth, PixelFormat format, Use use);
    static size_t SizeOf(const SurfaceBuffer& buffer);
    static uint8_t* Lock(SurfaceBuffer& buffer, int x, int y, int z, SurfaceLock mode);
    static void Convert(SurfaceBuffer& destination, const SurfaceBuffer& source);
    bool HaveSameLayout() const;
    bool Allocate(SurfaceBuffer& buffer, const SurfaceBuffer& other);

    SurfaceBuffer m_external;
    SurfaceBuffer m_internal;
    SurfaceBuffer m_stencil; // the four values of a quad follow each other
    const bool m_keepsPrecision;
    const bool m_hasCallerMemory;
};
