/*
 * Brings glyph outlines onto the pixel grid. AaNormalizeOutline copies an outline into the unit
 * square and unpacks its hints; Place scales that square to pixels, stretches it so that stem
 * distance and height fit the grid, shifts it so that stem and baseline do, and derives the pixel
 * box. What doesn't depend on the position goes into a record, from which AaPlaceCachedImage
 * repeats the shifts for the same image elsewhere. The two must keep the same arithmetic in the
 * same order, or a cached image lands differently from a fresh one.
 */
#include "textengine/aa/AaNumbers.h"
#include "textengine/aa/AaRasterizer.h"

#include <algorithm>
#include <iterator>

// Null when memory runs out; AaContextValue answers 0 for a null context.
AaContext* AaCreateContext(uint32_t value)
{
    auto* context = static_cast<AaContext*>(FixedNewArray(1, sizeof(AaContext), kMayFail));
    if (context)
        context->value = value;
    return context;
}

uint32_t AaContextValue(const AaContext* context)
{
    return context ? context->value : 0;
}

// ---- Hints: a sign, five bits of exponent and ten of mantissa

namespace {

constexpr int kExponentBias = 16;

// For 0.75, frexp gives fraction 0.75 and exponent 0: the biased exponent is 16, the mantissa 768,
// the word 0x4300. For -0.75 it is 0xc300. Mantissa bits beyond the tenth are cut off, not
// rounded.
uint32_t PackHint(float value)
{
    int exponent = 0;
    const float fraction = std::frexp(value, &exponent);
    const int biased = exponent + kExponentBias;
    // Sizes of 32768 and more, or below 2 to the power of -17, don't fit the exponent and become
    // 0, as do NaN and infinity.
    if (value == 0 || !std::isfinite(value) || biased < 0 || biased > 31)
        return 0;
    return (value < 0 ? 0x8000u : 0) | uint32_t(biased) << 10 | (uint32_t(std::fabs(fraction) * 1024) & 0x3ff);
}

float UnpackHint(uint32_t word)
{
    // The mantissa's leading bit is stored, not implied, so the word 0 comes out as 0 without a
    // special case.
    const float size = std::ldexp(float(word & 0x3ff) / 1024, int(word >> 10 & 31) - kExponentBias);
    return word & 0x8000 ? -size : size;
}

} // namespace

void AaStoreHints(const AaNormalizedOutline& from, GlyphOutline& to)
{
    // The low halves belong to the stem and the high halves to the height, each pair under its own
    // flag. AaLoadHints has to split them the same way.
    to.zoneA = PackHint(from.stemX) | PackHint(from.baseline) << 16;
    to.zoneB = PackHint(from.stemPitch) | PackHint(from.height) << 16;
    to.zoneC = from.hintFlags;
}

void AaLoadHints(const GlyphOutline& from, AaNormalizedOutline& to)
{
    // Without its flag a pair reads as 0, whatever the words contain.
    const bool hasStem = from.zoneC & kAaHasStem;
    const bool hasHeight = from.zoneC & kAaHasHeight;
    to.stemX = hasStem ? UnpackHint(from.zoneA & 0xffff) : 0;
    to.stemPitch = hasStem ? UnpackHint(from.zoneB & 0xffff) : 0;
    to.baseline = hasHeight ? UnpackHint(from.zoneA >> 16) : 0;
    to.height = hasHeight ? UnpackHint(from.zoneB >> 16) : 0;
    to.hintFlags = from.zoneC;
}

// ---- Normalising

static AaNormalizedOutline MakeHeader(const GlyphOutline& outline)
{
    constexpr float kMargin = 1.4f; // the glyph leaves a fifth of its size free on each side

    const float stroke = outline.kind == kAaStroked ? outline.strokeWidth : 0;
    const float width = outline.xMax - outline.xMin;
    const float height = outline.yMax - outline.yMin;
    const float extent = std::max(width, height) + stroke;

    AaNormalizedOutline header = {};
    header.magic = AaNormalizedOutline::kMagic;
    header.elementOffset = sizeof header;
    header.charCode = outline.charCode;
    // An outline without extent, such as a blank, keeps scale 1 instead of dividing by zero.
    header.scale = extent > 0 ? 1 / (kMargin * extent) : 1;
    header.em = header.scale * outline.emSize;
    header.kind = outline.kind;
    header.strokeWidth = header.scale * stroke;
    // Centres the box in the unit square. A filled glyph from 0 to 700 across and 0 to 1000 up has
    // scale 1 / 1400, offX 350 / 1400 = 0.25 and offY 200 / 1400 = 0.14, so it spans 0.25 to 0.75
    // and 0.14 to 0.86.
    header.offX = header.scale * ((kMargin * extent - width) / 2 - outline.xMin);
    header.offY = header.scale * ((kMargin * extent - height) / 2 - outline.yMin);
    header.xMin = header.offX + header.scale * (outline.xMin - stroke / 2);
    header.yMin = header.offY + header.scale * (outline.yMin - stroke / 2);
    header.xMax = header.offX + header.scale * (outline.xMax + stroke / 2);
    header.yMax = header.offY + header.scale * (outline.yMax + stroke / 2);
    AaLoadHints(outline, header);
    return header;
}

