#pragma once

#include "raster/FillData.h"
#include "raster/LayerList.h"
#include "raster/WidePixel.h"

class GlyphRunList;
class RRasterizer;
struct REdge;

// The numbers are those of the display list's own records.
enum FillKind : uint8_t {
    kFillSolid = 0,
    kFillBitmap = 1,
    kFillGradient = 2,
    kFillSubpixelGlyphs = 3, // coverage for each of a pixel's colour stripes
    kFillGreyGlyphs = 4,
    kFillClip = 5,      // paints nothing; other fills show only inside it
    kFillTriangles = 6, // textured triangles and pictures in perspective
    kFillShader = 7,
    kFillClear = 8, // makes the target transparent
};

// One paint of one display object.
//
// A builder makes the fills of an object, links them through next, and hands them
// with the edges that bound them to RRasterizer::AddObject. They must live, unchanged,
// until the paint has ended. Between paints they are kept, changed or given another
// kind at will; ReleaseData first, when they were prepared.
//
// Only the main thread touches fills. While the bands of a paint run they are read by
// all of its threads and written by none.
class RFillStyle : public FixedObject {
public:
    explicit RFillStyle(RRasterizer* owner);
    ~RFillStyle();
    RFillStyle(const RFillStyle&) = delete;
    RFillStyle& operator=(const RFillStyle&) = delete;

    // ---- What the builder sets

    RFillStyle* next = nullptr;   // of the same object
    uint32_t index = 0;           // within the object: a higher one lies on top
    WidePixel color;              // premultiplied; of solid fills
    uint8_t blend = kBlendOpaque; // kBlendNormal when something may show through

    // A clip fill whose open areas count for another one: a mask made of several
    // areas, each under its own winding rule, covers what any of them covers. The
    // masked objects link to the one that all others name here.
    RFillStyle* clipGroup = nullptr;

    FillKind GetKind() const { return m_kind; }
    void SetKind(FillKind kind); // with fresh kind data, unless it has the kind already

    // Channels are 0 to 255 and straight. The transform may be null.
    void SetSolidColor(const ColorTransformData* transform, int red, int green, int blue, int alpha);
    // Without an image, or with an empty one, the fill becomes a transparent solid one.
    void SetBitmapFill(
        const ColorTransformData& transform, BitmapImage* image, const FillMatrix& matrix, bool clipped, bool smooth);
    void SetGradientFill(const ColorTransformData& transform, bool linear, uint8_t spread, int focal,
        const FillMatrix& matrix, const GradientRecord& record);
    void SetShaderFill(const ColorTransformData& transform, const FillMatrix& matrix, ShaderProgram* runner);

    // Null unless the fill has the kind.
    BitmapFillData* GetBitmap() const;
    GradientFillData* GetGradient() const;
    GlyphRunList* GetGlyphs() const;
    TriangleFillData* GetTriangles() const;
    ShaderFillData* GetShader() const;

    // Two rectangles for bounds that builders collect; made empty on first use.
    struct Extra : FixedObject {
        IntRect rects[2];
    };
    Extra& GetExtra();

    // ---- For painting

    RRasterizer* GetOwner() const { return m_owner; }
    void SetOwner(RRasterizer* owner) { m_owner = owner; }

    // Gets ready whatever the kind needs (pixels, ramps, tables); each paint does it for
    // fills that come unprepared, and gives pixels back at its end. Nothing happens while
    // the owner has no target.
    void PrepareSpanProcs();
    bool IsPrepared() const { return m_prepared; }
    void ReleaseData(); // the reverse; glyph runs lose their glyphs

private:
    friend class BandPainter;
    friend class RRasterizer;
    friend bool EdgeListHitTest(const REdge* edges, RFillStyle* fills, IntPoint point);

    void FreeKindData();
    bool PrepareBitmap();    // false without pixels
    bool PrepareGradient();  // false without a ramp
    bool PrepareTriangles(); // false without a texture
    void PrepareShader();
    uint8_t GetSlotFlags() const; // what the paint makes of the prepared fill

    RRasterizer* m_owner;
    void* m_data = nullptr; // by kind
    Extra* m_extra = nullptr;
    FillKind m_kind = kFillSolid;
    bool m_prepared = false;

    // The paint that the fill was added to last, and its place there.
    uint32_t m_paint = 0;
    uint32_t m_slot = 0;
    RFillStyle* m_clip = nullptr;
    int m_hits = 0; // of a hit test
};
