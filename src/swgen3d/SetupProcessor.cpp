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
            made.code = builder.Code();
        }
        if (!made.code)
            return false;
        routine = m_setupRoutines.Insert(key, made);
    }
    m_setupRoutine = reinterpret_cast<SetupRoutine>(routine->code);
    return true;
}

int SetupProcessor::SetupBatch(const ProcessedVertex* vertices, int count, SetupRecord* records, int& area) const
{
    int accepted = 0;
    for (int i = 0; i < count; i++, vertices += 3) {
        if (SetupTriangle(records[accepted], vertices, area))
            accepted++;
    }
    return accepted;
}

// Clipped positions lie inside the picture. Rounding can't take them out, nor a w that is nearly 0.
SetupProcessor::Point SetupProcessor::Project(const Clipper::Position& position) const
{
    const float reciprocal = position.w == 0 ? 0 : 1 / position.w;
    const auto place = [=](float scale, float value) {
        const float limit = std::abs(scale);
        const float units = std::floor(scale * value * reciprocal + 0.5f);
        return int(units > -limit ? std::min(units, limit) : -limit);
    };
    return { place(m_scaleX, position.x) + m_offsetX, place(m_scaleY, position.y) + m_offsetY };
}

bool SetupProcessor::SetupTriangle(SetupRecord& record, const ProcessedVertex* triangle, int& area) const
{
    const ProcessedVertex& v0 = triangle[0];
    const ProcessedVertex& v1 = triangle[1];
    const ProcessedVertex& v2 = triangle[2];
    // All finite, and no side of the picture that all of them lie beyond.
    if ((v0.clipFlags & v1.clipFlags & v2.clipFlags) != kFinite)
        return false;

    const float* const p0 = v0.position;
    const float* const p1 = v1.position;
    const float* const p2 = v2.position;
    const float determinant = p0[3] * (p1[0] * p2[1] - p2[0] * p1[1]) + p1[3] * (p2[0] * p0[1] - p0[0] * p2[1])
        + p2[3] * (p0[0] * p1[1] - p1[0] * p0[1]);
    const CullMode cull = m_setupState.cullMode;
    if (!(determinant > 0 || determinant < 0) || (cull == CullMode::kKeepPositive && determinant < 0)
        || (cull == CullMode::kKeepNegative && determinant > 0))
        return false;

    // Clipping changes which pixels are covered, never their values.
    Clipper::Polygon polygon;
    for (int i = 0; i < 3; i++) {
        const float* const position = triangle[i].position;
        polygon.corners[i] = { position[0], position[1], position[2], position[3] };
    }
    polygon.count = 3;
    if (!m_clipper.Clip(polygon, v0.clipFlags | v1.clipFlags | v2.clipFlags))
        return false;

    Point points[Clipper::kMaxVertices];
    int top = INT32_MAX;
    int bottom = INT32_MIN;
    int left = INT32_MAX;
    int right = INT32_MIN;
    for (int i = 0; i < polygon.count; i++) {
        points[i] = Project(polygon.corners[i]);
        top = std::min(top, points[i].y);
        bottom = std::max(bottom, points[i].y);
        left = std::min(left, points[i].x);
        right = std::max(right, points[i].x);
    }
    top = (top + 15) >> 4;
    bottom = (bottom + 15) >> 4;
    if (top >= bottom || top < 0 || bottom > kMaxTargetRows)
        return false;
    for (int i = 0; i < polygon.count; i++) {
        const Point& next = points[(i + 1) % polygon.count];
        if (determinant > 0)
            WalkEdge(record, points[i], next);
        else
            WalkEdge(record, next, points[i]);
    }
    const auto isEmpty = [&](int row) { return record.Span(row).left >= record.Span(row).right; };
    while (top < bottom && isEmpty(top))
        top++;
    while (top < bottom && isEmpty(bottom - 1))
        bottom--;
    if (top == bottom)
        return false;
    area += (bottom - top) * (((right - left) >> 5) + 1);

    record.firstRow = top;
    record.endRow = bottom;
    // The pairs of rows that reach beyond the triangle find nothing there.
    record.Span(top - 1) = { record.Span(top).left, record.Span(top).left };
    record.Span(bottom) = { record.Span(bottom - 1).left, record.Span(bottom - 1).left };
    if (m_setupState.isTwoSided) {
        record.frontMask = determinant < 0 ? ~uint64_t(0) : 0;
        record.backMask = ~record.frontMask;
    }
    m_setupRoutine(&m_setupState, &record, triangle);
    return true;
}

// Edges that go up hold the left ends of the rows, those that go down the right ones.
void SetupProcessor::WalkEdge(SetupRecord& record, Point from, Point to)
{
    const bool isLeft = to.y > from.y;
    if (!isLeft)
        std::swap(from, to);
    const int top = (from.y + 15) >> 4;
    const int bottom = (to.y + 15) >> 4;
    if (top >= bottom)
        return;
    // The column where the edge crosses a row, in whole numbers: quotient, and what is left over.
    const int64_t width = to.x - from.x;
    const int64_t height = to.y - from.y;
    const int64_t divisor = height * 16;
    const int64_t start = width * (-from.y & 15) + height * from.x;
    int64_t x = start / divisor;
    if (x * divisor < start)
        x++;
    int64_t error = start - x * divisor;
    int64_t step = width * 16 / divisor;
    int64_t rest = width * 16 - step * divisor;
    if (rest < 0) {
        step--;
        rest += divisor;
    }
    for (int y = top; y < bottom; y++) {
        RowSpan& span = record.Span(y);
        (isLeft ? span.left : span.right) = int16_t(x);
        error += rest;
        x += step;
        if (error > 0) {
            error -= divisor;
            x++;
        }
    }
}
