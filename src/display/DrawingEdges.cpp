#include "display/DrawingEdges.h"

#include "display/Cubic.h"
#include "display/DisplayHooks.h"
#include "display/SObject.h"
#include "display/Scale9Mapping.h"
#include "display/ShapeFills.h"
#include "display/StageCanvas.h"
#include "display/TriangleData.h"
#include "host/runtime/PaintBreak.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/Address.h"
#include "raster/BitmapDataLink.h"
#include "raster/BitmapImage.h"
#include "raster/FillMatrices.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"

#include <algorithm>

DrawingEdges::DrawingEdges(
    const DrawCommandBuffer& buffer, SObject* node, DrawTransform& transform, const Scale9Mapping* scale9, Form form)
    : m_buffer(buffer)
    , m_node(node)
    , m_player(node->GetPlayer())
    , m_transform(transform)
    , m_scale9(scale9)
    , m_form(form)
    , m_matrix(FloatMatrix::FromMatrix2D(transform.matrix))
    , m_writer(m_player, node, transform.matrix, scale9 != nullptr)
    , m_measured(node->GetRasterContext())
{
    if (IsMeasuring())
        m_writer.MeasureOnly();
    m_pen = m_start = At(IntPoint());
}

void DrawingEdges::Run()
{
    const bool isPainted = !IsMeasuring();
    for (const DrawCommand* c = m_buffer.First(); c && !(isPainted && PaintBreak::IsDue()); c = m_buffer.Next(c)) {
        switch (c->code) {
        case DrawCommand::kMove:
            if (c->As<MoveCommand>().marker) {
                CloseFill();
                m_writer.EndLine();
            } else {
                Move(At(c->As<MoveCommand>().to));
            }
            break;
        case DrawCommand::kLine:
            AddLine(At(c->As<LineCommand>().to), c->As<LineCommand>().stroked);
            break;
        case DrawCommand::kCurve:
            AddCurve(At(c->As<CurveCommand>().control), At(c->As<CurveCommand>().to));
            break;
        case DrawCommand::kCubic: {
            const auto point = [](IntPoint p) { return FloatPoint { float(p.x), float(p.y) }; };
            const CubicCommand& cubic = c->As<CubicCommand>();
            AddCubic(point(cubic.control1), point(cubic.control2), point(cubic.to));
            break;
        }
        case DrawCommand::kLineStyle:
            SetLineStyle(c->As<LineStyleCommand>());
            break;
        case DrawCommand::kEndFill:
            SetFill(nullptr);
            break;
        case DrawCommand::kSolidFill:
            SetFill(c);
            break;
        case DrawCommand::kGradientFill:
            if (c->As<GradientFillCommand>().isLineStyle)
                SetLineSource(c);
            else
                SetFill(c);
            break;
        case DrawCommand::kBitmapFill:
            if (c->As<BitmapFillCommand>().isLineStyle)
                SetLineSource(c);
            else
                SetFill(c);
            break;
        case DrawCommand::kShaderFill:
            if (c->As<ShaderFillCommand>().isLineStyle)
                SetLineSource(c);
            else
                SetFill(c);
            break;
        case DrawCommand::kPath:
            AddPath(c->As<PathCommandRecord>());
            break;
        case DrawCommand::kTriangles:
            AddTriangles(c->As<TrianglesCommand>());
            break;
        }
    }
    CloseFill();
    m_writer.Finish();
}

// ---- Points and segments

DrawingEdges::Place DrawingEdges::At(IntPoint p) const
{
    return { { float(p.x), float(p.y) }, MatrixTransformPoint(m_transform.matrix, p),
        m_scale9 ? m_scale9->MapPoint(p) : IntPoint() };
}

DrawingEdges::Place DrawingEdges::At(FloatPoint p) const
{
    const auto round = [](FloatPoint v) { return IntPoint { RoundToInt(v.x), RoundToInt(v.y) }; };
    return { p, round(m_matrix.TransformPoint(p)), m_scale9 ? round(m_scale9->MapPoint(p)) : IntPoint() };
}

void DrawingEdges::Move(const Place& to)
{
    CloseFill();
    m_writer.EndLine();
    m_pen = m_start = to;
}

void DrawingEdges::Add(const Curve& curve, const Curve& mapped, bool stroked, bool isBend)
{
    m_writer.AddToFill(curve, mapped);
    if (stroked && m_lineSource) {
        BeginLine();
        m_writer.AddToLine(curve, mapped, isBend);
    }
}

