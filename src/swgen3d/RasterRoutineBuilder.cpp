/*
 * Emits the machine code that walks a run of triangle setup records and passes the quads of 2 by 2
 * pixels between the spans' ends to EmitPixelBody. Three loops nest: triangles, pairs of rows,
 * quads. Rows are dealt out to the clusters in bands of eight, and a routine draws only its own
 * cluster's bands. Each loop restores the registers noted at its head before it jumps back, since
 * the code there was built on them.
 */
#include "swgen3d/PixelRoutineBuilder.h"

#include <bit>

static constexpr int kBandRows = 8;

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
    AsmInt firstBand(this);
    mov(m_record, Argument(1));
    mov(count, Argument(2));
    mov(firstBand, Argument(3));
    shl(firstBand, std::countr_zero(unsigned(kBandRows)));
    for (int i = 0; i < 4; i++)
        Argument(i).Free();

    RegisterSnapshot start(this);
    SaveRegisters(start);
    // The body runs before the count is tested, so the routine needs a count of at least 1.
    DefineLabel("primitiveLoop");
    EmitTriangle(firstBand);
    sub(count, 1);
    add(m_record, m_state.SetupRecordSize());
    // Must follow the ADD, which changes the flags; the moves that restore registers before the
    // jump leave them alone.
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

void RasterRoutineBuilder::EmitTriangle(AsmInt& firstBand)
{
    const int cycle = kBandRows * m_state.clusters;
    AsmInt row(this);
    AsmInt endRow(this);
    mov(endRow, Mem32(m_record + int32_t(offsetof(SetupRecord, endRow))));
    mov(row, Mem32(m_record + int32_t(offsetof(SetupRecord, firstRow))));
    and_(row, -2);
    {
        // Where the triangle begins in another cluster's band, the own next one comes first.
        AsmInt place(this);
        AsmInt distance(this);
        AsmInt none(this);
        mov(place, row);
        // With 4 clusters the cycle is 32. For first band 8, row 20 gives place 12, in another
        // cluster's band, so 20 is added and row 40 begins the next own band; row 10 gives place 2
        // and stays. The mask needs a cycle that is a power of two, and wraps negative differences
        // as well: row 2 gives 26 and moves on to row 8.
        sub(place, firstBand);
        and_(place, cycle - 1);
        mov(distance, cycle);
        sub(distance, place);
        mov(none, 0);
        cmp(place, kBandRows);
        cmovl(distance, none);
        add(row, distance);
    }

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
        AsmInt step(this);
        AsmInt leap(this);
        AsmInt place(this);
        mov(step, 2);
        // With 4 clusters the leap is 26: from row 14, the last pair of the band from 8 to 15, to
        // row 40.
        mov(leap, 2 + cycle - kBandRows);
        lea(place, Mem32(row + 2));
        and_(place, kBandRows - 1);
        cmove(step, leap); // behind the band's last pair
        ForEachRow(rows, [&](AsmInt& address, const uint32_t*, const uint32_t* pitch) {
            AsmInt distance(this);
            mov(distance, Mem32(pitch));
            imul(distance, step);
            add(address, distance);
        });
        add(row, step);
        for (AsmInt* variable : { &step, &leap, &place })
            variable->Free();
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
    movd(y, row);
    pshufd(y, y, 0);
    cvtdq2ps(y, y);
    // ADDPS and PSHUFD take memory operands only at multiples of 16, so the records must be
    // aligned, and their size must keep the next one aligned too.
    addps(y, Mem128(m_record + int32_t(offsetof(SetupRecord, quadY))));
    const auto emit = [&](int plane) {
        const Mem128 numbers(m_record + m_state.PlaneOffset(plane));
        AsmFloats value(this);
        pshufd(m_rowValues[plane], numbers, kGradientY);
        pshufd(value, numbers, kValue);
        mulps(m_rowValues[plane], y);
        addps(m_rowValues[plane], value);
    };
    for (int plane = 0; plane < kPlaneCount; plane++) {
        if (m_state.UsesPlane(plane))
            emit(plane);
    }
}

void RasterRoutineBuilder::EmitRowPair(Rows& rows, AsmInt& row)
{
    // The spans of both rows: left and right, left and right.
    AsmInt spans(this);
    AsmInt x(this);
    AsmInt endX(this);
    AsmFloats left(this);
    AsmFloats right(this);
    // Four bytes a row, counted from row 0: start and end as signed 16-bit columns. Both rows of
    // the pair are read, so one that the triangle misses needs an empty span.
    mov(spans, Mem32(m_record + int32_t(offsetof(SetupRecord, spans))));
    lea(spans, Mem32(spans + row * 4));
    movq(right, Mem64(spans));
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
    spans.Free();
    // For each pixel the last column before the span, and the first one behind it, less its place in the quad.
    punpcklwd(right, right);
    psrad(right, 16);
    pshufd(left, right, 0xa0);
    pshufd(right, right, 0xf5);
    // A span from 5 to 8 gives 4, 3 on the left and 8, 7 on the right. At x = 4 only the second
    // pixel passes, since 4 > 4 fails and 4 > 3 holds; at x = 6 both do.
    psubd(left, Lanes<1, 2, 1, 2>());
    psubd(right, Lanes<0, 1, 0, 1>());
    EmitRowValues(row);

    Hold(endX);
    Hold(x);
    RegisterSnapshot quad(this);
    SaveRegisters(quad);
    cmp(x, endX);
    jge(AsmLabel { "rowsDone" }); // else old pixels would be written back beyond the right edge
    DefineLabel("xLoop");
    {
        AsmInt coverage(this);
        AsmFloats columns(this);
        movd(columns, x);
        pshufd(columns, columns, 0);
        EmitCoverage(coverage, columns, left, right);
        cvtdq2ps(columns, columns);
        addps(columns, Mem128(m_record + int32_t(offsetof(SetupRecord, quadX))));
        EmitPixelBody(rows, coverage, x, columns);
    }
    add(x, 2);
    cmp(x, endX);
    RestoreRegisters(quad);
    jl(AsmLabel { "xLoop" });
    DefineLabel("rowsDone");
    // These are members and outlive this function, so they must be given up by hand.
    for (AsmFloats& value : m_rowValues)
        value.Free();
}

// Bits 0 and 1 stand for the first row's pixels, 2 and 3 for the second's. PCMPGTD overwrites its
// first operand, hence the copies: the caller still needs the columns and both bounds.
void RasterRoutineBuilder::EmitCoverage(AsmInt& coverage, AsmFloats& columns, AsmFloats& left, AsmFloats& right)
{
    AsmFloats isBehindStart(this);
    AsmFloats isBeforeEnd(this);
    movaps(isBehindStart, columns);
    pcmpgtd(isBehindStart, left);
    movaps(isBeforeEnd, right);
    pcmpgtd(isBeforeEnd, columns);
    pand(isBeforeEnd, isBehindStart);
    movmskps(coverage, isBeforeEnd);
}
