/*
 * Turns points and lines into two triangles each, working on positions before the division by w.
 * WidenPoint and WidenLine work out half the width as a part of the picture, Moved shifts copies
 * of the vertices by it, and AddQuad writes the six resulting vertices in a winding that survives
 * culling. The output needs room for all six.
 */
#include "swgen3d/ThinPrimitives.h"

#include <cmath>

static uint32_t ClipFlagsOf(const float (&p)[4])
{
    // Comparisons with a NaN are false, so a NaN in x, y or z shows itself only by the missing
    // kFinite.
    const bool isFinite = std::isfinite(p[0]) && std::isfinite(p[1]) && std::isfinite(p[2]);
    return (p[0] > p[3] ? kBeyondRight : 0u) | (p[1] > p[3] ? kBeyondTop : 0u) | (p[2] > p[3] ? kBeyondFar : 0u)
        | (p[0] < -p[3] ? kBeyondLeft : 0u) | (p[1] < -p[3] ? kBeyondBottom : 0u) | (p[2] < 0 ? kBeyondNear : 0u)
        | (isFinite ? kFinite : 0u);
}

// Moved by a part of the picture, which is 2 wide and 2 high.
static ProcessedVertex Moved(const ProcessedVertex& vertex, float x, float y)
{
    ProcessedVertex moved = vertex;
    // The later division by w takes this factor out again, so the shift is the same on the picture
    // at any depth.
    moved.position[0] += x * vertex.position[3];
    moved.position[1] += y * vertex.position[3];
    moved.clipFlags = ClipFlagsOf(moved.position);
    return moved;
}

// The corners go round. Those of both triangles turn as the culling wants them.
static ProcessedVertex* AddQuad(const RenderState& state, const ProcessedVertex (&corners)[4], ProcessedVertex* output)
{
    const auto at = [&](int corner, int axis) { return corners[corner].position[axis] / corners[corner].position[3]; };
    const float area = (at(1, 0) - at(0, 0)) * (at(2, 1) - at(0, 1)) - (at(2, 0) - at(0, 0)) * (at(1, 1) - at(0, 1));
    // The sign of the area after the division tells the winding. If it is the unwanted one, 0 1 2
    // and 0 2 3 become 0 2 1 and 0 3 2.
    const bool isTurned = (area > 0) == (state.cullMode == CullMode::kKeepNegative);
    for (const int second : { 1, 2 }) {
        output[0] = corners[0];
        output[1] = corners[isTurned ? second + 1 : second];
        output[2] = corners[isTurned ? second : second + 1];
        output += 3;
    }
    return output;
}

ProcessedVertex* WidenPoint(const RenderState& state, const ProcessedVertex& point, ProcessedVertex* output)
{
    // With a pixelScale of 320, a point of 8 pixels reaches 4 / 320 = 0.0125 to each side.
    const float x = point.pointSize / 2 / state.pixelScale[0];
    const float y = point.pointSize / 2 / -state.pixelScale[1];
    return AddQuad(
        state, { Moved(point, -x, -y), Moved(point, x, -y), Moved(point, x, y), Moved(point, -x, y) }, output);
}

// What lies between two vertices.
static ProcessedVertex Between(const ProcessedVertex& from, const ProcessedVertex& to, float part)
{
    // What isn't mixed stays as in from; the clip flags are out of date until Moved works them out
    // again.
    ProcessedVertex vertex = from;
    const auto mix = [part](auto& a, const auto& b) {
        for (size_t i = 0; i < std::size(a); i++)
            a[i] += (b[i] - a[i]) * part;
    };
    mix(vertex.position, to.position);
    for (int i = 0; i < 2; i++)
        mix(vertex.colours[i], to.colours[i]);
    for (int i = 0; i < 8; i++)
        mix(vertex.texCoords[i], to.texCoords[i]);
    vertex.fog += (to.fog - from.fog) * part;
    return vertex;
}

ProcessedVertex* WidenLine(const RenderState& state, const ProcessedVertex (&ends)[2], ProcessedVertex* output)
{
    ProcessedVertex first = ends[0], last = ends[1];
    // Behind the viewer there is no direction.
    const float near = first.position[2], far = last.position[2];
    // Cuts the line where z is 0: from -1 to 3 the part is -1 / -4 = 0.25, and -1 + 4 * 0.25 = 0.
    if (near < 0 && far > 0)
        first = Between(first, last, near / (near - far));
    else if (far < 0 && near > 0)
        last = Between(last, first, far / (far - near));
    const auto length = [&](int axis) {
        const float place = last.position[axis] / last.position[3] - first.position[axis] / first.position[3];
        return std::abs(place * state.pixelScale[axis]);
    };
    // Lengths are compared in pixels, as the picture need not be square. A steep line widens along
    // x, any other along y, by half a pixel to each side.
    const bool isSteep = length(1) > length(0);
    const float x = isSteep ? 0.5f / state.pixelScale[0] : 0;
    const float y = isSteep ? 0 : 0.5f / -state.pixelScale[1];
    return AddQuad(state, { Moved(first, -x, -y), Moved(last, -x, -y), Moved(last, x, y), Moved(first, x, y) }, output);
}
