#pragma once

#include "display/MovedMeasure.h"
#include "display/Strokes.h"
#include "memory/FixedSizeHeap.h"
#include "raster/ShapeList.h"
#include "swf/Geometry.h"

#include <cstdint>

class BitmapDataLink;
class DirtyRectList;
class DrawingParts;
struct DrawingPause;
class SObject;
class ShaderProgram;
class TriangleData;
struct DrawTransform;
struct GradientRecord;
struct Scale9Mapping;

// A pixel shader as a fill of a drawing; scriptapi/ makes them. Counted.
class ShaderFillHooks {
public:
    virtual ~ShaderFillHooks() = default;

    virtual void AddRef() { }
    virtual void Release() { }
    // The first runner of a new set, for the caller to destroy.
    virtual ShaderProgram* CreateRunners() { return nullptr; }
};

// ---- The records. Coordinates are twips of the node; addresses are words, which keeps
// a record as short as it is in most drawings.

struct DrawCommand {
    enum Code : uint8_t {
        kSolidFill = 0,
        kGradientFill = 1,
        kMove = 2,
        kLine = 3,
        kCurve = 4,
        kCubic = 5,
        kLineStyle = 6,
        kEndFill = 7,
        kBitmapFill = 8,
        kShaderFill = 9,
        kPath = 10,
        kTriangles = 11,
    };

    uint8_t code;
    uint8_t words; // length of the record

    template <class T> const T& As() const { return static_cast<const T&>(*this); }
};

struct SolidFillCommand : DrawCommand {
    uint8_t noFill;
    uint8_t reserved;
    int32_t alpha;  // percent * 255
    uint32_t color; // 0xRRGGBB
};

struct GradientFillCommand : DrawCommand {
    uint8_t isLineStyle;
    uint8_t linear;
    uint32_t matrix; // Matrix2D, owned
    uint32_t record; // GradientRecord, owned
    uint32_t flags;  // spread in 0x1800, 0x200 linear light, focal point * 255 in the low 9 bits
    uint32_t noFill;
};

struct MoveCommand : DrawCommand {
    uint8_t marker; // 1: ends what was begun, but the pen stays
    uint8_t reserved;
    IntPoint to;
};

struct LineCommand : DrawCommand {
    uint8_t reserved;
    uint8_t stroked;
    IntPoint to;
};

struct CurveCommand : DrawCommand {
    uint16_t reserved;
    IntPoint control, to;
};

struct CubicCommand : DrawCommand {
    uint16_t reserved;
    IntPoint control1, control2, to;
};

struct LineStyleCommand : DrawCommand {
    uint8_t noLine;
    uint8_t reserved;
    uint16_t miterLimit; // 8.8; 0 for other joins
    uint16_t flags;      // LineFlag
    int16_t thickness;   // twips
    int16_t alpha;       // percent * 255
    uint32_t color;      // 0xRRGGBB
};

struct EndFillCommand : DrawCommand {
    uint16_t reserved;
};

struct BitmapFillCommand : DrawCommand {
    uint8_t isLineStyle;
    uint8_t clamp;
    uint32_t matrix; // Matrix2D, owned
    uint32_t link;   // BitmapDataLink, owned
    uint32_t smooth;
};

struct ShaderFillCommand : DrawCommand {
    uint8_t isLineStyle;
    uint8_t reserved;
    uint32_t matrix;          // Matrix2D, owned
    uint32_t shader;          // ShaderFillHooks, one reference
    mutable uint32_t runners; // ShaderProgram, owned; made when first drawn
    uint32_t reserved2;
};

struct WordRange {
    int32_t begin, end;
    int32_t Count() const { return end - begin; }
};

struct PathCommandRecord : DrawCommand {
    uint16_t reserved;
    WordRange commands, coordinates;
    int32_t winding;   // 1 even-odd, 2 non-zero
    int32_t continues; // a path of the same winding right before it
};

struct TrianglesCommand : DrawCommand {
    uint16_t reserved;
    WordRange vertices, indices, uvt;
    int32_t culling; // 0 none, 1 positive, -1 negative
};

// What scripts draw into a node: a list of commands that become edges when the node is
// next drawn or hit-tested. The bounds are always up to date.
class DrawCommandBuffer : public FixedObject {
public:
    explicit DrawCommandBuffer(SObject* node);
    ~DrawCommandBuffer();
    DrawCommandBuffer(const DrawCommandBuffer&) = delete;
    DrawCommandBuffer& operator=(const DrawCommandBuffer&) = delete;

    void Clear(SObject* node); // the storage stays; null: the node is going
    void ReleaseEmptyStorage();
    DrawCommandBuffer* CopyTo(SObject* node) const;
    DrawCommandBuffer* Clone(SObject* node) const { return CopyTo(node); }

    // ---- What scripts call. Alphas are percentages, clamped to 0 to 100.

