#include "display/Scale9Mapping.h"

#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/Node3DRecord.h"
#include "display/SObject.h"
#include "runtime/FixedDiv.h"

void Scale9Mapping::Init(DisplayHooks* player, const Matrix2D& source)
{
    grid.SetEmpty();
    for (Matrix2D& region : regionMatrix)
        MatrixIdentity(region, player);
    MatrixIdentity(preMatrix, player);
    postMatrix = source;
}

namespace {

// Where the three columns (or rows) of a stretched node begin and end. The outer ones
// keep the size they have in the content as long as there is room.
void Divide(int32_t begin, int32_t end, int32_t first, int32_t last, int32_t out[4])
{
    out[0] = begin;
    out[1] = WrapAdd(begin, first);
    out[2] = WrapSub(end, last);
    out[3] = end;
    if (out[2] < WrapAdd(out[1], 1)) {
        const int32_t share = FixedDiv(WrapSub(end, begin), WrapAdd(WrapAdd(first, last), 1));
        out[1] = WrapAdd(begin, FixedMul(share, first));
        out[2] = WrapSub(end, FixedMul(share, last));
    }
}

// What stretches the node's content. A node in space is drawn flat, and its scale comes
// with the way into space.
bool GetStretch(const SObject& node, Matrix2D& out)
{
    if (!node.matrix.IsPositiveScaleOnly())
        return false;
    if (node.Has3DTransform()) {
        Vector4 position, scale;
        Matrix3DData basis;
        if (!node.props->cacheSurface->record3D->matrix.DecomposeBasis(position, basis, scale))
            return false;
        MatrixSetScaleFloat(scale.x, scale.y, out);
        return true;
    }
    out = node.matrix;
    MatrixSet(out, MatrixGetA(out), 0, 0, MatrixGetD(out), 0, 0); // the content looks the same wherever it lies
    return true;
}

} // namespace

bool Scale9Mapping::Setup(SObject* node, const IntRect& nodeGrid)
{
    Matrix2D stretch;
    if (nodeGrid.IsEmpty() || nodeGrid.Width() < 1 || nodeGrid.Height() < 1 || !GetStretch(*node, stretch))
        return false;
    const IntRect content = node->GetScale9ContentBounds();
    if (content.IsEmpty())
        return false;
    const int32_t left = WrapSub(nodeGrid.xmin, content.xmin);
    const int32_t right = WrapSub(content.xmax, nodeGrid.xmax);
    const int32_t top = WrapSub(nodeGrid.ymin, content.ymin);
    const int32_t bottom = WrapSub(content.ymax, nodeGrid.ymax);
    if (left <= 0 || right <= 0 || top <= 0 || bottom <= 0)
        return false;

    // The corners lie where the node's matrix puts them; in between the grid decides.
    DisplayHooks* player = node->GetPlayer();
    const IntRect stretched = MatrixTransformRect(stretch, content);
    const int32_t sourceX[4] = { content.xmin, nodeGrid.xmin, nodeGrid.xmax, content.xmax };
    const int32_t sourceY[4] = { content.ymin, nodeGrid.ymin, nodeGrid.ymax, content.ymax };
    int32_t x[4], y[4];
    Divide(stretched.xmin, stretched.xmax, left, right, x);
    Divide(stretched.ymin, stretched.ymax, top, bottom, y);
    for (int row = 0; row < 3; row++) {
        for (int column = 0; column < 3; column++) {
            const IntRect from = { sourceX[column], sourceX[column + 1], sourceY[row], sourceY[row + 1] };
            const IntRect to = { x[column], x[column + 1], y[row], y[row + 1] };
            MatrixMapRect(from, to, regionMatrix[3 * row + column], player);
        }
    }
    grid = nodeGrid;

    // The regions have applied the node's scale, and the transform contains it again.
    Matrix2D undo, outer = postMatrix;
    if (!MatrixInvert(stretch, undo, player))
        return false;
    MatrixConcat(undo, outer, postMatrix);
    return true;
}

int Scale9Mapping::RegionOf(IntPoint p) const
{
    const int column = p.x <= grid.xmin ? 0 : p.x < grid.xmax ? 1 : 2;
    const int row = p.y <= grid.ymin ? 0 : p.y < grid.ymax ? 1 : 2;
    return 3 * row + column;
}

IntPoint Scale9Mapping::MapPoint(IntPoint p) const
{
    const IntPoint inGrid = MatrixTransformPoint(preMatrix, p);
    return MatrixTransformPoint(postMatrix, MatrixTransformPoint(regionMatrix[RegionOf(inGrid)], inGrid));
}

FloatPoint Scale9Mapping::MapPoint(FloatPoint p) const
{
    const auto through = [](const Matrix2D& m, FloatPoint v) { return FloatMatrix::FromMatrix2D(m).TransformPoint(v); };
    const FloatPoint inGrid = through(preMatrix, p);
    const int region = RegionOf({ RoundToInt(inGrid.x), RoundToInt(inGrid.y) });
    return through(postMatrix, through(regionMatrix[region], inGrid));
}

int32_t Scale9Mapping::TransformWidth(int32_t width) const
{
    Matrix2D pre = preMatrix, post = postMatrix, both;
    MatrixConcat(pre, post, both);
    return MatrixTransformWidth(both, width);
}
