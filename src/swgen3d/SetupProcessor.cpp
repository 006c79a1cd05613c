#include "swgen3d/SetupProcessor.h"

#include <algorithm>
#include <cmath>

void SetupProcessor::SetViewport(float scaleX, float scaleY, int offsetX, int offsetY)
{
    m_scaleX = scaleX;
    m_scaleY = scaleY;
    m_offsetX = offsetX;
    m_offsetY = offsetY;
}

// All that the builder reads.
SetupProcessor::Key SetupProcessor::MakeKey() const
{
    const RenderState& state = m_setupState;
    Key key;
    key.Add(state.IsTriangleDraw(), 1);
    key.Add(state.DepthTestActive() || state.FogNeedsDepth(), 1);
    key.Add(state.TexCoordsPerspective(), 1);
    key.Add(state.ColoursPerspective(), 1);
    key.Add(state.FogPerspective(), 1);
    key.Add(state.FogUsed(), 1);
    key.Add(state.UsedTexCoords(), 32);
    key.Add(state.UsedColours(), 8);
    for (uint8_t mask : state.wrapMasks)
        key.Add(mask, 4);
    key.Finish();
    return key;
}

bool SetupProcessor::UpdateSetupRoutine()
{
    const Key key = MakeKey();
    const Routine* routine = m_setupRoutines.Find(key);
    if (!routine) {
        Routine made {};
        {
            SetupRoutineBuilder builder(m_setupState);
            builder.Generate();
            made = { builder.Code(), uint32_t(m_setupState.SetupRecordSize()) };
        }
        if (!made.code)
            return false;
        routine = m_setupRoutines.Insert(key, made);
    }
    m_setupRoutine = reinterpret_cast<SetupRoutine>(routine->code);
    m_recordSize = int32_t(routine->detail);
    return true;
}

void SetupProcessor::SetupTriangles(const ProcessedVertex* vertices, int count, TriangleBatch& batch) const
{
    for (int i = 0; i < count; i++)
        SetupTriangle(vertices + i * 3, batch);
}

static int RoundedDown(float value)
{
    const int whole = int(value);
    return whole - (float(whole) > value);
}

// Clipped positions lie inside the picture. Rounding can't take them out, nor a w that is nearly 0.
SetupProcessor::Point SetupProcessor::Project(const Clipper::Position& position) const
{
    const float reciprocal = position.w == 0 ? 0 : 1 / position.w;
    const auto place = [=](float scale, float value) {
        const float limit = std::abs(scale);
        const float units = scale * value * reciprocal + 0.5f;
        return RoundedDown(units > -limit ? std::min(units, limit) : -limit);
    };
    return { place(m_scaleX, position.x) + m_offsetX, place(m_scaleY, position.y) + m_offsetY };
}

// Clipping changes which pixels are covered, never their values.
int SetupProcessor::FindCorners(const ProcessedVertex* triangle, Point* corners) const
{
    const uint32_t flags = triangle[0].clipFlags | triangle[1].clipFlags | triangle[2].clipFlags;
    Clipper::Polygon polygon;
    for (int i = 0; i < 3; i++) {
        const float* const position = triangle[i].position;
        polygon.corners[i] = { position[0], position[1], position[2], position[3] };
    }
    polygon.count = 3;
    if ((flags != kFinite || m_clipper.HasUserPlanes()) && !m_clipper.Clip(polygon, flags))
        return 0;
    for (int i = 0; i < polygon.count; i++)
        corners[i] = Project(polygon.corners[i]);
    return polygon.count;
}

void SetupProcessor::SetupTriangle(const ProcessedVertex* triangle, TriangleBatch& batch) const
{
    // All finite, and no side of the picture that all of them lie beyond.
    if ((triangle[0].clipFlags & triangle[1].clipFlags & triangle[2].clipFlags) != kFinite)
        return;

    const float* const p0 = triangle[0].position;
    const float* const p1 = triangle[1].position;
    const float* const p2 = triangle[2].position;
    const float determinant = p0[3] * (p1[0] * p2[1] - p2[0] * p1[1]) + p1[3] * (p2[0] * p0[1] - p0[0] * p2[1])
        + p2[3] * (p0[0] * p1[1] - p1[0] * p0[1]);
    const CullMode cull = m_setupState.cullMode;
    if (!(determinant > 0 || determinant < 0) || (cull == CullMode::kKeepPositive && determinant < 0)
        || (cull == CullMode::kKeepNegative && determinant > 0))
        return;

    Point corners[Clipper::kMaxVertices];
    const int count = FindCorners(triangle, corners);
    if (count == 0)
        return;
    Point low = corners[0];
    Point high = corners[0];
    for (int i = 1; i < count; i++) {
        low = { std::min(low.x, corners[i].x), std::min(low.y, corners[i].y) };
        high = { std::max(high.x, corners[i].x), std::max(high.y, corners[i].y) };
    }
    const int top = (low.y + 15) >> 4;
    const int bottom = (high.y + 15) >> 4;
    if (top >= bottom || top < 0 || bottom > kMaxTargetRows || (low.x + 15) >> 4 >= (high.x + 15) >> 4)
        return;
    SetupRecord* const place = batch.NextRecord(top, bottom);
    if (!place)
        return;
    SetupRecord& record = *place;
    for (int i = 0; i < count; i++) {
        const Point& next = corners[i + 1 < count ? i + 1 : 0];
        if (determinant > 0)
            WalkEdge(record, corners[i], next);
        else
            WalkEdge(record, next, corners[i]);
    }
    // Rows without any pixel do no harm, and to look for them takes longer than to draw them. But of
    // tiny triangles most have nothing else.
    const auto isEmpty = [&](int row) { return record.Span(row).left >= record.Span(row).right; };
    if (bottom - top == 1 && isEmpty(top))
        return;

    // The pairs of rows that reach beyond the triangle find nothing there.
    record.Span(top - 1) = { record.Span(top).left, record.Span(top).left };
    record.Span(bottom) = { record.Span(bottom - 1).left, record.Span(bottom - 1).left };
    if (m_setupState.isTwoSided) {
        record.frontMask = determinant < 0 ? ~uint64_t(0) : 0;
        record.backMask = ~record.frontMask;
    }
    m_setupRoutine(&m_setupState, &record, triangle);
    batch.AddRecord(record, m_recordSize, (bottom - top) * (((high.x - low.x) >> 5) + 1));
}

// Edges that go up hold the left ends of the rows, those that go down the right ones: the first
// column at or behind the edge.
void SetupProcessor::WalkEdge(SetupRecord& record, Point from, Point to)
{
    // Ends of rows are fractions whose parts are no smaller than 2^-21. So far below them lies an
    // edge that meets a column exactly, and all the rounding is smaller still.
    constexpr double kNothing = 1.0 / (1 << 24);

    const bool isLeft = to.y > from.y;
    if (!isLeft)
        std::swap(from, to);
    const int top = (from.y + 15) >> 4;
    const int bottom = (to.y + 15) >> 4;
    if (top >= bottom)
        return;
    const double step = double(to.x - from.x) / double(to.y - from.y);
    double column = (double(from.x) + step * double(top * 16 - from.y)) / 16 + (1 - kNothing);
    RowSpan* const spans = &record.Span(top);
    int16_t* end = isLeft ? &spans->left : &spans->right;
    for (int rows = bottom - top; rows > 0; rows--) {
        *end = int16_t(column);
        end += sizeof(RowSpan) / sizeof *end;
        column += step;
    }
}
