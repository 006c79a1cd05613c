/*
 * Generates the code that turns three processed vertices into planes: a gradient along x, one
 * along y and the value at a reference vertex. The generated code first picks the reference, then
 * finds the screen positions relative to it, then a matrix that takes values at the vertices to
 * planes; the member registers carry these results from step to step. Depth takes its own path
 * from the positions, without the matrix. State that decides which code is emitted has to be part
 * of SetupProcessor::MakeKey, or a cached routine would be used for a state it doesn't fit.
 */
#include "swgen3d/SetupRoutineBuilder.h"

static constexpr int32_t kX = offsetof(ProcessedVertex, position);
static constexpr int32_t kY = kX + 4;
static constexpr int32_t kZ = kX + 8;
static constexpr int32_t kW = kX + 12;

SetupRoutineBuilder::SetupRoutineBuilder(const RenderState& state)
    : RoutineBuilder(state)
    , m_record(this)
    , m_packedW(this)
{
    for (int i = 0; i < 3; i++) {
        m_vertices[i].SetAssembler(this);
        m_w[i].SetAssembler(this);
        m_reciprocalW[i].SetAssembler(this);
        m_matrix[i].SetAssembler(this);
    }
    for (int i = 0; i < 2; i++) {
        m_x[i].SetAssembler(this);
        m_y[i].SetAssembler(this);
    }
}

void SetupRoutineBuilder::BuildRoutine()
{
    BeginRoutine();
    mov(m_record, Argument(1));
    // All addresses are copied before the argument registers are given up, because later steps may
    // be handed those registers for their own values.
    for (int i = 0; i < 3; i++)
        lea(m_vertices[i], Mem32(Argument(2) + int32_t(sizeof(ProcessedVertex)) * i));
    for (int i = 0; i < 4; i++)
        Argument(i).Free();
    // Each step needs the registers filled by those before it. The order must be settled first,
    // since everything after it takes vertex 0 for the reference.
    EmitVertexOrder();
    EmitPositions();
    EmitMatrix();
    if (m_state.AnyPerspectiveInterpolant())
        EmitReciprocalWPlane();
    if (m_state.DepthTestActive() || m_state.FogNeedsDepth())
        EmitDepthPlane();
    EmitInterpolantPlanes();
    EndRoutine();
}

// The reference is the vertex with the largest w, of several the one with the smallest y. The
// order is only turned, so the triangle keeps its face.
void SetupRoutineBuilder::EmitVertexOrder()
{
    AsmInt& p0 = m_vertices[0];
    AsmInt& p1 = m_vertices[1];
    AsmInt& p2 = m_vertices[2];
    // The pass for w comes last, so it has the final say. When all w are equal it changes nothing:
    // the second vertex matches and is turned to the front, then the old first one, now third,
    // matches too and is turned back.
    for (int32_t offset : { kY, kW }) {
        AsmFloats extreme(this);
        AsmInt first(this);
        movss(extreme, Mem32(p0 + offset));
        for (AsmInt* vertex : { &p1, &p2 }) {
            if (offset == kY)
                minss(extreme, Mem32(*vertex + offset));
            else
                maxss(extreme, Mem32(*vertex + offset));
        }
        mov(first, p0);
        // minss and maxss hand on one of their operands unchanged, so the vertex that holds the
        // extreme compares equal. The moves leave the flags alone, so one comparison serves all
        // three. With w of 1, 3, 2 this turn gives 3, 2, 1.
        comiss(extreme, Mem32(p1 + offset));
        cmove(p0, p1);
        cmove(p1, p2);
        cmove(p2, first);
        // Reads the third vertex as it is after the first turn, not as it was passed in.
        mov(first, p2);
        comiss(extreme, Mem32(p2 + offset));
        cmove(p2, p1);
        cmove(p1, p0);
        cmove(p0, first);
    }
}

void SetupRoutineBuilder::Pack(AsmFloats& result, AsmFloats& a, AsmFloats& b, AsmFloats& c)
{
    // The lanes become a, b, c and whatever c has in its second lane, which is 0 after a load by
    // movss. The result is written first, so it can't share a register with b or c.
    movaps(result, a);
    unpcklps(result, b);
    movlhps(result, c);
}

void SetupRoutineBuilder::Determinant(AsmFloats& result, AsmFloats& a, AsmFloats& b, AsmFloats& c, AsmFloats& d)
{
    AsmFloats t(this);
    movaps(result, a);
    mulss(result, b);
    movaps(t, c);
    mulss(t, d);
    subss(result, t);
}

