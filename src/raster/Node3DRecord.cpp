#include "raster/Node3DRecord.h"

#include "raster/PerspectiveProjection.h"

// Corners behind the eye are left out.
bool Node3DRecord::Project(const PerspectiveProjectionData& projection, const IntRect& rect, IntRect& out) const
{
    out.SetEmpty();
    for (int corner = 0; corner < 4 && !rect.IsEmpty(); corner++) {
        const IntPoint p = RectGetAnchorPoint(rect, corner);
        Vector4 point = concatenated.TransformHomogeneous({ float(p.x), float(p.y), 0, 1 });
        if (point.z < projection.focalLength / 20)
            continue;
        projection.ProjectPoints(&point, 1);
        out.AddPoint({ RoundToInt(point.x), RoundToInt(point.y) });
    }
    return !out.IsEmpty();
}
