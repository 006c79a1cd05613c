#include "display/DrawCommandBuffer.h"

#include "display/Cubic.h"
#include "display/Curve.h"
#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/DrawingEdges.h"
#include "display/SObject.h"
#include "display/StageCanvas.h"
#include "display/Stroker.h"
#include "display/TriangleData.h"
#include "display/node/Changes.h"
#include "memory/Address.h"
#include "raster/BitmapDataLink.h"
#include "raster/DrawTransform.h"
#include "raster/Gradient.h"
#include "raster/RRasterizer.h"
#include "raster/ShaderProgram.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

// By code. Nothing writes the last one; readers pass over it.
constexpr uint8_t kWords[13] = { 3, 5, 3, 3, 5, 7, 4, 1, 4, 5, 7, 8, 1 };

static_assert(sizeof(SolidFillCommand) == 4 * 3 && sizeof(GradientFillCommand) == 4 * 5);
static_assert(sizeof(MoveCommand) == 4 * 3 && sizeof(LineCommand) == 4 * 3);
static_assert(sizeof(CurveCommand) == 4 * 5 && sizeof(CubicCommand) == 4 * 7);
static_assert(sizeof(LineStyleCommand) == 4 * 4 && sizeof(EndFillCommand) == 4 * 1);
static_assert(sizeof(BitmapFillCommand) == 4 * 4 && sizeof(ShaderFillCommand) == 4 * 5);
static_assert(sizeof(PathCommandRecord) == 4 * 7 && sizeof(TrianglesCommand) == 4 * 8);

int StoredAlpha(double percent)
{
    return TruncateToInt(std::clamp(percent, 0.0, 100.0) * 255);
}

// As whole coordinates are taken: 0 for what is no number, and no farther than they reach.
float ToTwips(double pixels)
{
    constexpr double kFarthest = INT32_MAX;
    return pixels == pixels ? float(std::clamp(pixels * 20, -kFarthest, kFarthest)) : 0;
}

uint32_t CopyMatrix(const Matrix2D& matrix)
{
    auto* copy = static_cast<Matrix2D*>(FixedAlloc(sizeof(Matrix2D)));
    *copy = matrix;
    return ToWord(copy);
}

} // namespace

int PathCommandPairs(int32_t command)
{
    constexpr int pairs[] = { 0, 1, 1, 2, 2, 2, 3 };
    return command >= 0 && command <= kPathCubicCurveTo ? pairs[command] : -1;
}

DrawCommandBuffer::DrawCommandBuffer(SObject* node)
{
    Clear(node);
}

DrawCommandBuffer::~DrawCommandBuffer()
{
    Clear(nullptr);
    FixedFree(m_words);
    delete m_pathData;
}

const DrawCommand* DrawCommandBuffer::First() const
{
    return m_count ? reinterpret_cast<const DrawCommand*>(m_words) : nullptr;
}

const DrawCommand* DrawCommandBuffer::Next(const DrawCommand* command) const
{
    const uint32_t* next = reinterpret_cast<const uint32_t*>(command) + command->words;
    return next < m_words + m_used ? reinterpret_cast<const DrawCommand*>(next) : nullptr;
}

void DrawCommandBuffer::FreeOwned(const DrawCommand& command)
{
    switch (command.code) {
    case DrawCommand::kGradientFill:
        FixedFree(FromWord<Matrix2D>(command.As<GradientFillCommand>().matrix));
        FixedFree(FromWord<GradientRecord>(command.As<GradientFillCommand>().record));
        break;
    case DrawCommand::kBitmapFill:
        FixedFree(FromWord<Matrix2D>(command.As<BitmapFillCommand>().matrix));
        delete FromWord<BitmapDataLink>(command.As<BitmapFillCommand>().link);
        break;
    case DrawCommand::kShaderFill:
        FixedFree(FromWord<Matrix2D>(command.As<ShaderFillCommand>().matrix));
        DestroyShaderRunners(FromWord<ShaderProgram>(command.As<ShaderFillCommand>().runners));
        if (auto* shader = FromWord<ShaderFillHooks>(command.As<ShaderFillCommand>().shader))
            shader->Release();
        break;
    }
}

