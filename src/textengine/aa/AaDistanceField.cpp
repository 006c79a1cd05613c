/*
 * Turns a glyph outline into a grid of signed distances. AaFlatten maps the outline to pixels,
 * fits its stems if the placement asks for it, and replaces curves by lines. The grid then works
 * on those lines in a fixed order: Clear makes every sample far outside, AddDistances brings
 * samples near the outline closer to zero from below, and SignInside flips those within a filled
 * outline to positive. All three work in place on the caller's samples.
 */
#include "textengine/aa/AaDistanceField.h"

#include "textengine/aa/AaStemFitting.h"

#include <algorithm>
#include <cstring>

// ---- Flattening

namespace {

constexpr int kMostPieces = 1024; // of a curve; an image of 1,000 pixels needs a tenth

// A curve strays from its chord by at most half the distance d between its control point and the
// chord's middle, and n equal pieces divide that by n * n. More than sqrt(5 * d) pieces therefore
// keep the error under 0.1 pixels, unless the upper limit cuts in. With d = 20 that is 10 + 1 = 11
// pieces and an error of about 0.08. A control point in the middle of the chord gives one piece.
int PiecesOf(const AaElement& start, const AaElement& curve)
{
    const float dx = curve.cx - (start.x + curve.x) / 2;
    const float dy = curve.cy - (start.y + curve.y) / 2;
    return std::clamp(AaToInt(std::sqrt(5 * std::hypot(dx, dy))), 0, kMostPieces - 1) + 1;
}

// Writes exactly as many lines as pieces, which AaFlatten relies on for the size of its array. The
// last line takes the end point itself rather than a computed one, so the next element starts
// exactly there.
void AddCurve(const AaElement& start, const AaElement& curve, int pieces, AaElement*& to)
{
    for (int i = 1; i < pieces; i++) {
        const float t = float(i) / float(pieces);
        const float u = 1 - t;
        *to++ = { kAaLine, u * u * start.x + 2 * t * u * curve.cx + t * t * curve.x,
            u * u * start.y + 2 * t * u * curve.cy + t * t * curve.y, 0, 0 };
    }
    *to++ = { kAaLine, curve.x, curve.y, 0, 0 };
}

void MapPoint(const AaPlacement& matrix, float& x, float& y)
{
    // Kept aside because y still needs the old x.
    const float mappedX = matrix.a * x + matrix.b * y + matrix.tx;
    y = matrix.c * x + matrix.d * y + matrix.ty;
    x = mappedX;
}

} // namespace

bool AaFlatten(
    const AaContext* context, const AaNormalizedOutline& outline, const AaPlacement& placement, AaFlatOutline& out)
{
    // Set before anything can fail: the destructor of out frees its elements even after a false
    // return, so the pointer must be null by then.
    out.kind = outline.kind;
    out.strokeWidth = 0;
    out.count = 0;
    out.elements = nullptr;
    const size_t count = size_t(outline.count);
    // Fitting moves points, so it works on a copy and leaves the caller's outline as it was.
    AaWork<AaElement> mapped(count);
    if (!mapped)
        return false;
    std::copy_n(outline.Elements(), count, mapped.Data());
    for (size_t i = 0; i < count; i++) {
        MapPoint(placement, mapped[i].x, mapped[i].y);
        MapPoint(placement, mapped[i].cx, mapped[i].cy);
    }
    if (outline.kind == kAaStroked) {
        // A uniform scale applies to the stroke as it is. Otherwise the width grows by the root of
        // the area's scale: with a = 2 and d = 8 the area grows 16 times and the width 4 times.
        const bool isUniform = placement.b == 0 && placement.c == 0 && placement.a == placement.d;
        const float area = placement.a * placement.d - placement.b * placement.c;
        out.strokeWidth = outline.strokeWidth * (isUniform ? placement.a : std::sqrt(std::fabs(area)));
    }
    if (placement.gridFitType == kAaFitStrokes) {
        bool isFitted = false;
        if (outline.kind == kAaStroked) {
            AaElement low = { 0, outline.xMin, outline.yMin, 0, 0 };
            AaElement high = { 0, outline.xMax, outline.yMax, 0, 0 };
            MapPoint(placement, low.x, low.y);
            MapPoint(placement, high.x, high.y);
            isFitted = AaFitStrokedOutline(
                context, mapped.Data(), outline.count, out.strokeWidth, low.x, low.y, high.x, high.y);
        } else {
            isFitted = AaFitFilledOutline(context, mapped.Data(), outline.count, placement.pixelsPerUnit);
        }
        if (!isFitted)
            return false;
    }

    // This pass and the writing one below must choose and count pieces alike, or the array would
    // be overrun or left partly unset. Both run after the fitting, which may change how far a
    // curve bends.
    size_t flatCount = 0;
    for (size_t i = 0; i < count; i++)
        flatCount += mapped[i].verb == kAaCurve && i > 0 ? size_t(PiecesOf(mapped[i - 1], mapped[i])) : 1;
    AaWork<AaElement> flat(flatCount);
    if (!flat)
        return false;
    AaElement* to = flat.Data();
    for (size_t i = 0; i < count; i++) {
        if (mapped[i].verb == kAaCurve && i > 0)
            AddCurve(mapped[i - 1], mapped[i], PiecesOf(mapped[i - 1], mapped[i]), to);
        else
            *to++ = { i == 0 ? int32_t(kAaMove) : mapped[i].verb, mapped[i].x, mapped[i].y, 0, 0 };
    }
    out.count = int32_t(flatCount);
    out.elements = flat.Take();
    return true;
}

