#pragma once

#include "memory/FixedSizeHeap.h"
#include "raster/Gradient.h"
#include "swf/Geometry.h"

class BitmapImage;
class RasterPlayerLink;
class ShaderProgram;
struct ColorTransformTable;

// What the kinds of fills hold beside their colour. The builders of shapes and
// drawings may change the first half of a record until the fill is prepared; the
// second half is made by the preparation and freed with it.

// Bits of a bitmap fill's style word, as stored in movies.
enum BitmapFillStyle : uint16_t {
    kBitmapClipped = 0x1, // the edge pixels go on beyond the bitmap instead of a repetition
    kBitmapUnsmoothed = 0x2,
    kBitmapStyle = 0x40, // always set
};

struct BitmapFillData : FixedObject {
    uint16_t style = kBitmapStyle;
    BitmapImage* image = nullptr;
    FillMatrix matrix; // device to bitmap
    ColorTransformData transform;

    // Sampling. A half-size level may stand in for the image.
    enum Flag : uint8_t {
        kBilinear = 1,
        kCentred = 2, // offsets lead to the middle of a pixel
        kAverage = 4, // whole areas of a picture that is shown smaller
    };

    BitmapImage* level = nullptr; // its pixels are held while set
    FillMatrix levelMatrix;
    uint8_t flags = 0;
    bool opaque = false;
    int32_t offsetX = 0; // 16.16
    int32_t offsetY = 0;
    ColorTransformTable* table = nullptr;
};

struct GradientFillData : FixedObject {
    enum Type : uint8_t { kLinear = 16, kRadial = 18, kFocal = 19 };

    uint8_t type = kLinear;
    uint8_t spread = 0;    // GradientSpread | GradientInterpolation
    int16_t focal = 0;     // focal point on the x axis, -256 to 255 of the radius
    FillMatrix matrix;     // device to gradient
    GradientRecord record; // the fill's colour transform is in its colours

    RasterPlayerLink* player = nullptr; // whose ramp it is, while there is one; a reference
    const GradientRamp* ramp = nullptr;
    GradientRampFloat* rampFloat = nullptr;
};

// Maps device pixels to a texture in perspective: U = uA x + uB y + uC, likewise V
// and T; the texel lies at (U / T, V / T), in 16.16.
struct TextureMapping {
    float uA = 0, uB = 0, uC = 0;
    float vA = 0, vB = 0, vC = 0;
    float tA = 0, tB = 0, tC = 1;
    // The last texel position. When both lie below kNormalised, U and V are fractions of
    // 0x10000 that repeat, and the limits scale them to texels.
    int32_t uLimit = 0;
    int32_t vLimit = 0;
    float offsetX = 0; // added to the device pixel
    float offsetY = 0;

    static constexpr int32_t kNormalised = 0x7fff;
    bool IsNormalised() const { return uLimit < kNormalised && vLimit < kNormalised; }
};

struct TriangleFillData : FixedObject {
    uint16_t style = kBitmapStyle;
    BitmapImage* image = nullptr;
    ColorTransformData transform;
    TextureMapping mapping;

    BitmapImage* texture = nullptr; // the image while its pixels are held
    bool smooth = false;
    bool opaque = false;
    ColorTransformTable* table = nullptr;
};

struct ShaderFillData : FixedObject {
    FillMatrix matrix;
    ShaderProgram* runner = nullptr; // the first of its set; not owned
    ColorTransformData transform;

    int32_t offsetX = 0; // to the middle of a pixel, 16.16
    int32_t offsetY = 0;
    ColorTransformTable* table = nullptr;
};
