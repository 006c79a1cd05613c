#pragma once

#include "display/DrawCommandBuffer.h"
#include "display/DrawingParts.h"
#include "display/OutlineWriter.h"
#include "raster/RFillStyle.h"

class DirtyRectList;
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
        parts,    // nothing but ReadParts is wanted; the transform is the identity
    };

    DrawingEdges(const DrawCommandBuffer& buffer, SObject* node, DrawTransform& transform, const Scale9Mapping* scale9,
        Form form);

    void Run();
    // Leaves out what can't be seen in the area, in sub-pixels. Not under a scale-9 grid.
    void RunNear(const DrawingParts& parts, const IntRect& area);
    int CountNear(const DrawingParts& parts, const IntRect& area) const; // of which parts it would see something
    IntRect GetBounds() { return m_measured.GetExtra().rects[0]; }
    // Goes on with the rest of the drawing, in the same form. Not under a scale-9 grid.
    void RunOn(DrawingPause& pause);

    // Goes on to the last command. What is shown ends at a command that isn't read yet, or was the last one.
    void ReadParts(DrawingParts& parts, int shownTo);
    // Of the onDevice form: where it looks different since the mark.
    void MeasureSince(const DrawingMark& shown, DirtyRectList& changed);

private:
    // A point of the drawing and where it lies on the device.
    struct Place {
        FloatPoint local;
        IntPoint device;
        IntPoint mapped; // through the scale-9 grid
        bool isWhole = true;
    };

    Place At(IntPoint p) const;
    Place At(FloatPoint p) const;
    Place At(const DrawingMark::Point& p) const;

    void Replay(const DrawCommand& command);
    void ReplayUpTo(int end);
    void Finish();
    DrawingMark Mark() const;
    void GoTo(const DrawingMark& mark);
    void Resume(const DrawingPause& pause);
    void AddToFill(const Place& from, const Place& to);
    void AddStub(const Place& place, bool begins);
    IntRect FindNear(const IntRect& area) const;
    bool GoesOnWithLine() const;

    void Move(const Place& to);
    bool IsMeasuring() const { return m_form == Form::bounds || m_form == Form::onDevice || m_form == Form::parts; }
    void AddLine(const Place& to, bool stroked);
    void AddCurve(const Place& control, const Place& to, bool isBend = false);
    void AddCubic(FloatPoint c1, FloatPoint c2, FloatPoint to);
    void Add(const Curve& curve, const Curve& mapped, bool stroked, bool isBend);
    void SetLineSource(const DrawCommand* source);
    void BeginLine();

    void SetFill(const DrawCommand* source);
    void CloseFill();
    void SetLineStyle(const LineStyleCommand* style); // null: none
    RFillStyle* MakeFill(const DrawCommand& source, uint32_t index);
    RFillStyle* MakeTriangleFill(
        const BitmapFillCommand& source, uint32_t index, const FloatPoint pixels[3], const float uvt[3][3]);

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
    IntRect m_outline;     // of the parts form
    uint32_t m_nextIndex = 0;
    int m_at = 0; // the command that is replayed

    Place m_pen;
    Place m_start; // of the sub-path
    int m_startedBy = DrawingMark::kNone;
    RFillStyle* m_fill = nullptr;
    uint32_t m_fillIndex = 0;
    const DrawCommand* m_fillSource = nullptr; // null: none is open
    RFillStyle* m_pathFill = nullptr;          // of the last path
    uint32_t m_pathFillIndex = 0;
    int m_pathFillBy = DrawingMark::kNone;
    const DrawCommand* m_lineSource = nullptr; // colours the lines; null: they are off
    const LineStyleCommand* m_lineStyle = nullptr;
    int32_t m_lineWidth = 0;
    Place m_lineStart;
    uint32_t m_lineIndex = 0;
    int m_lineBy = DrawingMark::kNone;
};

// How a textured triangle finds its texels: corners in pixels with their u, v and t.
void GetTriangleMapping(
    const FloatPoint pixels[3], const float uvt[3][3], int width, int height, bool normalised, TextureMapping& out);