// A line that isn't stroked only closes an area: the pen stays.
void DrawingEdges::AddLine(const Place& to, bool stroked)
{
    Curve curve, mapped;
    curve.SetLine(m_pen.device, to.device);
    mapped.SetLine(m_pen.mapped, to.mapped);
    Add(curve, mapped, stroked, false);
    if (stroked)
        m_pen = to;
}

void DrawingEdges::AddCurve(const Place& control, const Place& to, bool isBend)
{
    Curve curve, mapped;
    curve.Set(m_pen.device, control.device, to.device);
    mapped.Set(m_pen.mapped, control.mapped, to.mapped);
    Add(curve, mapped, true, isBend);
    m_pen = to;
}

void DrawingEdges::AddCubic(FloatPoint c1, FloatPoint c2, FloatPoint to)
{
    const FloatCubic cubic = { m_pen.local, c1, c2, to };
    const int count = cubic.CountPieces(m_matrix, float(m_node->GetRasterContext()->GetScale()));
    for (int i = 0; i < count; i++) {
        FloatPoint control, end;
        cubic.GetPiece(i, count, control, end);
        AddCurve(At(control), At(end), i > 0);
    }
}

// ---- Lines

void DrawingEdges::SetLineStyle(const LineStyleCommand& style)
{
    m_writer.EndLine();
    const bool off = style.noLine || m_form == Form::areas;
    m_lineStyle = off ? nullptr : &style;
    m_lineSource = m_lineStyle;
    // In the node's own twips a line that never scales has the width that was asked for.
    m_lineWidth = m_form == Form::bounds
        ? style.thickness
        : LineWidthToDevice(style.thickness, style.flags, m_transform.matrix, m_scale9, m_node->GetDisplay());
}

// What is drawn from here on looks like that; what was drawn before keeps its look.
void DrawingEdges::SetLineSource(const DrawCommand* source)
{
    m_writer.EndLine();
    m_lineSource = m_lineStyle ? source : nullptr;
}

void DrawingEdges::BeginLine()
{
    if (m_writer.HasLine())
        return;
    int flags = m_lineStyle->flags & ~kLineHasFill;
    if (m_form == Form::bounds) // which lie on no device
        flags &= ~kLinePixelHinting;
    m_writer.BeginLine({ MakeFill(*m_lineSource), m_lineWidth, flags, m_lineStyle->miterLimit });
}

// ---- Fills

void DrawingEdges::SetFill(const DrawCommand* source)
{
    CloseFill();
    m_fill = source ? MakeFill(*source) : nullptr;
    m_fillSource = m_fill ? source : nullptr;
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
    m_start = m_pen;
}

void DrawingEdges::CloseFill()
{
    if (m_fill && m_pen.local != m_start.local)
        AddLine(m_start, false);
}

RFillStyle* DrawingEdges::MakeFill(const DrawCommand& source)
{
    if (source.code == DrawCommand::kSolidFill && source.As<SolidFillCommand>().noFill)
        return nullptr;
    if (source.code == DrawCommand::kGradientFill && source.As<GradientFillCommand>().noFill)
        return nullptr;
    if (IsMeasuring())
        return &m_measured;
    if (m_form != Form::drawing)
        return AddFillRecord(m_node, m_fillIndex);

    const ColorTransformData& colors = m_transform.colorTransform;
    const auto solid = [&](uint32_t rgb, int alpha) {
        return AddSolidFillRecord(m_node, uint32_t(alpha / 100) << 24 | rgb, &colors, m_fillIndex);
    };
    if (source.code == DrawCommand::kSolidFill)
        return solid(source.As<SolidFillCommand>().color, source.As<SolidFillCommand>().alpha);
    if (source.code == DrawCommand::kLineStyle)
        return solid(source.As<LineStyleCommand>().color, source.As<LineStyleCommand>().alpha);

    RFillStyle* fill = AddFillRecord(m_node, m_fillIndex);
    if (!fill)
        return nullptr;
    const int scale = fill->GetOwner()->GetScale();
    FillMatrix placed;
    switch (source.code) {
    case DrawCommand::kGradientFill: {
        const auto& gradient = source.As<GradientFillCommand>();
        const int focal = int32_t(gradient.flags << 23) >> 23;
        ComputeGradientFillMatrix(
            { *FromWord<Matrix2D>(gradient.matrix), m_transform.matrix, scale }, gradient.linear, placed);
        fill->SetGradientFill(colors, gradient.linear, uint8_t(gradient.flags >> 9), focal, placed,
            *FromWord<GradientRecord>(gradient.record));
        break;
    }
    case DrawCommand::kBitmapFill: {
        const auto& bitmap = source.As<BitmapFillCommand>();
        const bool visible
            = ComputeBitmapFillMatrix({ *FromWord<Matrix2D>(bitmap.matrix), m_transform.matrix, scale }, placed);
        BitmapImage* image = visible ? FromWord<BitmapDataLink>(bitmap.link)->GetImage() : nullptr;
        fill->SetBitmapFill(colors, image, placed, bitmap.clamp, bitmap.smooth);
        break;
    }
    case DrawCommand::kShaderFill: {
        const auto& shader = source.As<ShaderFillCommand>();
        if (!shader.runners && shader.shader)
            shader.runners = ToWord(FromWord<ShaderFillHooks>(shader.shader)->CreateRunners());
        if (shader.runners
            && ComputeBitmapFillMatrix({ *FromWord<Matrix2D>(shader.matrix), m_transform.matrix, scale }, placed))
            fill->SetShaderFill(colors, placed, FromWord<ShaderProgram>(shader.runners));
        break;
    }
    }
    return fill;
}