// Makes one block, the header followed directly by the elements. The caller owns it and gives it
// back with FixedFree; null means a missing outline, a count out of range or no memory. The source
// outline isn't changed.
AaNormalizedOutline* AaNormalizeOutline(const AaContext*, const GlyphOutline* outline)
{
    constexpr int kMostElements = 1 << 24;

    if (!outline || outline->commandCount < 0 || outline->commandCount > kMostElements)
        return nullptr;
    const size_t count = size_t(outline->commandCount);
    const size_t size = sizeof(AaNormalizedOutline) + count * sizeof(AaElement);
    AaWork<uint8_t> block(size);
    if (!block)
        return nullptr;
    auto* made = reinterpret_cast<AaNormalizedOutline*>(block.Take());
    *made = MakeHeader(*outline);
    made->count = int32_t(count);
    // Fits into 32 bits, since AaWork refuses anything above 0x7fffffff bytes.
    made->size = uint32_t(size);
    AaElement* to = made->Elements();
    for (size_t i = 0; i < count; i++) {
        const AaElement& from = outline->commands[i];
        to[i] = { from.verb, made->offX + made->scale * from.x, made->offY + made->scale * from.y,
            made->offX + made->scale * from.cx, made->offY + made->scale * from.cy };
    }
    return made;
}

// ---- Placing