// Where the vertices lie on the screen, in steps of 1/16 pixel.
void SetupRoutineBuilder::EmitPositions()
{
    for (int i = 0; i < 3; i++)
        movss(m_w[i], Mem32(m_vertices[i] + kW));
    Pack(m_packedW, m_w[0], m_w[1], m_w[2]);
    AsmFloats reciprocals(this);
    movaps(reciprocals, LanesOf<BitsOf(1.0f)>());
    // The fourth lane divides by 0, but isn't used: i * 0x55 spreads lane i, and i ends at 2.
    divps(reciprocals, m_packedW);
    for (int i = 0; i < 3; i++)
        pshufd(m_reciprocalW[i], reciprocals, i * 0x55);

    AsmFloats reference[2];
    for (int axis = 0; axis < 2; axis++) {
        AsmFloats* const others = axis ? m_y : m_x;
        reference[axis].SetAssembler(this);
        // The reference goes first, because the other two are stored as distances from it.
        for (int i = 0; i < 3; i++) {
            AsmFloats& position = i ? others[i - 1] : reference[axis];
            movss(position, Mem32(m_vertices[i] + (axis ? kY : kX)));
            mulss(position, m_reciprocalW[i]);
            mulss(position, Mem32(axis ? &m_state.scaleY : &m_state.scaleX));
            // The sum has no room for anything behind the point.
            addss(position, ScalarOf<BitsOf(12582912.0f)>());
            // 12582912 is 1.5 * 2^23, where neighbouring floats are 1 apart, so adding it rounds
            // to a whole number and this takes it away again: 37.4 becomes 37, and then 2.3125
            // pixels. It works for values within 2^22 of zero.
            subss(position, ScalarOf<BitsOf(12582912.0f)>());
            mulss(position, ScalarOf<BitsOf(0.0625f)>());
            if (i)
                subss(position, reference[axis]);
        }
        AsmFloats quad(this);
        // The centre is added only now, as it cancels out of the distances. A reference at column
        // 5.5 gives a quadX of -5.5, -4.5, -5.5, -4.5.
        addss(reference[axis], Mem32(&m_state.centre[axis]));
        shufps(reference[axis], reference[axis], 0);
        constexpr uint32_t kOne = BitsOf(1.0f);
        if (axis)
            movaps(quad, Lanes<0, 0, kOne, kOne>());
        else
            movaps(quad, Lanes<0, kOne, 0, kOne>());
        subps(quad, reference[axis]);
        movaps(Mem128(m_record + int32_t(axis ? offsetof(SetupRecord, quadY) : offsetof(SetupRecord, quadX))), quad);
    }
}

void SetupRoutineBuilder::EmitMatrix()
{
    // The rows of the matrix are what each vertex adds to the plane of value / w. Multiplying the
    // distances by w leaves a single division, by this determinant. With every w 1 and the others
    // 4 pixels to the right and 4 below, it is 16 and the rows are (-0.25, -0.25, 1), (0.25, 0, 0)
    // and (0, 0.25, 0).
    AsmFloats a[2];
    AsmFloats b[2];
    for (int i = 0; i < 2; i++) {
        a[i].SetAssembler(this);
        b[i].SetAssembler(this);
        movaps(a[i], m_x[i]);
        mulss(a[i], m_w[i + 1]);
        movaps(b[i], m_y[i]);
        mulss(b[i], m_w[i + 1]);
    }
    AsmFloats determinant(this);
    AsmFloats inverse(this);
    AsmFloats scale(this);
    AsmFloats x(this);
    AsmFloats y(this);
    AsmFloats zero(this);
    Determinant(determinant, a[0], b[1], a[1], b[0]);
    movss(inverse, ScalarOf<BitsOf(1.0f)>());
    divss(inverse, determinant);
    movaps(scale, inverse);
    mulss(scale, m_reciprocalW[0]);
    movaps(zero, LanesOf<0>());

    // Gradients only depend on differences from the reference, so its row takes the negative share
    // of both others, divided by its own w.
    Determinant(x, b[0], m_w[2], b[1], m_w[1]);
    mulss(x, scale);
    Determinant(y, a[1], m_w[1], a[0], m_w[2]);
    mulss(y, scale);
    Pack(m_matrix[0], x, y, m_reciprocalW[0]);

    movaps(x, b[1]);
    mulss(x, inverse);
    movaps(y, zero);
    subss(y, a[1]);
    mulss(y, inverse);
    Pack(m_matrix[1], x, y, zero);

    movaps(x, zero);
    subss(x, b[0]);
    mulss(x, inverse);
    movaps(y, a[0]);
    mulss(y, inverse);
    Pack(m_matrix[2], x, y, zero);
}

void SetupRoutineBuilder::StorePlane(int plane, AsmFloats& numbers)
{
    movaps(Mem128(m_record + m_state.PlaneOffset(plane)), numbers);
}

void SetupRoutineBuilder::EmitReciprocalWPlane()
{
    // The plane of the value 1 at all vertices, divided by w: the sum of the rows.
    AsmFloats sum(this);
    movaps(sum, m_matrix[0]);
    addps(sum, m_matrix[1]);
    addps(sum, m_matrix[2]);
    StorePlane(kReciprocalWPlane, sum);
}