// ---- Distances

void AaDistanceGrid::Clear()
{
    std::fill_n(samples, size_t(columns) * size_t(rows), kFar);
}

namespace {

struct Interval {
    float from;
    float to;

    // Leaves where low <= at + step * i <= high.
    void Cut(float at, float step, float low, float high)
    {
        // With no step the value is the same at every index, so the interval stays whole or
        // becomes empty. The negated test also empties it for NaN.
        if (step == 0) {
            if (!(at >= low && at <= high))
                to = from - 1;
            return;
        }
        const float first = (low - at) / step;
        const float last = (high - at) / step;
        // A negative step swaps the two limits. With at = 1, step = -0.5 and the range 0 to 2,
        // first is 2 and last is -2, so the indices up to 2 stay.
        from = std::max(from, std::min(first, last));
        to = std::min(to, std::max(first, last));
    }
};

} // namespace

// Covers the samples whose nearest point on the endless line falls within the segment, a rectangle
// that reaches the band's width to both sides. What lies beyond the ends is left to AddVertex.
void AaDistanceGrid::AddSegment(float x0, float y0, float x1, float y1, float band)
{
    const float length = std::hypot(x1 - x0, y1 - y0);
    if (!(length > 0) || !std::isfinite(length))
        return;
    const float ux = (x1 - x0) / length;
    const float uy = (y1 - y0) / length;
    // The band is measured at a right angle to the segment, so a horizontal one reaches the full
    // band up and down, and a vertical one not at all.
    const float reachY = std::fabs(ux) * band; // of the band along y
    const int firstRow = std::max(AaToInt(std::ceil((std::min(y0, y1) - reachY) * densityY)), 0);
    const int lastRow = std::min(AaFloor((std::max(y0, y1) + reachY) * densityY), rows - 1);
    for (int row = firstRow; row <= lastRow; row++) {
        const float dy = float(row) * spacingY - y0;
        // Along the segment and away from it, at column 0 and from column to column.
        const float along = uy * dy - ux * x0;
        const float away = ux * dy + uy * x0;
        Interval columnsHere = { 0, float(columns - 1) };
        columnsHere.Cut(along, ux * spacingX, 0, length);
        columnsHere.Cut(away, -uy * spacingX, -band, band);
        // Rounding inwards keeps an empty interval empty: first then exceeds last and the loop
        // doesn't run.
        const int first = AaToInt(std::ceil(columnsHere.from));
        const int last = AaFloor(columnsHere.to);
        float* line = samples + size_t(row) * size_t(columns);
        for (int i = first; i <= last; i++)
            line[i] = std::max(line[i], -std::fabs(away - uy * spacingX * float(i)));
    }
}