// ---- Paths

void DrawingEdges::AddPath(const PathCommandRecord& path)
{
    const TriangleData& data = *m_buffer.GetPathData();
    const bool cubics = m_player->GetSwfVersion() >= 13;
    if (!path.continues) {
        m_writer.EndLine();
        m_pathFill = m_fillSource ? MakeFill(*m_fillSource) : nullptr;
    }
    RFillStyle* ownFill = std::exchange(m_fill, m_pathFill);
    m_writer.SetFills(m_fill, nullptr, path.winding == 2 ? REdgeKind::kWinding : REdgeKind::kEvenOdd);

    m_start = m_pen;
    int next = path.coordinates.begin;
    const auto point = [&](int pair) {
        return FloatPoint { data.vertices[next + 2 * pair], data.vertices[next + 2 * pair + 1] };
    };
    for (int i = path.commands.begin; i < path.commands.end; i++) {
        const int32_t command = data.indices[i];
        const int pairs = PathCommandPairs(command);
        if (pairs < 0 || next + 2 * pairs > path.coordinates.end)
            break;
        switch (command) {
        case kPathMoveTo:
            Move(At(point(0)));
            break;
        case kPathWideMoveTo:
            Move(At(point(1)));
            break;
        case kPathLineTo:
            AddLine(At(point(0)), true);
            break;
        case kPathWideLineTo:
            AddLine(At(point(1)), true);
            break;
        case kPathCurveTo:
            AddCurve(At(point(0)), At(point(1)));
            break;
        case kPathCubicCurveTo:
            if (cubics)
                AddCubic(point(0), point(1), point(2));
            break;
        }
        next += 2 * pairs;
    }
    Move(At(IntPoint())); // where the pen stands after every path

    m_fill = ownFill;
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
}

// ---- Triangles

