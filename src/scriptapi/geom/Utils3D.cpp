#include "scriptapi/geom/Utils3D.h"

#include "scriptapi/geom/Matrix3D.h"

#include <algorithm>

VMObject* Utils3DClass::projectVector(Matrix3DObject* matrix, Vector3DObject* vector)
{
    toplevel()->checkNullArgument(matrix, "matrix");
    toplevel()->checkNullArgument(vector, "vector");
    const Vector4 p = matrix->matrix().TransformHomogeneous(ToVector4(vector));
    return MakeVector3D(toplevel(), { p.x / p.w, p.y / p.w, p.z / p.w, p.w });
}

void Utils3DClass::projectVectors(
    Matrix3DObject* matrix, DoubleVectorObject* vertices, DoubleVectorObject* projected, DoubleVectorObject* uvts)
{
    toplevel()->checkNullArgument(matrix, "matrix");
    toplevel()->checkNullArgument(vertices, "vertices");
    toplevel()->checkNullArgument(projected, "projectedVertices");
    toplevel()->checkNullArgument(uvts, "uvts");
    const uint32_t count = vertices->getLength() / 3;
    if (projected->getLength() < count * 2)
        projected->setLength(count * 2);
    if (uvts->getLength() < count * 3)
        uvts->setLength(count * 3);
    for (uint32_t i = 0; i < count; i++) {
        const Vector4 p = matrix->matrix().TransformHomogeneous({ float(vertices->readValue(i * 3)),
            float(vertices->readValue(i * 3 + 1)), float(vertices->readValue(i * 3 + 2)), 1 });
        projected->writeValue(i * 2, p.x / p.w);
        projected->writeValue(i * 2 + 1, p.y / p.w);
        uvts->writeValue(i * 3 + 2, 1 / p.w);
    }
}

VMObject* Utils3DClass::pointTowards(
    double percent, Matrix3DObject* from, Vector3DObject* target, Vector3DObject* at, Vector3DObject* up)
{
    toplevel()->checkNullArgument(from, "fromMat");
    toplevel()->checkNullArgument(target, "target");
    Matrix3DData matrix = from->matrix(), towards;
    if (PointMatrixAt(towards, target, at, up))
        matrix.Interpolate(towards, float(percent >= 0 ? std::min(percent, 1.0) : 0));
    return Matrix3DObject::create(toplevel(), matrix);
}