void DrawCommandBuffer::Clear(SObject* node)
{
    // The node's edges may name pictures that go now.
    if (node) {
        node->SetDirty(SObject::kChanged);
        node->InvalidateCachedRendering();
        if (node->IsCacheRequested())
            node->props->cacheSurface->MarkForFullUpdate();
    }
    for (const DrawCommand* c = First(); c; c = Next(c))
        FreeOwned(*c);
    if (m_pathData)
        m_pathData->Clear();
    m_used = m_count = 0;
    m_last = -1;
    m_bounds.SetEmpty();
    m_edgeBounds.SetEmpty();
    m_pen = {};
    m_lineWidth = m_widestLine = m_mostMiterLimit = m_strokeKinds = m_hitTests = 0;
    m_boundsDirty = false;
    m_onDevice.Forget();
    for (DrawingPause** pause : { &m_measure, &m_measureOnDevice, &m_outline })
        delete std::exchange(*pause, nullptr);
    delete std::exchange(m_parts, nullptr);
    m_shownTo = 0;
    FreeNear();
}

void DrawCommandBuffer::ReleaseEmptyStorage()
{
    if (m_count)
        return;
    FixedFree(m_words);
    m_words = nullptr;
    m_capacity = 0;
}

// ---- Appending

// Room for a record behind the last one; null when memory fails, and the commands that
// are there stay.
template <class Command> Command* DrawCommandBuffer::Append(int code)
{
    const int words = kWords[code];
    if (m_used + words > m_capacity) {
        // A copy begins with no more than it needs.
        const int capacity = m_capacity ? std::max(m_capacity / 2 * 3, m_used + words) : 280;
        auto* grown = static_cast<uint32_t*>(FixedNewArray(size_t(capacity), 4, kMayFail));
        if (!grown) {
            TraceAssert();
            return nullptr;
        }
        if (m_used)
            std::memcpy(grown, m_words, size_t(m_used) * 4);
        FixedFree(m_words);
        m_words = grown;
        m_capacity = capacity;
    }
    auto* command = reinterpret_cast<Command*>(m_words + m_used);
    std::memset(static_cast<void*>(command), 0, sizeof(Command));
    command->code = uint8_t(code);
    command->words = uint8_t(words);
    m_last = m_used;
    m_used += words;
    m_count++;
    return command;
}

void DrawCommandBuffer::Appended(SObject* node)
{
    m_hitTests = 0;
    m_boundsDirty = m_strokeKinds & kPointedStrokes;
    m_onDevice.Forget();
    if (m_outline && node->cachedEdges && node->cachedEdges == m_outline->edges)
        FreeCopiedOutlines(*node);
    else
        node->FreeCachedEdges();
    MarkGrown(*node);
}

void DrawCommandBuffer::AddStrokedBounds(const IntRect& bounds)
{
    IntRect stroked = bounds;
    stroked.Inflate((m_lineWidth + 1) / 2);
    m_bounds.UnionWith(stroked);
}

// Content below SWF 8 knows one rectangle: that of the points, wider by the whole line.
void DrawCommandBuffer::AddSegmentBounds(SObject* node, const IntRect& exact, const IntRect& legacy)
{
    if (node->GetSwfVersion() >= 8) {
        m_edgeBounds.UnionWith(exact);
        AddStrokedBounds(exact);
    } else {
        IntRect wide = legacy;
        wide.Inflate(m_lineWidth);
        m_bounds.UnionWith(wide);
        m_edgeBounds = m_bounds;
    }
}