namespace {

constexpr float kThird = 1.0f / 3;

// How far an edge moves to reach its place in a pixel.
float AlignmentShift(float edge, bool halfPixel, bool thirds, int32_t* phase)
{
    // Aims at the middle of the pixel, or just short of it without halfPixel: edge 3.2 gets 0.295
    // and lands on 3.495. Adding 1 below lets an edge late in its pixel, such as 3.998, go to the
    // next one.
    float shift = halfPixel ? std::floor(edge) + 0.5f - edge : 0.495f - (edge - std::floor(edge));
    if (shift <= -0.5f)
        shift += 1;
    else if (shift > 0.5f)
        shift -= 1;
    if (!thirds)
        return shift;
    // With thirds the edge moves by about a sixth at most, and phase tells which third it reached:
    // 0 before the middle, 1 in it, 2 after. Edge 3.2 has shift 0.295, which becomes -0.038 with
    // phase 0. Without thirds phase isn't written.
    int32_t moved = 1;
    if (shift < -kThird / 2) {
        shift += kThird;
        moved = 2;
    } else if (shift >= kThird / 2) {
        shift -= kThird;
        moved = 0;
    }
    if (phase)
        *phase = moved;
    return shift;
}

// The nearest length of whole pixels, or of thirds.
float FittedScale(float scale, float length, bool thirds, float bias)
{
    // A bias of 0.5 rounds to the nearest pixel; 0.8 favours rounding up, so that 10.3 pixels
    // become 11 and the scale grows by 11 / 10.3. Thirds ignore the bias.
    const float pixels = scale * length;
    const float fitted = thirds ? float(AaToInt(3 * pixels + 0.5f)) / 3 : float(AaToInt(pixels + bias));
    // A length that rounds to nothing leaves the scale as it is, which also avoids dividing by
    // zero pixels.
    return fitted != 0 ? scale * fitted / pixels : scale;
}

struct Range {
    float from;
    float to;
};

// Of the transformed unit square along one axis.
Range Span(float first, float second)
{
    // The corners of the square land on 0, first, second and their sum, so these four bound it at
    // any rotation.
    return { std::min({ 0.0f, first, second, first + second }), std::max({ 0.0f, first, second, first + second }) };
}

uint16_t PixelCount(Range span, bool thirds)
{
    // Written so that NaN counts as empty too.
    if (!(span.to > span.from))
        return 0;
    return uint16_t(std::clamp(AaToInt(span.to - span.from + (thirds ? 5 * kThird : 1)), 0, 0xffff));
}

int32_t Origin(Range span, float offset, bool thirds)
{
    return AaFloor(span.from + offset + (thirds ? kThird / 2 : 0.5f));
}

struct RotatedScale {
    float a, b, c, d;
};

RotatedScale Rotate(float scaleX, float scaleY, float angle)
{
    if (angle == 0)
        return { scaleX, 0, 0, scaleY };
    const float s = std::sin(angle);
    const float k = std::cos(angle);
    // Scaling comes before rotation, so each column of the matrix carries the scale of one axis.
    // The angle is in radians.
    return { k * scaleX, -s * scaleY, s * scaleX, k * scaleY };
}

// Where the normalised origin comes to lie.
void RotatedOrigin(const AaRenderSettings& settings, float offX, float offY, float& x, float& y)
{
    const float s = std::sin(settings.angle);
    const float k = std::cos(settings.angle);
    const float toAnchorX = settings.anchorX - settings.x;
    const float toAnchorY = settings.anchorY - settings.y;
    // The vector from the anchor to the unrotated origin; it is turned and then added to the
    // anchor again. With position and anchor at 0, offX 3 and a quarter turn, the origin goes from
    // (-3, 0) to (0, -3).
    const float u = -offX - toAnchorX;
    const float v = -offY - toAnchorY;
    x = settings.x + k * u - s * v + toAnchorX;
    y = settings.y + k * v + s * u + toAnchorY;
}

void Place(const AaNormalizedOutline& outline, const AaRenderSettings& settings, AaPlacement& placement,
    AaPixelBox& box, AaGlyphScale& scale, AaPlacementRecord* record, bool halfPixel)
{
    constexpr float kRoundHeightsUp = 0.8f;

    // Sizes are points of 1/72 inch: 12 at 96 dpi are 16 pixels.
    const float pixelSize = settings.dpi != 72 ? settings.size * float(settings.dpi) / 72 : settings.size;
    // Without an em the scale is 0, and the box comes out empty.
    const float pixelsPerUnit = outline.em != 0 ? pixelSize / outline.em : 0;
    const float rawX = settings.scaleX * pixelsPerUnit;
    const float rawY = settings.scaleY * pixelsPerUnit;
    float sx = rawX;
    float sy = rawY;

    const bool isRotated = settings.angle != 0;
    // Stems and baselines no longer run along the pixels once rotated, so fitting is dropped.
    const int32_t gridFit = isRotated ? kAaFitNone : settings.gridFitType;
    const bool isFitted = gridFit == kAaFitPixel || gridFit == kAaFitSubpixel;
    const bool subpixelFit = gridFit == kAaFitSubpixel;
    const int32_t lcd = settings.lcdMode;
    const bool thirdsX = lcd == 1 || lcd == 2 || (lcd == 0 && subpixelFit);
    const bool thirdsY = lcd == 3 || lcd == 4;
    const bool hasStem = isFitted && outline.hintFlags & kAaHasStem;
    const bool hasHeight = isFitted && outline.hintFlags & kAaHasHeight;
    const float stemEdge = hasStem ? outline.offX + outline.em * outline.stemX : 0;
    const float baseline = hasHeight ? outline.offY + outline.em * outline.baseline : 0;
    // Both scales have to be final before the shifts, which look at where the scaled stem and
    // baseline fall.
    if (hasStem && outline.stemPitch != 0)
        sx = FittedScale(sx, outline.em * outline.stemPitch, subpixelFit && thirdsX, 0.5f);
    if (hasHeight && outline.height != 0)
        sy = FittedScale(sy, outline.em * outline.height, subpixelFit && thirdsY, kRoundHeightsUp);

    // Puts the outline's own origin, which normalising moved to offX and offY, on the requested
    // position.
    float tx = settings.x - outline.offX * sx;
    float ty = settings.y - outline.offY * sy;
    if (isRotated)
        RotatedOrigin(settings, outline.offX * sx, outline.offY * sy, tx, ty);
    if (halfPixel) {
        tx -= 0.5f;
        ty -= 0.5f;
    }
    scale = { outline.scale * rawX, outline.scale * rawY, outline.scale * sx, outline.scale * sy, 0, 0 };
    // The middle third is the default; AlignmentShift overwrites it only when aligning a stem to
    // thirds.
    if (isFitted)
        box.phase = 1;
    if (hasStem) {
        scale.shiftX = AlignmentShift(sx * stemEdge + tx, halfPixel, subpixelFit && thirdsX, &box.phase);
        tx += scale.shiftX;
    }
    if (hasHeight) {
        ty += (rawY - sy) * (baseline - outline.offY); // the baseline stays where the unfitted scale put it
        scale.shiftY = AlignmentShift(sy * baseline + ty, halfPixel, subpixelFit && thirdsY, nullptr);
        ty += scale.shiftY;
    }

    // The box is taken from the whole unit square, margin included, after the shifts have settled
    // the offset.
    const RotatedScale matrix = Rotate(sx, sy, settings.angle);
    const Range columns = Span(matrix.a, matrix.b);
    const Range rows = Span(matrix.c, matrix.d);
    box.width = PixelCount(columns, thirdsX);
    box.height = PixelCount(rows, thirdsY);
    box.originX = Origin(columns, tx, thirdsX);
    box.originY = Origin(rows, ty, thirdsY);
    // From here on the offset counts from the box's corner, so the origins must be computed first.
    tx -= float(box.originX);
    ty -= float(box.originY);
    // Moves the glyph by what rounding does to the position: at x 10.3 by -0.3. The box stays
    // where it is.
    if (gridFit == kAaFitStrokes) {
        tx = std::floor(settings.x + 0.5f) + (tx - settings.x);
        ty = std::floor(settings.y + 0.5f) + (ty - settings.y);
    }
    placement = { matrix.a, matrix.b, tx, matrix.c, matrix.d, ty, lcd, gridFit, settings.outsideCutoff,
        settings.insideCutoff, settings.gain, settings.colourLimitOn, settings.colourLimitStrength, pixelsPerUnit };

    if (!record)
        return;
    using R = AaPlacementRecord;
    record->flags = (isFitted ? R::kFitted : 0u) | (thirdsX ? R::kThirdsX : 0u) | (thirdsY ? R::kThirdsY : 0u)
        | (subpixelFit ? R::kSubpixelFit : 0u) | (hasStem ? R::kStemUsed : 0u) | (hasHeight ? R::kHeightUsed : 0u);
    record->stemEdge = stemEdge;
    record->baseline = baseline;
    record->offX = outline.offX;
    record->offY = outline.offY;
    record->scaleX = sx;
    record->scaleY = sy;
    record->rawScaleY = rawY;
    // The shifts are left out, since they change with the position.
    const float scales[] = { scale.rawX, scale.rawY, scale.fittedX, scale.fittedY };
    std::copy(std::begin(scales), std::end(scales), record->glyphScale);
}

} // namespace