// Depth is even over the screen, whatever the perspective.
void SetupRoutineBuilder::EmitDepthPlane()
{
    AsmFloats z(this);
    AsmFloats steps[2];
    movss(z, Mem32(m_vertices[0] + kZ));
    mulss(z, m_reciprocalW[0]);
    for (int i = 0; i < 2; i++) {
        steps[i].SetAssembler(this);
        movss(steps[i], Mem32(m_vertices[i + 1] + kZ));
        mulss(steps[i], m_reciprocalW[i + 1]);
        // Uses the reference's z before scale and offset; those are applied to it further down,
        // and the gradients get the scale by themselves.
        subss(steps[i], z);
    }
    AsmFloats determinant(this);
    AsmFloats inverse(this);
    AsmFloats gradientX(this);
    AsmFloats gradientY(this);
    Determinant(determinant, m_x[0], m_y[1], m_x[1], m_y[0]);
    movss(inverse, ScalarOf<BitsOf(1.0f)>());
    divss(inverse, determinant);
    Determinant(gradientX, steps[0], m_y[1], steps[1], m_y[0]);
    Determinant(gradientY, m_x[0], steps[1], m_x[1], steps[0]);
    for (AsmFloats* gradient : { &gradientX, &gradientY }) {
        mulss(*gradient, inverse);
        mulss(*gradient, Mem32(&m_state.depthScale));
    }
    mulss(z, Mem32(&m_state.depthScale));
    addss(z, Mem32(&m_state.depthOffset));
    if (m_state.IsTriangleDraw()) {
        // The bias goes into the value alone, so the plane moves without tilting. Gradients of
        // 0.01 and -0.03 with a slope bias of 2 and a bias of 0.001 add 0.061.
        AsmFloats steepest(this);
        AsmFloats other(this);
        movaps(steepest, gradientX);
        andps(steepest, LanesOf<kNoSignBit>());
        movaps(other, gradientY);
        andps(other, LanesOf<kNoSignBit>());
        maxss(steepest, other);
        mulss(steepest, Mem32(&m_state.slopeDepthBias));
        addss(steepest, Mem32(&m_state.depthBias));
        addss(z, steepest);
    }
    AsmFloats numbers(this);
    Pack(numbers, gradientX, gradientY, z);
    StorePlane(kDepthPlane, numbers);
}

void SetupRoutineBuilder::EmitInterpolantPlanes()
{
    // i counts single components: 6 is the third one of coordinate set 1.
    for (int i = 0; i < 32; i++) {
        if (m_state.TexCoordComponentUsed(i / 4, i % 4))
            EmitInterpolantPlane(offsetof(ProcessedVertex, texCoords) + sizeof(float) * size_t(i), kTexCoordPlanes + i,
                m_state.TexCoordsPerspective(), m_state.wrapMasks[i / 4] >> i % 4 & 1);
    }
    for (int i = 0; i < 8; i++) {
        if (m_state.ColourComponentUsed(i / 4, i % 4))
            EmitInterpolantPlane(offsetof(ProcessedVertex, colours) + sizeof(float) * size_t(i), kColourPlanes + i,
                m_state.ColoursPerspective(), false);
    }
    if (m_state.FogUsed())
        EmitInterpolantPlane(offsetof(ProcessedVertex, fog), kFogPlane, m_state.FogPerspective(), false);
}

void SetupRoutineBuilder::EmitInterpolantPlane(size_t vertexOffset, int plane, bool isPerspective, bool isWrapped)
{
    AsmFloats values(this);
    AsmFloats single[3];
    for (int i = 0; i < 3; i++) {
        single[i].SetAssembler(this);
        movss(single[i], Mem32(m_vertices[i] + int32_t(vertexOffset)));
    }
    Pack(values, single[0], single[1], single[2]);
    if (isWrapped) {
        // Values half the way round below the largest one lie beyond the seam.
        AsmFloats& seam = single[0];
        // Overwrites the first value, which is already packed. With 0.9, 0.1 and 0.2 the limit is
        // 0.4, so the values become 0.9, 1.1 and 1.2 and run the short way over the seam. A value
        // exactly at the limit is moved as well.
        maxss(seam, single[1]);
        maxss(seam, single[2]);
        subss(seam, ScalarOf<BitsOf(0.5f)>());
        shufps(seam, seam, 0);
        cmpnltps(seam, values);
        andps(seam, LanesOf<BitsOf(1.0f)>());
        addps(values, seam);
    }
    // The matrix makes planes of values divided by w.
    if (!isPerspective)
        mulps(values, m_packedW);
    // Each value is spread over the lanes and weighs its row of the matrix; the sum has the
    // gradients and the reference's value in place.
    AsmFloats sum(this);
    for (int i = 0; i < 3; i++) {
        AsmFloats part(this);
        pshufd(part, values, i * 0x55);
        mulps(part, m_matrix[i]);
        if (i)
            addps(sum, part);
        else
            movaps(sum, part);
    }
    StorePlane(plane, sum);
}