void DrawCommandBuffer::BeginFill(SObject* node, uint32_t rgb, double alpha, bool noFill)
{
    if (auto* c = Append<SolidFillCommand>(DrawCommand::kSolidFill)) {
        c->noFill = noFill;
        c->alpha = StoredAlpha(alpha);
        c->color = rgb & 0xffffff;
        Appended(node);
    }
}

void DrawCommandBuffer::BeginGradientFill(SObject* node, bool linear, int count, const uint32_t* colors,
    const double* alphas, const double* ratios, const Matrix2D& matrix, bool noFill, uint32_t flags, bool isLineStyle)
{
    if (count < 0 || count > GradientRecord::kMaxStops)
        return;
    GradientRecord record;
    record.count = uint8_t(count);
    for (int i = 0; i < count; i++) {
        if (!(ratios[i] >= 0 && ratios[i] <= 255))
            return;
        record.ratios[i] = uint8_t(ratios[i]);
        record.colors[i] = uint32_t(StoredAlpha(alphas[i]) / 100) << 24 | (colors[i] & 0xffffff);
    }
    // Before the command, which must name nothing that memory was too short for.
    const uint32_t place = CopyMatrix(matrix);
    auto* const copy = static_cast<GradientRecord*>(FixedAlloc(sizeof(GradientRecord)));
    *copy = record;
    auto* c = Append<GradientFillCommand>(DrawCommand::kGradientFill);
    if (!c) {
        FixedFree(copy);
        return FixedFree(FromWord<Matrix2D>(place));
    }
    c->isLineStyle = isLineStyle;
    c->linear = linear;
    c->matrix = place;
    c->record = ToWord(copy);
    c->flags = flags;
    c->noFill = noFill || count == 0;
    Appended(node);
}

void DrawCommandBuffer::BeginBitmapFill(
    SObject* node, BitmapDataLink* link, const Matrix2D& matrix, bool clamp, bool smooth, bool isLineStyle)
{
    const uint32_t place = CopyMatrix(matrix);
    auto* c = Append<BitmapFillCommand>(DrawCommand::kBitmapFill);
    if (!c) {
        delete link;
        return FixedFree(FromWord<Matrix2D>(place));
    }
    c->isLineStyle = isLineStyle;
    c->clamp = clamp;
    c->smooth = smooth;
    c->matrix = place;
    c->link = ToWord(link);
    if (!link->user)
        link->SetUser(node);
    Appended(node);
}

void DrawCommandBuffer::BeginShaderFill(
    SObject* node, ShaderFillHooks* shader, const Matrix2D& matrix, bool isLineStyle)
{
    const uint32_t place = CopyMatrix(matrix);
    auto* c = Append<ShaderFillCommand>(DrawCommand::kShaderFill);
    if (!c) {
        shader->Release();
        return FixedFree(FromWord<Matrix2D>(place));
    }
    c->isLineStyle = isLineStyle;
    c->shader = ToWord(shader);
    c->matrix = place;
    Appended(node);
}

void DrawCommandBuffer::EndFill(SObject* node)
{
    if (Append<EndFillCommand>(DrawCommand::kEndFill))
        Appended(node);
}

void DrawCommandBuffer::LineStyle(
    SObject* node, int thickness, uint32_t rgb, double alpha, bool noLine, int flags, int miterLimit)
{
    auto* c = Append<LineStyleCommand>(DrawCommand::kLineStyle);
    if (!c)
        return;
    const bool miter = (flags & kLineJoinMask) == kLineJoinMiter;
    c->noLine = noLine;
    c->miterLimit = miter ? uint16_t(std::clamp(miterLimit, 256, 0xffff)) : 0;
    c->flags = uint16_t(flags);
    c->thickness = int16_t(std::clamp(thickness, 0, 255) * 20);
    c->alpha = int16_t(StoredAlpha(alpha));
    c->color = rgb & 0xffffff;

    m_lineWidth = noLine ? 0 : c->thickness;
    m_widestLine = std::max(m_widestLine, m_lineWidth);
    m_mostMiterLimit = std::max(m_mostMiterLimit, int(c->miterLimit));
    if (!noLine && IsPointedLine(flags))
        m_strokeKinds |= kPointedStrokes;
    if (!noLine && (flags & kLinePixelHinting))
        m_strokeKinds |= kHintedStrokes;
    if (flags & kLineScaleMask)
        m_strokeKinds |= kNonScalingStrokes;
    if ((flags & kLineScaleMask) != kLineScaleMask)
        m_strokeKinds |= kScalingStrokes;
    Appended(node);
}