void DrawingEdges::AddTriangles(const TrianglesCommand& triangles)
{
    const TriangleData& data = *m_buffer.GetPathData();
    const int vertexCount = triangles.vertices.Count() / 2;
    const int indexCount = triangles.indices.Count();
    const int count = (indexCount ? indexCount : vertexCount) / 3;
    const int uvtCount = triangles.uvt.Count();
    const int uvtStride = vertexCount && uvtCount == 3 * vertexCount ? 3 : uvtCount == 2 * vertexCount ? 2 : 0;
    bool textured = uvtCount > 0 && m_fillSource;
    if (textured && m_fillSource->code != DrawCommand::kBitmapFill)
        return;
    if (textured && !uvtStride) {
        PlayerTrace("Assert\n");
        textured = false;
    }
    textured &= m_form == Form::drawing;

    m_writer.EndLine();
    const Place pen = m_pen;
    const float pixel = 1.0f / float(m_node->GetRasterContext()->GetScale());
    const auto vertexOf
        = [&](int corner) { return indexCount ? data.indices[triangles.indices.begin + corner] : corner; };
    const auto isVertex = [&](int corner) { return vertexOf(corner) >= 0 && vertexOf(corner) < vertexCount; };
    for (int i = 0; i < count && isVertex(3 * i) && isVertex(3 * i + 1) && isVertex(3 * i + 2); i++) {
        Place corners[3];
        FloatPoint pixels[3];
        float uvt[3][3] = {};
        for (int k = 0; k < 3; k++) {
            const int index = vertexOf(3 * i + k);
            const float* vertex = &data.vertices[triangles.vertices.begin + 2 * index];
            corners[k] = At(FloatPoint { vertex[0], vertex[1] });
            const FloatPoint device = m_matrix.TransformPoint({ vertex[0], vertex[1] });
            pixels[k] = { device.x * pixel, device.y * pixel };
            if (textured) {
                const float* texture = &data.uvt[triangles.uvt.begin + uvtStride * index];
                const float t = uvtStride == 3 ? texture[2] : 1;
                uvt[k][0] = texture[0] * t;
                uvt[k][1] = texture[1] * t;
                uvt[k][2] = t;
            }
        }
        const float area = (pixels[2].y - pixels[1].y) * (pixels[1].x - pixels[0].x)
            - (pixels[1].y - pixels[0].y) * (pixels[2].x - pixels[1].x);
        if ((triangles.culling && area * float(triangles.culling) >= 0) || (textured && area == 0))
            continue;

        RFillStyle* fill = nullptr;
        if (textured)
            fill = MakeTriangleFill(m_fillSource->As<BitmapFillCommand>(), pixels, uvt);
        else if (m_fillSource)
            fill = MakeFill(*m_fillSource);
        m_writer.SetFills(fill, nullptr, REdgeKind::kEvenOdd);
        m_pen = corners[0];
        for (const int k : { 1, 2, 0 })
            AddLine(corners[k], true);
        m_writer.EndLine();
    }
    m_writer.SetFills(m_fill, nullptr, REdgeKind::kEvenOdd);
    m_pen = m_start = pen;
}

RFillStyle* DrawingEdges::MakeTriangleFill(
    const BitmapFillCommand& source, const FloatPoint pixels[3], const float uvt[3][3])
{
    RFillStyle* fill = AddFillRecord(m_node, m_fillIndex);
    BitmapImage* image = FromWord<BitmapDataLink>(source.link)->GetImage();
    if (!fill || !image)
        return fill;
    // A plain bitmap fill first: it finds out whether something shows through.
    fill->SetBitmapFill(m_transform.colorTransform, image, FillMatrix(), source.clamp, source.smooth);
    if (const BitmapFillData* bitmap = fill->GetBitmap()) {
        const uint16_t style = bitmap->style;
        fill->SetKind(kFillTriangles);
        TriangleFillData& data = *fill->GetTriangles();
        data.style = style;
        data.image = image;
        data.transform = m_transform.colorTransform;
        GetTriangleMapping(pixels, uvt, image->width, image->height, !source.clamp, data.mapping);
    }
    return fill;
}

void GetTriangleMapping(
    const FloatPoint p[3], const float uvt[3][3], int width, int height, bool normalised, TextureMapping& out)
{
    const auto limit = [&](int size) {
        if (normalised)
            return (size >= 2 && size <= 8191 ? size : 1) - 1;
        return (size >= 2 && size <= 32767 ? (size - 1) * 65536 : 1) - 1;
    };
    out = TextureMapping();
    out.uLimit = limit(width);
    out.vLimit = limit(height);
    const float uScale = normalised ? 65536 : float(out.uLimit) + 1;
    const float vScale = normalised ? 65536 : float(out.vLimit) + 1;

    // q grows evenly over the triangle: q = qA x + qB y + qC.
    const float x1 = p[1].x - p[0].x, y1 = p[1].y - p[0].y;
    const float x2 = p[2].x - p[0].x, y2 = p[2].y - p[0].y;
    const float determinant = y2 * x1 - y1 * x2;
    const auto plane = [&](int value, float scale, float& qA, float& qB, float& qC) {
        const float q0 = uvt[0][value];
        const float q1 = (uvt[1][value] - q0) / determinant;
        const float q2 = (uvt[2][value] - q0) / determinant;
        qA = scale * (q1 * y2 - q2 * y1);
        qB = scale * (q2 * x1 - q1 * x2);
        qC = scale * q0 - qA * p[0].x - qB * p[0].y;
    };
    plane(0, uScale, out.uA, out.uB, out.uC);
    plane(1, vScale, out.vA, out.vB, out.vC);
    plane(2, 1, out.tA, out.tB, out.tC);
}
