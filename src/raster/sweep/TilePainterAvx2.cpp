#include "raster/sweep/TilePainter.h"

#include "host/runtime/PaintBreak.h"
#include "raster/RFillStyle.h"
#include "raster/RasterPools.h"
#include "raster/pixels/ArgbSpans.h"
#include "raster/sweep/TileCrossingsAvx2.h"
#include "raster/sweep/TileInksAvx2.h"

#include <algorithm>
#include <cstring>

// Gives each pixel one colour. False when more fills lie over each other somewhere than are composed.
FOR_AVX2 bool TilePainter::FinishRow(int number)
{
    const TilePixels row = m_pixels.Row(number);
    __m128i most = _mm_setzero_si128();
    for (int x = 0; x < m_job.Width(); x += 8)
        most = _mm_max_epu8(most, FinishPixels(row, x));
    alignas(16) uint8_t states[16];
    _mm_store_si128(reinterpret_cast<__m128i*>(states), most);
    return *std::max_element(states, states + 16) / TilePixels::kOneFill < m_job.maxStack;
}

// right: where an outline that is broken ends.
template <class Ink>
FOR_AVX2 static inline void PaintBetween(
    const TilePixels& row, __m128i* crossings, int count, bool winds, int right, int width, __m256i* groups, Ink& ink)
{
    const __m128i zero = _mm_setzero_si128();
    if (count == 2) {
        const __m128i turnA = _mm_and_si128(crossings[0], _mm_set1_epi32(3));
        const __m128i turnB = _mm_and_si128(crossings[1], _mm_set1_epi32(3));
        const __m128i opposite = winds ? _mm_sub_epi32(_mm_set1_epi32(2 * kNoTurn), turnA) : turnA;
        if (_mm_movemask_epi8(_mm_cmpeq_epi32(turnB, opposite)) == 0xffff) {
            const __m128i a = _mm_srli_epi32(crossings[0], kTurnBits), b = _mm_srli_epi32(crossings[1], kTurnBits);
            const __m128i isNone = _mm_cmpeq_epi32(turnA, _mm_set1_epi32(kNoTurn));
            return PaintSpans(row, _mm_min_epi32(a, b), _mm_andnot_si128(isNone, _mm_max_epi32(a, b)), ink);
        }
    }
    SortLanes(crossings, count);
    Marks marks(groups, width);
    __m128i number = zero, from = zero;
    for (int i = 0; i < count; i++) {
        const __m128i column = _mm_srli_epi32(crossings[i], kTurnBits);
        const __m128i turn = _mm_sub_epi32(_mm_and_si128(crossings[i], _mm_set1_epi32(3)), _mm_set1_epi32(kNoTurn));
        const __m128i next = winds ? _mm_add_epi32(number, turn) : _mm_xor_si128(number, turn);
        const __m128i wasClosed = _mm_cmpeq_epi32(number, zero), isClosed = _mm_cmpeq_epi32(next, zero);
        const __m128i closes = _mm_andnot_si128(wasClosed, isClosed);
        if (!_mm_testz_si128(closes, closes))
            marks.Add(from, _mm_and_si128(column, closes));
        from = _mm_blendv_epi8(from, column, _mm_andnot_si128(isClosed, wasClosed));
        number = next;
    }
    marks.Add(from, _mm_andnot_si128(_mm_cmpeq_epi32(number, zero), _mm_set1_epi32(right)));
    marks.Paint(row, width, ink);
}