void DrawCommandBuffer::MoveTo(SObject* node, IntPoint to, bool marker)
{
    auto* c = Append<MoveCommand>(DrawCommand::kMove);
    if (!c)
        return;
    c->marker = marker;
    c->to = to;
    if (!marker)
        m_pen = to;
    Appended(node);
}

void DrawCommandBuffer::LineTo(SObject* node, IntPoint to, bool stroked)
{
    auto* c = Append<LineCommand>(DrawCommand::kLine);
    if (!c)
        return;
    c->stroked = stroked;
    c->to = to;
    IntRect bounds;
    bounds.Set(m_pen.x, m_pen.y, to.x, to.y);
    AddSegmentBounds(node, bounds, bounds);
    m_pen = to;
    Appended(node);
}

void DrawCommandBuffer::CurveTo(SObject* node, IntPoint control, IntPoint to)
{
    auto* c = Append<CurveCommand>(DrawCommand::kCurve);
    if (!c)
        return;
    c->control = control;
    c->to = to;
    Curve curve;
    curve.Set(m_pen, control, to);
    AddSegmentBounds(node, curve.GetTightBounds(), curve.GetControlBounds());
    m_pen = to;
    Appended(node);
}

void DrawCommandBuffer::CubicCurveTo(SObject* node, IntPoint control1, IntPoint control2, IntPoint to)
{
    auto* c = Append<CubicCommand>(DrawCommand::kCubic);
    if (!c)
        return;
    c->control1 = control1;
    c->control2 = control2;
    c->to = to;
    const auto point = [](IntPoint p) { return FloatPoint { float(p.x), float(p.y) }; };
    const FloatCubic cubic = { point(m_pen), point(control1), point(control2), point(to) };
    const IntRect bounds = cubic.GetBounds().ToIntRect();
    m_edgeBounds.UnionWith(bounds);
    AddStrokedBounds(bounds);
    m_pen = to;
    Appended(node);
}

void DrawCommandBuffer::DrawPath(
    SObject* node, const int32_t* commands, int commandCount, const double* data, int dataCount, int winding)
{
    if (winding != 1 && winding != 2)
        TraceAssert();
    if (commandCount <= 0 || dataCount < 2)
        return;
    const auto* last = m_last >= 0 ? reinterpret_cast<const DrawCommand*>(m_words + m_last) : nullptr;
    const bool continues = last && last->code == DrawCommand::kPath && last->As<PathCommandRecord>().winding == winding;
    if (!continues)
        MoveTo(node, {}, true);
    if (!m_pathData)
        m_pathData = new TriangleData(Collector::Of(node));

    const WordRange codes = { m_pathData->indices.Count(), m_pathData->indices.Count() + commandCount };
    std::copy_n(commands, commandCount, m_pathData->indices.Extend(commandCount));
    const WordRange points = { m_pathData->vertices.Count(), m_pathData->vertices.Count() + dataCount };
    float* vertices = m_pathData->vertices.Extend(dataCount);
    for (int i = 0; i < dataCount; i++)
        vertices[i] = ToTwips(data[i]);

    auto* c = Append<PathCommandRecord>(DrawCommand::kPath);
    if (!c)
        return;
    c->commands = codes;
    c->coordinates = points;
    c->winding = winding;
    c->continues = continues;
    AddPathBounds(node, *c);
    Appended(node);
}

