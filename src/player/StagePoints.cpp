#include "player/StagePoints.h"

#include "display/Node3DRecord.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/Numbers.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"

#include "display/SObject.h"

namespace {

// What lies in space is seen on the window, whose pixels may be larger or smaller than the
// stage's.
struct WindowScale {
    explicit WindowScale(const SObject* node)
        : view(node->GetDisplay()->viewMatrix)
        , x(MatrixGetA(view))
        , y(MatrixGetD(view))
    {
    }
    FloatPoint ToPixels(FloatPoint twips) const
    {
        return { float(twips.x * x + view.tx), float(twips.y * y + view.ty) };
    }
    FloatPoint ToTwips(FloatPoint pixels) const
    {
        return x == 0 || y == 0 ? FloatPoint()
                                : FloatPoint { float((pixels.x - view.tx) / x), float((pixels.y - view.ty) / y) };
    }

    const Matrix2D& view;
    const double x;
    const double y;
};

} // namespace

void LocalToGlobal(SObject* node, IntPoint& point, bool use3D)
{
    if (use3D && node->HasPerspective()) {
        const FloatPoint shown
            = WindowScale(node).ToTwips(ProjectPoint(*node, { float(point.x) / 20, float(point.y) / 20 }));
        point = { RoundToInt(shown.x), RoundToInt(shown.y) };
        return;
    }
    Matrix2D matrix;
    node->GetMatrixToStage(matrix);
    point = MatrixTransformPoint(matrix, point);
}

void GlobalToLocal(SObject* node, IntPoint& point, bool use3D)
{
    FloatPoint exact = { float(point.x), float(point.y) };
    GlobalToLocalFloat(node, exact, use3D);
    point = { RoundToInt(exact.x), RoundToInt(exact.y) };
}

void GlobalToLocalFloat(SObject* node, FloatPoint& point, bool use3D)
{
    if (use3D && node->HasPerspective()) {
        const FloatPoint local = UnprojectPoint(*node, WindowScale(node).ToPixels(point));
        point = { local.x * 20, local.y * 20 };
        return;
    }
    Matrix2D matrix;
    node->GetMatrixToStage(matrix);
    const double a = MatrixGetA(matrix), b = MatrixGetB(matrix), c = MatrixGetC(matrix), d = MatrixGetD(matrix);
    const double determinant = a * d - b * c;
    if (determinant == 0) {
        PlayerTrace("Assert: %s\n", "Non-invertible matrix in MatrixInvert (see geom for details)");
        return;
    }
    const double x = double(point.x) - matrix.tx;
    const double y = double(point.y) - matrix.ty;
    point = { float((d * x - c * y) / determinant), float((a * y - b * x) / determinant) };
}

void LocalToGlobalRect(SObject* node, IntRect& out, bool pixels)
{
    out = node->GetStageBounds(false);
    if (out.IsEmpty() || !pixels || node->GetPlayer()->GetSwfVersion() > 10)
        return;
    for (int32_t* edge : { &out.xmin, &out.xmax, &out.ymin, &out.ymax })
        *edge /= 20;
}
