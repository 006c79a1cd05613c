#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Draws a single glyph from its distance to the outline.
//
// Every sample of the image holds how far the outline is away, and a ramp between two
// cut-offs turns that into coverage; three samples a pixel give coverage for the stripes
// of a screen. Before that the glyph is put on the pixel grid: its stems and its height
// are fitted to whole pixels by hints that the font brings or AaHints.h finds.
//
// An outline is normalised once (it then lies in the unit square) and kept; placing and
// drawing it is cheap. Nothing is kept between calls, so any thread may draw. Memory that
// can't be had means no glyph, never an abort. Rows go upwards: the first one of an image
// is its lowest. FixedFree releases what these functions make.

struct AaContext {
    uint32_t value; // handed to the callback of AaHints.h
};

AaContext* AaCreateContext(uint32_t value);
uint32_t AaContextValue(const AaContext* context); // 0 for null

enum AaVerb : int32_t { kAaMove = 0, kAaLine = 1, kAaCurve = 2 };

struct AaElement {
    int32_t verb; // AaVerb
    float x;
    float y;
    float cx; // the control point of a curve
    float cy;
};

enum AaHintFlag : uint32_t {
    kAaHasStem = 1,   // stemX and stemPitch
    kAaHasHeight = 2, // baseline and height
};

constexpr int32_t kAaStroked = 1; // kind of an outline: a centre line

struct GlyphOutline {
    int32_t kind = 0;
    float strokeWidth = 0; // of a stroked one
    float xMin = 0;        // outline units
    float yMin = 0;
    float xMax = 0;
    float yMax = 0;
    float emSize = 0;
    int32_t charCode = 0;
    int32_t commandCount = 0;
    AaElement* commands = nullptr;
    uint32_t zoneA = 0; // packed hints, fractions of the em: the stem's x low, the baseline high
    uint32_t zoneB = 0; // the distance to the next stem low, the height high
    uint32_t zoneC = 0; // AaHintFlag
};

struct AaNormalizedOutline {
    static constexpr uint32_t kMagic = 0x494d5031;

    uint32_t magic;
    uint32_t size; // bytes, with the elements
    uint32_t elementOffset;
    int32_t count;
    int32_t charCode;
    float scale; // normalised units an outline unit
    float em;    // normalised units
    int32_t kind;
    float strokeWidth;
    float offX; // of the outline's origin
    float offY;
    float xMin; // with half the stroke
    float yMin;
    float xMax;
    float yMax;
    float stemX;     // in ems
    float baseline;  // in ems
    float stemPitch; // in ems
    float height;    // in ems
    uint32_t hintFlags;

    AaElement* Elements() { return reinterpret_cast<AaElement*>(this + 1); }
    const AaElement* Elements() const { return reinterpret_cast<const AaElement*>(this + 1); }
};

enum AaGridFit : int32_t {
    kAaFitNone = 0,
    kAaFitPixel = 1,
    kAaFitSubpixel = 2,
    kAaFitStrokes = 3, // by AaStemFitting.h, not by hints
};

struct AaRenderSettings {
    float x = 0; // of the pen, pixels
    float y = 0;
    float size = 0;
    int32_t dpi = 72;
    float scaleX = 1;
    float scaleY = 1;
    float anchorX = 0; // centre of the rotation
    float anchorY = 0;
    float angle = 0;         // radians
    int32_t lcdMode = 0;     // 1: three columns a pixel
    int32_t gridFitType = 0; // AaGridFit
    float outsideCutoff = 0; // pixels
    float insideCutoff = 0;
    float gain = 1;
    int32_t colourLimitOn = 0;
    float colourLimitStrength = 0;
};

// From normalised units to pixels of the image, and how to draw there.
struct AaPlacement {
    float a = 0; // x' = a x + b y + tx, y' = c x + d y + ty
    float b = 0;
    float tx = 0;
    float c = 0;
    float d = 0;
    float ty = 0;
    int32_t lcdMode = 0;
    int32_t gridFitType = 0;
    float outsideCutoff = 0;
    float insideCutoff = 0;
    float gain = 1;
    int32_t colourLimitOn = 0;
    float colourLimitStrength = 0;
    float pixelsPerUnit = 0;
};

struct AaPixelBox {
    int32_t originX = 0; // pixel of the first sample
    int32_t originY = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    int32_t phase = 0; // when fitted: 1, or 0 or 2 when the stem moved by a third
};

struct AaGlyphScale {
    float rawX = 0; // pixels an outline unit before fitting
    float rawY = 0;
    float fittedX = 0;
    float fittedY = 0;
    float shiftX = 0; // pixels that the fitting moved the glyph by
    float shiftY = 0;
};

// What an image keeps so that it can be placed again without its outline.
struct AaPlacementRecord {
    enum Flag : uint32_t {
        kFitted = 1,
        kThirdsX = 2,
        kThirdsY = 4,
        kSubpixelFit = 8,
        kStemUsed = 16,
        kHeightUsed = 32,
    };

    uint32_t flags = 0;
    float stemEdge = 0; // normalised units
    float baseline = 0; // normalised units
    float offX = 0;     // normalised units
    float offY = 0;     // normalised units
    float scaleX = 0;   // pixels a normalised unit
    float scaleY = 0;
    float rawScaleY = 0;
    float glyphScale[4] = {}; // the first members of AaGlyphScale
};

// Coverage, in one block with its pixels. Format 0 has a byte a pixel, format 1 a word
// with red, green and blue in bits 16-23, 8-15 and 0-7.
class AaGlyphImage : public FixedObject {
public:
    uint16_t format = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    uint16_t extraCount = 0;
    uint32_t* extra = nullptr; // the font code keeps an AaPlacementRecord there
    uint8_t* pixels = nullptr;
    int32_t refCount = 0;
};

// Null for a null outline.
AaNormalizedOutline* AaNormalizeOutline(const AaContext* context, const GlyphOutline* outline);

// halfPixel: pixels have their centres at halves, as movies since version 9 expect.
void AaComputePlacement(const AaContext* context, const AaNormalizedOutline* outline, const AaRenderSettings& settings,
    AaPlacement& placement, AaPixelBox& box, AaGlyphScale& scale, AaPlacementRecord* record, bool halfPixel);
void AaPlaceCachedImage(const AaContext* context, const AaRenderSettings& settings, const AaPlacementRecord& record,
    int32_t& originX, int32_t& originY, AaGlyphScale& scale, bool halfPixel);

// Pixels aren't cleared.
AaGlyphImage* AaCreateGlyphImage(const AaContext* context, int format, int width, int height, int extraCount);
size_t AaGlyphImageSize(const AaGlyphImage& image);

// Draws nothing when anything is missing; the image is cleared then.
void AaRenderGlyph(
    const AaContext* context, const AaNormalizedOutline* outline, const AaPlacement& placement, AaGlyphImage& image);

// Between a normalised outline's four hints and their packed form.
void AaStoreHints(const AaNormalizedOutline& from, GlyphOutline& to);
void AaLoadHints(const GlyphOutline& from, AaNormalizedOutline& to);