    void BeginFill(SObject* node, uint32_t rgb, double alpha, bool noFill);
    // More than 16 stops, or a ratio outside 0 to 255, and nothing is added.
    void BeginGradientFill(SObject* node, bool linear, int count, const uint32_t* colors, const double* alphas,
        const double* ratios, const Matrix2D& matrix, bool noFill, uint32_t flags, bool isLineStyle);
    // Takes the link.
    void BeginBitmapFill(
        SObject* node, BitmapDataLink* link, const Matrix2D& matrix, bool clamp, bool smooth, bool isLineStyle);
    // Takes the caller's reference.
    void BeginShaderFill(SObject* node, ShaderFillHooks* shader, const Matrix2D& matrix, bool isLineStyle);
    void EndFill(SObject* node);
    // The thickness is in pixels, 0 to 255; flags are LineFlags, the miter limit is 8.8.
    void LineStyle(SObject* node, int thickness, uint32_t rgb, double alpha, bool noLine, int flags, int miterLimit);
    void MoveTo(SObject* node, IntPoint to, bool marker = false);
    void LineTo(SObject* node, IntPoint to, bool stroked = true);
    void CurveTo(SObject* node, IntPoint control, IntPoint to);
    void CubicCurveTo(SObject* node, IntPoint control1, IntPoint control2, IntPoint to);
    // Coordinates are pixels.
    void DrawPath(
        SObject* node, const int32_t* commands, int commandCount, const double* data, int dataCount, int winding);
    void DrawTriangles(SObject* node, const double* vertices, int vertexCount, const int32_t* indices, int indexCount,
        const double* uvt, int uvtCount, int culling);

    // ---- What the node asks

    bool IsEmpty() const { return m_count == 0; }
    int GetCount() const { return m_count; }
    int GetCapacity() const { return m_capacity; } // words
    IntPoint GetPen() const { return m_pen; }
    IntRect GetBounds(SObject* node, Strokes strokes);
    int GetStrokeKinds() const { return m_strokeKinds; } // of the line styles
    // What all of it covers on the device, as it is painted there.
    IntRect MeasureOnDevice(SObject* node, const Matrix2D& toDevice, const Scale9Mapping* scale9);

    // Turns the commands into the node's edges and fills. areasOnly leaves out the lines;
    // plainFills are enough for hit tests. Edges that the node still has go on where the drawing does.
    void BuildEdges(
        SObject* node, DrawTransform& transform, const Scale9Mapping* scale9, bool areasOnly, bool plainFills);
    bool HasMoreThanEdges() const; // of the node: something was added since they were built
    // Whether it covers a point of the device, under no scale-9 grid. Nothing is kept.
    bool HitTestOnce(SObject* node, DrawTransform& transform, IntPoint point, bool areasOnly);
    // Of a long drawing only what can be seen in that area of the device. Null when that is so much that
    // all edges of the node serve better, since they stay.
    const ShapeList* BuildNear(SObject* node, DrawTransform& transform, const IntRect& area, bool areasOnly);
    void FreeNear();
    // Since the last change. A caller that asks again and again had better build the edges.
    int GetHitTestCount() const { return m_hitTests; }
    bool IsLong() const;

    // What was only added since the last update of the node changes no more than where it lies.
    bool HasGrown() const { return m_shownTo != m_used; }
    void NoteShown() { m_shownTo = m_used; }
    void TakeGrowth(SObject* node, const Matrix2D& toDevice, DirtyRectList& changed);

    // Walks the records: for (c = First(); c; c = Next(c)).
    const DrawCommand* First() const;
    const DrawCommand* Next(const DrawCommand* command) const;
    // By the word at which a record begins.
    int GetLength() const { return m_used; }
    const DrawCommand* At(int word) const { return reinterpret_cast<const DrawCommand*>(m_words + word); }
    int Find(const DrawCommand& command) const { return int(reinterpret_cast<const uint32_t*>(&command) - m_words); }
    int GetWidestLine() const { return m_widestLine; } // twips
    int GetMostMiterLimit() const { return m_mostMiterLimit; }
    TriangleData* GetPathData() const { return m_pathData; }

private:
    template <class Command> Command* Append(int code);
    void Appended(SObject* node);
    void AddSegmentBounds(SObject* node, const IntRect& exact, const IntRect& legacy);
    void AddStrokedBounds(const IntRect& bounds);
    void UpdateBounds(SObject* node);
    void AddPathBounds(SObject* node, const PathCommandRecord& path);
    void FreeOwned(const DrawCommand& command);
    const DrawingParts& ReadParts(SObject* node);
    IntRect MeasureOn(SObject* node, const Matrix2D& toDevice, DrawingPause*& pause, bool isOnDevice);

    TriangleData* m_pathData = nullptr; // made on first use
    uint32_t* m_words = nullptr;
    int m_used = 0;
    int m_capacity = 0;
    int m_last = -1; // offset of the last record
    int m_count = 0;
    IntRect m_bounds;     // strokes included
    IntRect m_edgeBounds; // without them
    IntPoint m_pen;
    int m_lineWidth = 0; // twips
    int m_widestLine = 0;
    int m_mostMiterLimit = 0;
    int m_strokeKinds = 0;
    int m_hitTests = 0;
    bool m_boundsDirty = false; // corners and ends may reach beyond the quick estimate
    MovedMeasure m_onDevice;
    DrawingPause* m_measure = nullptr; // in the node's own twips; all are made when they are asked for
    DrawingPause* m_measureOnDevice = nullptr;
    DrawingPause* m_outline = nullptr; // of the node's edges
    DrawingParts* m_parts = nullptr;   // made when they are asked for; of the records that were there
    int m_shownTo = 0;
    ShapeList m_near;      // until the next paint
    ShapeList m_nearAreas; // the same of a mask, which may contain what it masks
};
