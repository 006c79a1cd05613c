#include "swgen3d/PixelRoutineBuilder.h"

#include <bit>

static constexpr int32_t kSpansOfRow0 = offsetof(SetupRecord, spans) + sizeof(RowSpan);

RasterRoutineBuilder::Rows::Rows(CodeAssembler* assembler)
    : depth(assembler)
    , stencil(assembler)
{
    for (AsmInt& row : colour)
        row.SetAssembler(assembler);
}

void RasterRoutineBuilder::BuildRoutine()
{
    BeginRoutine();
    AsmInt count(this);
    AsmInt firstRow(this);
    mov(m_record, Argument(1));
    mov(count, Argument(2));
    mov(firstRow, Argument(3));
    add(firstRow, firstRow);
    for (int i = 0; i < 4; i++)
        Argument(i).Free();

    RegisterSnapshot start(this);
    SaveRegisters(start);
    DefineLabel("primitiveLoop");
    EmitTriangle(firstRow);
    sub(count, 1);
    add(m_record, int32_t(sizeof(SetupRecord)));
    cmp(count, 0);
    RestoreRegisters(start);
    jg(AsmLabel { "primitiveLoop" });
    emms();
    EndRoutine();
}

// Calls action(address, first row, pitch) for each buffer that is used.
template <class Action> void RasterRoutineBuilder::ForEachRow(Rows& rows, Action action)
{
    for (int i = 0; i < 4; i++) {
        if (m_state.ColourWriteMask(i))
            action(rows.colour[i], &m_state.targetRows[i], &m_state.targetPitches[i]);
    }
    if (m_state.DepthTestActive())
        action(rows.depth, &m_state.depthRows, &m_state.depthPitch);
    if (m_state.StencilTestActive())
        action(rows.stencil, &m_state.stencilRows, &m_state.stencilPitch);
}

void RasterRoutineBuilder::EmitTriangle(AsmInt& firstRow)
{
    const int step = 2 * m_state.clusters;
    AsmInt row(this);
    AsmInt endRow(this);
    mov(endRow, Mem32(m_record + int32_t(offsetof(SetupRecord, endRow))));
    mov(row, Mem32(m_record + int32_t(offsetof(SetupRecord, firstRow))));
    // The cluster's first pair at or behind the first row.
    add(row, step - 2);
    sub(row, firstRow);
    and_(row, -step);
    add(row, firstRow);

    Hold(endRow);
    Hold(row);
    RegisterSnapshot before(this);
    SaveRegisters(before);
    cmp(row, endRow);
    jge(AsmLabel { "continue" });

    Rows rows(this);
    ForEachRow(rows, [&](AsmInt& address, const uint32_t* first, const uint32_t* pitch) {
        mov(address, Mem32(pitch));
        imul(address, row);
        add(address, Mem32(first));
    });
    {
        RegisterSnapshot pair(this);
        SaveRegisters(pair);
        DefineLabel("yLoop");
        EmitRowPair(rows, row);
        ForEachRow(rows, [&](AsmInt& address, const uint32_t*, const uint32_t* pitch) {
            AsmInt distance(this);
            mov(distance, Mem32(pitch));
            shl(distance, std::countr_zero(unsigned(step)));
            add(address, distance);
        });
        add(row, step);
        cmp(row, endRow);
        RestoreRegisters(pair);
        jl(AsmLabel { "yLoop" });
    }
    RestoreRegisters(before);
    DefineLabel("continue");
}

// What is interpolated, where the two rows cross the column of the reference vertex.
void RasterRoutineBuilder::EmitRowValues(AsmInt& row)
{
    AsmFloats y(this);
    cvtsi2ss(y, row);
    shufps(y, y, 0);
    addps(y, Mem128(m_record + int32_t(offsetof(SetupRecord, quadY))));
    const auto emit = [&](int plane) {
        const auto offset = int32_t(offsetof(SetupRecord, planes[0]) + sizeof(InterpolationPlane) * plane);
        movaps(m_rowValues[plane], y);
        mulps(m_rowValues[plane], Mem128(m_record + (offset + int32_t(offsetof(InterpolationPlane, gradientY)))));
        addps(m_rowValues[plane], Mem128(m_record + (offset + int32_t(offsetof(InterpolationPlane, value)))));
    };
    if (m_state.DepthTestActive() || m_state.FogNeedsDepth())
        emit(kDepthPlane);
    if (m_state.AnyPerspectiveInterpolant())
        emit(kReciprocalWPlane);
    for (int i = 0; i < 32; i++) {
        if (m_state.TexCoordComponentUsed(i / 4, i % 4))
            emit(kTexCoordPlanes + i);
    }
    for (int i = 0; i < 8; i++) {
        if (m_state.ColourComponentUsed(i / 4, i % 4))
            emit(kColourPlanes + i);
    }
    if (m_state.FogUsed())
        emit(kFogPlane);
}

void RasterRoutineBuilder::EmitRowPair(Rows& rows, AsmInt& row)
{
    // The spans of both rows: left and right, left and right.
    const AsmAddress spans = m_record + row * 4 + kSpansOfRow0;
    AsmWords left(this);
    AsmWords right(this);
    movq(right, Mem64(spans));
    pshufw(left, right, 0xa0);
    pshufw(right, right, 0xf5);
    psubw(left, Mem64(kPooledVector<0x00020001, 0x00020001, 0, 0>));
    psubw(right, Mem64(kPooledVector<0x00010000, 0x00010000, 0, 0>));

    AsmInt x(this);
    AsmInt endX(this);
    {
        AsmInt other(this);
        movsx(x, Mem16(spans));
        movsx(other, Mem16(spans + 4));
        cmp(other, x);
        cmovl(x, other);
        and_(x, -2);
        movsx(endX, Mem16(spans + 2));
        movsx(other, Mem16(spans + 6));
        cmp(other, endX);
        cmovg(endX, other);
    }
    EmitRowValues(row);

    Hold(endX);
    Hold(x);
    RegisterSnapshot quad(this);
    SaveRegisters(quad);
    cmp(x, endX);
    jge(AsmLabel { "rowsDone" }); // else old pixels would be written back beyond the right edge
    DefineLabel("xLoop");
    AsmInt coverage(this);
    {
        // Of the words, left now holds the column before the first covered one, less the pixel's place.
        AsmWords column(this);
        AsmWords isBeforeEnd(this);
        movd(column, x);
        pshufw(column, column, 0);
        movq(isBeforeEnd, right);
        pcmpgtw(isBeforeEnd, column);
        pcmpgtw(column, left);
        pand(column, isBeforeEnd);
        packsswb(column, column);
        pmovmskb(coverage, column);
        and_(coverage, 15);
    }
    EmitPixelBody(rows, coverage, x);
    coverage.Free();
    add(x, 2);
    cmp(x, endX);
    RestoreRegisters(quad);
    jl(AsmLabel { "xLoop" });
    DefineLabel("rowsDone");
}