template <class Ink>
FOR_AVX2 bool TilePainter::PaintEdges(std::span<const uint32_t> numbers, const IntRect& clip, Ink&& ink)
{
    const TileEdges& edges = *m_job.tiles;
    const int left = m_job.area.xmin * 4;
    const int top = std::max(m_top, clip.ymin), bottom = std::min(m_bottom, clip.ymax);
    if (top >= bottom)
        return true;
    const RTileEdge& a = edges[numbers[0]];

    // Most of thin lines: both sides.
    if (numbers.size() == 2) {
        const RTileEdge& b = edges[numbers[1]];
        const int start = std::max(a.y0, top), end = std::min(a.y1, bottom);
        if (start == std::max(b.y0, top) && end == std::min(b.y1, bottom) && a.winds == b.winds
            && !(a.winds && a.runsUp == b.runsUp)) {
            TileColumns ofA(a, start & ~3, left, clip), ofB(b, start & ~3, left, clip);
            for (int row = start & ~3; row < end; row += 4) {
                const __m128i columnsA = ofA.Next(), columnsB = ofB.Next();
                __m128i to = _mm_max_epi32(columnsA, columnsB);
                if (row < start || row + 4 > end)
                    to = _mm_and_si128(to, LanesOf(start, end, row));
                ink.SetRow(row / 4);
                PaintSpans(m_pixels.Row((row - m_top) / 4), _mm_min_epi32(columnsA, columnsB), to, ink);
            }
            return true;
        }
    }

    // How many cross each row, then where its crossings lie.
    int firsts[TileEdges::kRows + 2] = {};
    int* const next = firsts + 1;
    for (const uint32_t number : numbers) {
        const RTileEdge& edge = edges[number];
        if (edge.winds != a.winds)
            return false;
        if (edge.y0 >= bottom || edge.y1 <= top)
            continue;
        const int last = (std::min(edge.y1, bottom) - 1 - m_top) / 4;
        for (int row = (std::max(edge.y0, top) - m_top) / 4; row <= last; row++)
            next[row + 1]++;
    }
    for (int row = 0; row < TileEdges::kRows; row++)
        next[row + 1] += next[row];
    if (!m_pools.tileCrossings.Reserve(size_t(next[TileEdges::kRows])))
        return false;
    auto* const crossings = reinterpret_cast<__m128i*>(m_pools.tileCrossings.Data());
    auto* const marks = reinterpret_cast<__m256i*>(m_marks);
    for (const uint32_t number : numbers) {
        const RTileEdge& edge = edges[number];
        const int start = std::max(edge.y0, top), end = std::min(edge.y1, bottom);
        if (start >= end)
            continue;
        const __m128i turn = _mm_set1_epi32(edge.winds && edge.runsUp ? 0 : 2);
        TileColumns columns(edge, start & ~3, left, clip);
        for (int row = start & ~3; row < end; row += 4) {
            const __m128i column = _mm_slli_epi32(columns.Next(), kTurnBits);
            const bool isWhole = row >= start && row + 4 <= end;
            const __m128i turns
                = isWhole ? turn : _mm_blendv_epi8(_mm_set1_epi32(kNoTurn), turn, LanesOf(start, end, row));
            crossings[next[(row - m_top) / 4]++] = _mm_or_si128(column, turns);
        }
    }
    for (int row = 0; row < (m_bottom - m_top) / 4; row++) {
        const int count = firsts[row + 1] - firsts[row];
        if (count == 0)
            continue;
        ink.SetRow(m_top / 4 + row);
        PaintBetween(
            m_pixels.Row(row), crossings + firsts[row], count, a.winds, clip.xmax - left, m_job.Width(), marks, ink);
    }
    return true;
}

// ---- Tiles

bool TilePainter::Attach()
{
    constexpr int kPadding = 16; // pixels behind a row that are read and written with it
    constexpr size_t kCacheLine = 64;
    m_pixels.rowLength = (m_job.Width() + kPadding) & -8;
    const size_t count = size_t(m_pixels.rowLength) * TileEdges::kRows;
    const size_t markBytes = (size_t(m_job.Width()) / 32 + 1) * kCacheLine; // two bytes a pixel
    const size_t rowBytes = size_t(m_pixels.rowLength) * sizeof(uint32_t);
    if (!m_pools.tile.Reserve(
            markBytes + count * (17 * sizeof(uint32_t) + sizeof(FrontPixels) / 8 + 1) + rowBytes + kCacheLine)
        || !m_pools.glyphCursors.Reserve(m_job.slotCount))
        return false;
    memset(m_pools.glyphCursors.Data(), 0, m_job.slotCount * sizeof(GlyphCursor*));
    uint8_t* const memory = m_pools.tile.Data();
    m_marks = memory + (-uintptr_t(memory) & (kCacheLine - 1));
    memset(m_marks, 0, markBytes);
    m_pixels.front = reinterpret_cast<FrontPixels*>(m_marks + markBytes);
    m_pixels.samples = reinterpret_cast<uint32_t*>(m_pixels.front + count / 8);
    m_pixels.colors = m_pixels.samples + count * 16;
    m_painted = m_pixels.colors + count;
    m_pixels.states = reinterpret_cast<uint8_t*>(m_painted + m_pixels.rowLength);
    return true;
}