void DrawCommandBuffer::AddPathBounds(SObject* node, const PathCommandRecord& path)
{
    const int version = node->GetPlayer()->GetSwfVersion();
    FloatPoint pen = { float(m_pen.x), float(m_pen.y) };
    int next = path.coordinates.begin;
    for (int i = path.commands.begin; i < path.commands.end; i++) {
        const int32_t command = m_pathData->indices[i];
        const int pairs = PathCommandPairs(command);
        if (pairs < 0 || next + 2 * pairs > path.coordinates.end)
            break;
        const auto point = [&](int pair) {
            return FloatPoint { m_pathData->vertices[next + 2 * pair], m_pathData->vertices[next + 2 * pair + 1] };
        };
        if (pairs == 0)
            continue;
        const FloatPoint end = point(pairs - 1);
        IntRect bounds;
        if (command == kPathCurveTo) {
            Curve curve;
            curve.SetFromFloat(pen, point(0), end);
            bounds = curve.GetTightBounds();
        } else if (command == kPathCubicCurveTo && version >= 13) {
            bounds = FloatCubic { pen, point(0), point(1), end }.GetBounds().ToIntRect();
        } else if (command == kPathLineTo || command == kPathWideLineTo) {
            bounds.Set(RoundToInt(pen.x), RoundToInt(pen.y), RoundToInt(end.x), RoundToInt(end.y));
        }
        m_edgeBounds.UnionWith(bounds);
        AddStrokedBounds(bounds);
        if (command != kPathCubicCurveTo || version >= 13)
            pen = end;
        next += 2 * pairs;
    }
    m_pen = {};
}

void DrawCommandBuffer::DrawTriangles(SObject* node, const double* vertices, int vertexCount, const int32_t* indices,
    int indexCount, const double* uvt, int uvtCount, int culling)
{
    if (vertexCount <= 0) {
        TraceAssert();
        return;
    }
    MoveTo(node, {}, true);
    if (!m_pathData)
        m_pathData = new TriangleData(Collector::Of(node));
    TriangleData& data = *m_pathData;
    const WordRange pointRange = { data.vertices.Count(), data.vertices.Count() + vertexCount };
    const WordRange indexRange = { data.indices.Count(), data.indices.Count() + indexCount };
    const WordRange uvtRange = { data.uvt.Count(), data.uvt.Count() + uvtCount };
    IntRect bounds;
    float* points = data.vertices.Extend(vertexCount);
    for (int i = 0; i < vertexCount; i++)
        points[i] = ToTwips(vertices[i]);
    for (int i = 0; i + 1 < vertexCount; i += 2)
        bounds.AddPoint({ RoundToInt(points[i]), RoundToInt(points[i + 1]) });
    if (indexCount > 0)
        std::copy_n(indices, indexCount, data.indices.Extend(indexCount));
    if (uvtCount > 0)
        std::transform(uvt, uvt + uvtCount, data.uvt.Extend(uvtCount), [](double v) { return float(v); });

    // Only now: a command names nothing that memory was too short for.
    auto* c = Append<TrianglesCommand>(DrawCommand::kTriangles);
    if (!c)
        return;
    c->vertices = pointRange;
    c->indices = indexRange;
    c->uvt = uvtRange;
    c->culling = culling;
    m_edgeBounds.UnionWith(bounds);
    AddStrokedBounds(bounds);
    Appended(node);
}

