#pragma once

#include "display/DrawCommandBuffer.h"
#include "display/OutlineWriter.h"
#include "raster/RFillStyle.h"

struct TextureMapping;

// Replays the commands of a drawing into the edges and fills of its node.
class DrawingEdges {
public:
    enum class Form {
        drawing,
        plain,    // for hit tests: fills without colours or pictures
        areas,    // the same without lines
        bounds,   // only GetBounds is wanted; the transform is in the node's own twips
        onDevice, // the same on the device
    };

    DrawingEdges(const DrawCommandBuffer& buffer, SObject* node, DrawTransform& transform, const Scale9Mapping* scale9,
        Form form);

    void KeepOnlyLinesNear(IntPoint point) { m_writer.KeepOnlyLinesNear(point); }
    void Run();
    IntRect GetBounds() { return m_measured.GetExtra().rects[0]; }

private:
    // A point of the drawing and where it lies on the device.
    struct Place {
        FloatPoint local;
        IntPoint device;
        IntPoint mapped; // through the scale-9 grid
    };

    Place At(IntPoint p) const;
    Place At(FloatPoint p) const;

    void Move(const Place& to);
    bool IsMeasuring() const { return m_form == Form::bounds || m_form == Form::onDevice; }
    void AddLine(const Place& to, bool stroked);
    void AddCurve(const Place& control, const Place& to, bool isBend = false);
    void AddCubic(FloatPoint c1, FloatPoint c2, FloatPoint to);
    void Add(const Curve& curve, const Curve& mapped, bool stroked, bool isBend);
    void SetLineSource(const DrawCommand* source);
    void BeginLine();

    void SetFill(const DrawCommand* source);
    void CloseFill();
    void SetLineStyle(const LineStyleCommand& style);
    RFillStyle* MakeFill(const DrawCommand& source);
    RFillStyle* MakeTriangleFill(const BitmapFillCommand& source, const FloatPoint pixels[3], const float uvt[3][3]);

    void AddPath(const PathCommandRecord& path);
    void AddTriangles(const TrianglesCommand& triangles);

    const DrawCommandBuffer& m_buffer;
    SObject* m_node;
    DisplayHooks* m_player;
    DrawTransform& m_transform;
    const Scale9Mapping* m_scale9;
    const Form m_form;
    const FloatMatrix m_matrix;
    OutlineWriter m_writer;
    RFillStyle m_measured; // every fill of the bounds form
    uint32_t m_fillIndex = 0;

    Place m_pen;
    Place m_start; // of the sub-path
    RFillStyle* m_fill = nullptr;
    const DrawCommand* m_fillSource = nullptr; // null: none is open
    RFillStyle* m_pathFill = nullptr;          // of the last path
    const DrawCommand* m_lineSource = nullptr; // colours the lines; null: they are off
    const LineStyleCommand* m_lineStyle = nullptr;
    int32_t m_lineWidth = 0;
};

// How a textured triangle finds its texels: corners in pixels with their u, v and t.
void GetTriangleMapping(
    const FloatPoint pixels[3], const float uvt[3][3], int width, int height, bool normalised, TextureMapping& out);