// Fills the wedge outside a corner, where no segment has its nearest point. Squares are compared
// first, so the root is taken only for samples that get closer.
void AaDistanceGrid::AddVertex(float x, float y, float band)
{
    const int firstRow = std::max(AaToInt(std::ceil((y - band) * densityY)), 0);
    const int lastRow = std::min(AaFloor((y + band) * densityY), rows - 1);
    const int first = std::max(AaToInt(std::ceil((x - band) * densityX)), 0);
    const int last = std::min(AaFloor((x + band) * densityX), columns - 1);
    for (int row = firstRow; row <= lastRow; row++) {
        const float dy = float(row) * spacingY - y;
        float* line = samples + size_t(row) * size_t(columns);
        for (int i = first; i <= last; i++) {
            const float dx = float(i) * spacingX - x;
            const float held = line[i];
            const float square = dx * dx + dy * dy;
            if (square < held * held)
                line[i] = -std::sqrt(square);
        }
    }
}

// Has to run before SignInside: AddSegment keeps the larger value, so a sample already turned
// positive would never take a smaller distance.
void AaDistanceGrid::AddDistances(const AaFlatOutline& outline, float band)
{
    if (std::isnan(band))
        band = 0;
    band = std::min(std::fabs(band), std::max(float(columns) * spacingX, float(rows) * spacingY));
    if (band == 0)
        return;
    const AaElement* const elements = outline.elements;
    for (int i = 1; i < outline.count; i++) {
        if (elements[i].verb == kAaLine)
            AddSegment(elements[i - 1].x, elements[i - 1].y, elements[i].x, elements[i].y, band);
    }
    bool atStart = true;
    for (int i = 1; i < outline.count; i++) {
        const AaElement& from = elements[i - 1];
        const AaElement& to = elements[i];
        if (to.verb != kAaLine) {
            atStart = true;
            continue;
        }
        // A line without length leaves atStart as it is, so the next real line still adds the
        // start of a stroke. Filled contours need no such point, as their last line ends on it.
        if (to.x == from.x && to.y == from.y)
            continue;
        if (atStart && outline.kind == kAaStroked)
            AddVertex(from.x, from.y, band);
        atStart = false;
        AddVertex(to.x, to.y, band);
    }
}

// ---- Inside or outside

bool AaDistanceGrid::SignInside(const AaFlatOutline& outline)
{
    const size_t count = size_t(columns) * size_t(rows);
    AaWork<uint8_t> turns(count); // how the winding changes from the left
    if (!turns)
        return false;
    std::memset(turns.Data(), 0, count);
    // A point on a row belongs to the row above it.
    const auto rowPosition = [this](float y) {
        const float position = y * densityY;
        return std::fabs(position - std::nearbyint(position)) < 1e-8f ? position - 0.001f : position;
    };
    for (int i = 1; i < outline.count; i++) {
        if (outline.elements[i].verb != kAaLine)
            continue;
        const float x0 = outline.elements[i - 1].x * densityX;
        const float x1 = outline.elements[i].x * densityX;
        const float y0 = rowPosition(outline.elements[i - 1].y);
        const float y1 = rowPosition(outline.elements[i].y);
        // 255 is -1 in the wrapping arithmetic of a byte: after an upward and a downward crossing
        // the sum is 256, which is 0 again, and the sample counts as outside.
        const uint8_t turn = y0 < y1 ? 1 : 255;
        const int first = std::clamp(AaFloor(std::min(y0, y1)), -1, rows) + 1;
        const int last = std::min(AaFloor(std::max(y0, y1)), rows - 1);
        // A level line crosses no row, since first comes out above last; the zero merely avoids
        // the division.
        const float slope = y1 != y0 ? (x1 - x0) / (y1 - y0) : 0;
        for (int row = first; row <= last; row++) {
            const int column = AaToInt(x0 + (float(row) - y0) * slope + 1);
            if (column >= 0 && column < columns)
                turns[size_t(row) * size_t(columns) + size_t(column)] += turn;
        }
    }
    const uint8_t* turn = turns.Data();
    float* sample = samples;
    for (int row = 0; row < rows; row++) {
        uint8_t winding = 0;
        for (int column = 0; column < columns; column++, sample++) {
            winding = uint8_t(winding + *turn++);
            if (winding)
                *sample = -*sample;
        }
    }
    return true;
}
