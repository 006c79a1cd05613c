#include "display/PerspectiveProjection.h"

namespace {

Matrix2D Identity()
{
    Matrix2D m;
    MatrixSetScaleFloat(1, 1, m);
    return m;
}

} // namespace

PerspectiveProjectionData::PerspectiveProjectionData()
{
    Compute(10000, 10000, scale, Identity());
    computed = false;
}

PerspectiveProjectionData::PerspectiveProjectionData(const PerspectiveProjectionData& source)
    : centre(source.centre)
    , fieldOfView(source.fieldOfView)
{
    const auto twips = [&](int32_t half) { return int(2.0f * float(half) / source.scale * 20); };
    Compute(twips(source.halfWidth), twips(source.halfHeight), source.scale, Identity());
    computed = false;
}

PerspectiveProjectionData::PerspectiveProjectionData(
    double fieldOfViewDegrees, const Matrix2D& matrix, float scale, const IntRect& viewport)
    : centre { float(viewport.Width()) / 40, float(viewport.Height()) / 40 }
    , fieldOfView(fieldOfViewDegrees * 0.017453292519943295)
{
    Compute(viewport.Width(), viewport.Height(), scale, matrix);
    computed = false;
}

void PerspectiveProjectionData::Compute(int width, int height, float newScale, const Matrix2D& matrix)
{
    if (computed)
        return;
    scale = newScale;
    halfWidth = int32_t(int64_t(width) * int(scale) / 40);
    halfHeight = int32_t(int64_t(height) * int(scale) / 40);
    if (halfWidth == 0 || halfHeight == 0)
        halfWidth = halfHeight = 1; // nothing to see, but nothing to divide by either
    focalLength = projection.MakePerspective(float(halfWidth), float(halfHeight), float(fieldOfView));
    inViewport = projection;

    Matrix2D viewportScale, copy = matrix, placed;
    MatrixSetScaleFloat(float(halfWidth), float(halfHeight), viewportScale);
    MatrixConcat(viewportScale, copy, placed);
    Matrix3DData toDevice;
    toDevice.SetFrom2D(placed);
    toDevice.PrependTranslation(centre.x * scale / float(halfWidth), centre.y * scale / float(halfHeight), 0);
    projection.Append(toDevice);

    Matrix3DData plainScale;
    plainScale.SetFrom2D(viewportScale);
    inViewport.Append(plainScale);
    computed = true;
}

void PerspectiveProjectionData::ProjectPoints(Vector4* points, int count) const
{
    for (int i = 0; i < count; i++)
        points[i] = projection.TransformProjected(points[i]);
}
