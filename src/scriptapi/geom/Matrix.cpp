#include "scriptapi/geom/Matrix.h"

#include "player/CorePlayer.h"

Matrix2D MatrixObject::toMatrix2D() const
{
    Matrix2D matrix;
    MatrixIdentity(matrix, player());
    MatrixSet(matrix, slots.a, slots.b, slots.c, slots.d, RoundToInt(slots.tx * 20), RoundToInt(slots.ty * 20));
    return matrix;
}
