#pragma once

#include "swgen3d/PixelFormat.h"

#include <cstdint>

class SoftSurface;

// A texture unit: what is bound to it and how it is read. Routines are made for the choices and
// read the sizes and addresses while they run.

enum class TextureType : uint8_t { k2D, kCube, kVolume };
enum class AddressMode : uint8_t { kWrap, kClamp, kMirror, kMirrorOnce, kBorder };
enum class MipFilter : uint8_t { kNone, kBase, kNearest, kLinear };
enum class TextureFilter : uint8_t { kNone, kUnused, kPoint, kLinear };

// A mip level. Numbers that are used on several pixels at once are stored as often.
struct alignas(16) TextureLevelRecord {
    uint32_t faces[6];   // addresses; all but a cube have the first
    uint64_t widthShift; // its logarithm, rounded down
    uint64_t heightShift;
    uint64_t widthRest; // 16 less that
    uint64_t heightRest;
    uint64_t depthRest;
    alignas(16) uint16_t halfTexel[3][4]; // along u, v and w, in fractions of the texture
    alignas(16) uint16_t size[3][4];
    alignas(16) uint16_t rowStep[8]; // 1 and the pixels of a row, four times
    uint32_t sliceStep[2];
    alignas(16) float floatSize[3][4];
};

struct alignas(16) SamplerRecord {
    static constexpr int kMaxLevels = 16;

    // Of level 0, scaled by the sampler's bias: width, width, height, height; each four times.
    float lodSizes2D[4];
    float lodSizes[3][4];
    TextureLevelRecord levels[kMaxLevels];
    // Outside of the texture: words of red, green, blue and alpha.
    uint16_t border[4][4];

    float lodScale;
    PixelFormat format; // of the texture's internal buffers
    PixelFormat ownerFormat;
    bool isBound;
    bool readsSrgb;
    TextureType type;
    TextureFilter filter;
    MipFilter mipFilter;
    AddressMode addressModes[3];

    void Reset();
    // Null takes the texture away. All faces of a cube have the same size.
    void BindLevel(int level, int face, TextureType type, SoftSurface* surface);
    void SetLodScale(float scale);

    PixelFormat FormatCode() const { return isBound ? format : kNoFormat; }
    bool IsCube() const { return type == TextureType::kCube; }
    bool IsVolume() const { return type == TextureType::kVolume; }
    AddressMode AddressModeOf(int axis) const { return IsCube() ? AddressMode::kClamp : addressModes[axis]; }
    bool IsLinear() const { return filter == TextureFilter::kLinear; }
    bool DecodesSrgb() const { return readsSrgb && isBound && IsSrgbReadFormat(ownerFormat); }

    int TexelClass() const; // channels that are stored, but 4 where there is room for them
    bool HasWideChannels() const;
    bool NeedsScaledAddressing() const; // sizes that are no powers of two
    bool HasSmoothBytes() const;        // 2D, four bytes a texel, linear, the same address mode both ways
    bool ChannelIsUnsigned(int channel) const;
    bool HasAlpha() const;
    bool IsFloatFormat() const;

private:
    void SetLodSizes();
};