int TilePainter::PaintRows(int start, int end)
{
    if (!Attach())
        return start;
    const int top = m_job.firstRow / 4;
    for (int y = start; y < end;) {
        if (PaintBreak::IsDue())
            return end;
        const int tile = (y - top) / TileEdges::kRows;
        const int next = std::min(top + (tile + 1) * TileEdges::kRows, end);
        if (!PaintTile(tile, y, next))
            return y;
        y = next;
    }
    return end;
}

bool TilePainter::IsOpaqueColor(uint32_t slot) const
{
    constexpr uint8_t kBoth = RFillSlot::kSolid | RFillSlot::kOpaque;
    return (m_job.slots[slot].flags & kBoth) == kBoth;
}

bool TilePainter::PaintFill(uint32_t slot, std::span<const uint32_t> edges, From from)
{
    const RFillSlot& fill = m_job.slots[slot];
    const IntRect& area = m_job.area;
    IntRect clip = m_job.tiles->GetClip(slot);
    clip.xmin = std::max(clip.xmin, area.xmin * 4);
    clip.xmax = std::min(clip.xmax, area.xmax * 4);
    if (fill.flags & RFillSlot::kClip || clip.xmin >= clip.xmax)
        return true;
    if (!(fill.flags & RFillSlot::kSolid))
        return PaintEdges(edges, clip, PaintedInk(m_job, m_painter, slot, m_painted));
    const uint32_t color = PackWide(fill.color);
    return from == From::kFront ? PaintEdges(edges, clip, FrontInk(color)) : PaintEdges(edges, clip, PlainInk(color));
}

bool TilePainter::PaintTile(int tile, int start, int end)
{
    m_top = start * 4;
    m_bottom = end * 4;
    const size_t count = size_t(m_pixels.rowLength) * size_t(end - start);
    std::fill_n(m_pixels.colors, count, 0);
    memset(m_pixels.states, 0, count);
    std::fill_n(m_pixels.front, count / 8, FrontPixels());

    const TileEdges& edges = *m_job.tiles;
    const std::span<const uint32_t> numbers = edges.GetTile(tile);
    const auto slotAt = [&](size_t i) { return edges[numbers[i]].slot; };
    size_t left = numbers.size();
    while (left > 0) {
        const uint32_t slot = slotAt(left - 1);
        if (!IsOpaqueColor(slot) && !(m_job.slots[slot].flags & RFillSlot::kClip))
            break;
        size_t first = left - 1;
        while (first > 0 && slotAt(first - 1) == slot)
            first--;
        if (!PaintFill(slot, numbers.subspan(first, left - first), From::kFront))
            return false;
        left = first;
    }
    for (size_t i = 0; i < left;) {
        const size_t first = i;
        const uint32_t slot = slotAt(i);
        while (++i < left && slotAt(i) == slot) { }
        if (!PaintFill(slot, numbers.subspan(first, i - first), From::kBack))
            return false;
    }
    for (int row = 0; row < end - start; row++) {
        if (!FinishRow(row))
            return false;
    }
    for (int row = 0; row < end - start; row++) {
        const uint32_t* const colors = m_pixels.Row(row).colors;
        uint32_t* const target = reinterpret_cast<uint32_t*>(m_job.Row(start + row)) + m_job.offsetX + m_job.area.xmin;
        if (m_job.keepTarget)
            CompositeSpanOver(colors, target, m_job.Width());
        else
            memcpy(target, colors, size_t(m_job.Width()) * sizeof(uint32_t));
    }
    return true;
}