DrawCommandBuffer* DrawCommandBuffer::CopyTo(SObject* node) const
{
    auto* copy = new DrawCommandBuffer(node);
    if (m_used) {
        copy->m_words = static_cast<uint32_t*>(FixedNewArray(size_t(m_used), 4));
        std::memcpy(copy->m_words, m_words, size_t(m_used) * 4);
        copy->m_capacity = m_used;
    }
    if (m_pathData) {
        copy->m_pathData = new TriangleData(Collector::Of(node));
        copy->m_pathData->CopyFrom(*m_pathData);
    }
    copy->m_used = m_used;
    copy->m_last = m_last;
    copy->m_count = m_count;
    copy->m_bounds = m_bounds;
    copy->m_edgeBounds = m_edgeBounds;
    copy->m_pen = m_pen;
    copy->m_lineWidth = m_lineWidth;
    copy->m_widestLine = m_widestLine;
    copy->m_mostMiterLimit = m_mostMiterLimit;
    copy->m_strokeKinds = m_strokeKinds;
    copy->m_boundsDirty = m_boundsDirty;

    // What a record owns, the copy owns once more.
    for (const DrawCommand* c = copy->First(); c; c = copy->Next(c)) {
        auto* command = const_cast<DrawCommand*>(c);
        if (c->code == DrawCommand::kGradientFill) {
            auto* gradient = static_cast<GradientFillCommand*>(command);
            auto* record = static_cast<GradientRecord*>(FixedAlloc(sizeof(GradientRecord)));
            *record = *FromWord<GradientRecord>(gradient->record);
            gradient->record = ToWord(record);
            gradient->matrix = CopyMatrix(*FromWord<Matrix2D>(gradient->matrix));
        } else if (c->code == DrawCommand::kBitmapFill) {
            auto* bitmap = static_cast<BitmapFillCommand*>(command);
            bitmap->link = ToWord(FromWord<BitmapDataLink>(bitmap->link)->CopyFor(node));
            bitmap->matrix = CopyMatrix(*FromWord<Matrix2D>(bitmap->matrix));
        } else if (c->code == DrawCommand::kShaderFill) {
            auto* shader = static_cast<ShaderFillCommand*>(command);
            FromWord<ShaderFillHooks>(shader->shader)->AddRef();
            shader->runners = 0; // made again when drawn
            shader->matrix = CopyMatrix(*FromWord<Matrix2D>(shader->matrix));
        }
    }
    return copy;
}

// ---- Bounds and edges

void DrawCommandBuffer::UpdateBounds(SObject* node)
{
    m_boundsDirty = false;
    DrawTransform identity;
    identity.Reset(node->GetPlayer());
    const IntRect bounds = MeasureOn(node, identity.matrix, m_measure, false);
    if (!bounds.IsEmpty())
        m_bounds = bounds;
}

// Of a drawing that has only grown, what is new is measured.
IntRect DrawCommandBuffer::MeasureOn(SObject* node, const Matrix2D& toDevice, DrawingPause*& pause, bool isOnDevice)
{
    using Form = DrawingEdges::Form;
    if (!pause || pause->toDevice != toDevice) {
        delete std::exchange(pause, nullptr);
        pause = new DrawingPause;
        pause->toDevice = toDevice;
    }
    DrawTransform transform;
    transform.matrix = toDevice;
    DrawingEdges edges(*this, node, transform, nullptr, isOnDevice ? Form::onDevice : Form::bounds);
    edges.RunOn(*pause);
    return edges.GetBounds();
}

IntRect DrawCommandBuffer::MeasureOnDevice(SObject* node, const Matrix2D& toDevice, const Scale9Mapping* scale9)
{
    if (scale9) {
        DrawTransform transform;
        transform.matrix = toDevice;
        DrawingEdges edges(*this, node, transform, scale9, DrawingEdges::Form::onDevice);
        edges.Run();
        return edges.GetBounds();
    }
    const int step = m_strokeKinds & kHintedStrokes ? GetAntialiasScale(node->GetDisplay(), node->GetPlayer()) : 1;
    return m_onDevice.Get(toDevice, step, [&] { return MeasureOn(node, toDevice, m_measureOnDevice, true); });
}

IntRect DrawCommandBuffer::GetBounds(SObject* node, Strokes strokes)
{
    if (m_boundsDirty)
        UpdateBounds(node);
    return strokes == Strokes::with || node->GetSwfVersion() < 8 ? m_bounds : m_edgeBounds;
}

