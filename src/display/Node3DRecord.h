#pragma once

#include "display/Matrix3D.h"
#include "display/node/MeasureScope.h"
#include "raster/BitmapImage.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"

class BitmapSurface;
class LayerList;
class PerspectiveProjectionData;
class RRasterizer;
class SObject;

// What a display node with a 3D transform has beside the others. The node is drawn flat
// into a picture first; the picture then appears as a polygon in perspective.
class Node3DRecord : public FixedObject {
public:
    Node3DRecord();
    virtual ~Node3DRecord();
    Node3DRecord(const Node3DRecord&) = delete;
    Node3DRecord& operator=(const Node3DRecord&) = delete;

    // Where a rectangle of the node's plane appears, in sub-pixels, grown to whole pixels.
    // False when nothing of it can be seen.
    bool Project(const PerspectiveProjectionData& projection, const IntRect& rect, IntRect& out) const;

    // ---- The picture

    // The surface that the node was drawn into; it stays locked until another one, or none,
    // takes its place. The picture may be smaller; 0: all of it.
    void SetPicture(BitmapSurface* surface, int width = 0, int height = 0);
    BitmapImage* GetPicture() { return m_surface ? &m_picture : nullptr; }
    // Like Project, for the rectangle that the picture shows; what appears is kept for drawing.
    bool ProjectPicture(const PerspectiveProjectionData& projection, const IntRect& rect);
    void Translate(float dx, float dy); // the projected picture, in sub-pixels
    // The clip may be null, as may the blend groups.
    void AddToRasterizer(RRasterizer& rasterizer, RFillStyle* clip, LayerList* layers,
        const ColorTransformData& colors = ColorTransformData());

    void SetRotationAndScale(const Vector4& radians, const Vector4& scale);

    Matrix3DData matrix;       // to the parent's space
    Matrix3DData concatenated; // to the eye's, in sub-pixels
    IntRect screenRect;        // of the projected picture, in sub-pixels
    IntRect hitBounds;         // beyond which nothing is hit; empty: not known

    FoundInWalk<Matrix3DData> toStage;
    FoundInWalk<PerspectiveProjectionData*> eye;
    FoundInWalk<const SObject*> flatAncestor; // the first around it that was flat

    // As scripts set them last; the matrix holds for everything else.
    bool hasRotationAndScale = false;
    double rotation[3] = { 0, 0, 0 }; // degrees
    double scale[3] = { 1, 1, 1 };

private:
    static constexpr int kMaxVertices = 12;

    // A polygon of points that are not yet, or already, projected.
    struct Polygon {
        Vector4 vertices[kMaxVertices];
        int count = 0;

        void CutBelow(int axis, float limit) { Cut(axis, limit, 1); }
        void CutAbove(int axis, float limit) { Cut(axis, limit, -1); }
        void Cut(int axis, float limit, float side);
        IntRect GetBounds(int pixel) const;
    };

    bool MakePolygon(const PerspectiveProjectionData& projection, const IntRect& rect, Polygon& polygon) const;
    TextureMapping MapTexture(const PerspectiveProjectionData& projection, const IntRect& rect) const;

    BitmapSurface* m_surface = nullptr;
    BitmapImage m_picture;
    Polygon m_polygon;
    TextureMapping m_mapping;
    float m_unit = 1; // sub-pixels a pixel
    RFillStyle m_fill;
    REdge m_edges[kMaxVertices];
};

// Where a point of a node's plane appears on the stage, and back; all in pixels.
FloatPoint ProjectPoint(SObject& node, FloatPoint point);
FloatPoint UnprojectPoint(SObject& node, FloatPoint point);

// The smallest rectangle on multiples of the step around another one.
IntRect RectAlignOutward(const IntRect& rect, int step);