void AaComputePlacement(const AaContext*, const AaNormalizedOutline* outline, const AaRenderSettings& settings,
    AaPlacement& placement, AaPixelBox& box, AaGlyphScale& scale, AaPlacementRecord* record, bool halfPixel)
{
    // Without an outline the empty box is the only result; the other outputs aren't touched.
    box.width = 0;
    box.height = 0;
    if (outline)
        Place(*outline, settings, placement, box, scale, record, halfPixel);
}

// Angle and halfPixel must be those the record was made with, as only the scales and hints come
// from it; the position may differ.
void AaPlaceCachedImage(const AaContext*, const AaRenderSettings& settings, const AaPlacementRecord& record,
    int32_t& originX, int32_t& originY, AaGlyphScale& scale, bool halfPixel)
{
    using R = AaPlacementRecord;
    const bool thirdsX = record.flags & R::kThirdsX;
    const bool thirdsY = record.flags & R::kThirdsY;
    const bool subpixelFit = record.flags & R::kSubpixelFit;
    scale = { record.glyphScale[0], record.glyphScale[1], record.glyphScale[2], record.glyphScale[3], 0, 0 };

    float x = settings.x - record.scaleX * record.offX;
    float y = settings.y - record.scaleY * record.offY;
    if (settings.angle != 0)
        RotatedOrigin(settings, record.offX * record.scaleX, record.offY * record.scaleY, x, y);
    if (halfPixel) {
        x -= 0.5f;
        y -= 0.5f;
    }
    // Place never sets kFitted for a rotated glyph, so these shifts and the rotation above exclude
    // each other.
    if (record.flags & R::kFitted && record.flags & R::kStemUsed) {
        scale.shiftX = AlignmentShift(record.scaleX * record.stemEdge + x, halfPixel, subpixelFit && thirdsX, nullptr);
        x += scale.shiftX;
    }
    if (record.flags & R::kFitted && record.flags & R::kHeightUsed) {
        y += (record.rawScaleY - record.scaleY) * (record.baseline - record.offY);
        scale.shiftY = AlignmentShift(record.scaleY * record.baseline + y, halfPixel, subpixelFit && thirdsY, nullptr);
        y += scale.shiftY;
    }
    // The scales in the record are the fitted ones, so the square has the same span as when the
    // image was drawn.
    const RotatedScale matrix = Rotate(record.scaleX, record.scaleY, settings.angle);
    originX = Origin(Span(matrix.a, matrix.b), x, thirdsX);
    originY = Origin(Span(matrix.c, matrix.d), y, thirdsY);
}