void DrawCommandBuffer::BuildEdges(
    SObject* node, DrawTransform& transform, const Scale9Mapping* scale9, bool areasOnly, bool plainFills)
{
    using Form = DrawingEdges::Form;
    const Form form = areasOnly ? Form::areas : plainFills ? Form::plain : Form::drawing;
    const bool mayGoOn = form == Form::drawing && !scale9 && IsLong();
    if (!mayGoOn || !m_outline || !node->cachedEdges || node->cachedEdges != m_outline->edges
        || m_outline->toDevice != transform.matrix) {
        FreeOutline(*node);
        delete std::exchange(m_outline, nullptr);
    }
    DrawingEdges edges(*this, node, transform, scale9, form);
    if (!mayGoOn)
        return edges.Run();
    if (!m_outline) {
        m_outline = new DrawingPause;
        m_outline->toDevice = transform.matrix;
    }
    edges.RunOn(*m_outline);
}

bool DrawCommandBuffer::HasMoreThanEdges() const
{
    return m_outline && m_outline->end.next != m_used;
}

// ---- Long drawings

// So long that it pays to look which parts are wanted.
bool DrawCommandBuffer::IsLong() const
{
    constexpr int kLong = 200;
    return m_count >= kLong;
}

void DrawCommandBuffer::FreeNear()
{
    m_near.Clear();
    m_nearAreas.Clear();
}

const DrawingParts& DrawCommandBuffer::ReadParts(SObject* node)
{
    if (!m_parts)
        m_parts = new DrawingParts;
    if (m_parts->end.next != m_used) {
        DrawTransform identity;
        identity.Reset(node->GetPlayer());
        DrawingEdges(*this, node, identity, nullptr, DrawingEdges::Form::parts).ReadParts(*m_parts, m_shownTo);
    }
    return *m_parts;
}

void DrawCommandBuffer::TakeGrowth(SObject* node, const Matrix2D& toDevice, DirtyRectList& changed)
{
    const DrawingParts& parts = ReadParts(node);
    DrawTransform transform;
    transform.matrix = toDevice;
    DrawingEdges(*this, node, transform, nullptr, DrawingEdges::Form::onDevice).MeasureSince(parts.shown, changed);
    NoteShown();
}

bool DrawCommandBuffer::HitTestOnce(SObject* node, DrawTransform& transform, IntPoint point, bool areasOnly)
{
    m_hitTests++;
    using Form = DrawingEdges::Form;
    const OutlineAside aside(*node);
    DrawingEdges edges(*this, node, transform, nullptr, areasOnly ? Form::areas : Form::plain);
    edges.RunNear(ReadParts(node), { point.x, point.x, point.y, point.y });
    return EdgeListHitTest(node->cachedEdges, node->cachedFills, point);
}

const ShapeList* DrawCommandBuffer::BuildNear(
    SObject* node, DrawTransform& transform, const IntRect& area, bool areasOnly)
{
    constexpr int32_t kFarthest = 32000; // the edges of older content are cut beyond that
    ShapeList& near = areasOnly ? m_nearAreas : m_near;
    near.Clear();
    if (!IsLong() || !IntRect { -kFarthest, kFarthest, -kFarthest, kFarthest }.ContainsRect(area))
        return nullptr;
    const OutlineAside aside(*node);
    const DrawingParts& parts = ReadParts(node);
    using Form = DrawingEdges::Form;
    DrawingEdges edges(*this, node, transform, nullptr, areasOnly ? Form::areas : Form::drawing);
    if (4 * edges.CountNear(parts, area) > parts.Count())
        return nullptr;
    edges.RunNear(parts, area);
    near.edges = std::exchange(node->cachedEdges, nullptr);
    near.fills = std::exchange(node->cachedFills, nullptr);
    return &near;
}
