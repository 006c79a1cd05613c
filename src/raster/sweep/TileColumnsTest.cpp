/*
 * Checks that TileColumns finds the same columns as ColumnOfEdge, row by row, for random lines and
 * curves. Each edge is cut to the tile's sub-rows, copied into an RTileEdge and run through Find
 * into a ColumnList, whose entries are then compared.
 */
#include "raster/sweep/TileColumnsAvx2.h"

#include <gtest/gtest.h>
#include <random>

namespace {

REdge RandomEdge(std::mt19937& random, int size, const IntRect& clip)
{
    const auto any = [&](int from, int to) { return from + int(random() % uint32_t(to - from + 1)); };
    REdge edge;
    edge.SetLine(any(clip.xmin - size, clip.xmax + size), any(-size, TileEdges::kSubRows - 1),
        any(clip.xmin - size, clip.xmax + size), any(1, TileEdges::kSubRows + size));
    edge.straight = random() % 4 == 0;
    if (!edge.straight) {
        edge.cx = any(clip.xmin - size, clip.xmax + size);
        // Values 5 to 7 put the control point anywhere between the ends. With 4 it may lie outside
        // of the curve's rows, which sends TileColumns to its exact form.
        const int turn = any(0, 7); // at one of the ends, or nearly; few lie beside
        edge.cy = turn == 0 ? edge.y0
            : turn == 1     ? edge.y1
            : turn == 2     ? std::min(edge.y0 + any(0, 3), edge.y1)
            : turn == 3     ? std::max(edge.y1 - any(0, 3), edge.y0)
            : turn == 4     ? any(-size, size)
                            : any(edge.y0, edge.y1);
    }
    return edge;
}

// TileColumns::Find is forced inline and needs a caller that is marked FOR_AVX2 as well, which the
// test's body is not.
FOR_AVX2 void Find(const RTileEdge& edge, int start, int end, int left, const IntRect& clip, ColumnList& list)
{
    TileColumns(left, clip).Find(edge, start, end, list);
}

FOR_AVX2 int ColumnAt(const ColumnList& list, int row)
{
    return _mm_cvtsi128_si32(list.At(row));
}

} // namespace

TEST(TileColumns, AreThoseOfTheSweep)
{
    if (!HasAvx2())
        GTEST_SKIP();
    std::mt19937 random(1);
    for (int i = 0; i < 20000; i++) {
        const int left = 4 * int(random() % 100);
        const IntRect clip = { left + int(random() % 100), left + 100 + int(random() % 8000), 0, TileEdges::kSubRows };
        const REdge edge = RandomEdge(random, 4 << random() % 20, clip);
        const int start = std::max(edge.y0, 0), end = std::min(edge.y1, TileEdges::kSubRows);
        if (start >= end)
            continue;
        RTileEdge tileEdge = {};
        tileEdge.x0 = edge.x0;
        tileEdge.y0 = edge.y0;
        tileEdge.y1 = edge.y1;
        tileEdge.isCurve = !edge.straight;
        if (edge.straight)
            tileEdge.step = StepOfLine(edge.x0, edge.y0, edge.x1, edge.y1);
        else
            tileEdge.bend = { edge.cx, edge.cy, edge.x1 };
        ColumnList list(0);
        Find(tileEdge, start, end, left, clip, list);
        for (int row = start; row < end; row++) {
            // Clamped first and then counted from left, as TileColumns does: with left 40 and xmin
            // 50, column 30 becomes 10.
            const int64_t column = std::clamp<int64_t>(ColumnOfEdge(edge, row), clip.xmin, clip.xmax) - left;
            ASSERT_EQ(ColumnAt(list, row), column)
                << "edge " << i << (edge.straight ? ", straight" : "") << ": " << edge.x0 << ", " << edge.y0 << "; "
                << edge.cx << ", " << edge.cy << "; " << edge.x1 << ", " << edge.y1 << " on row " << row;
        }
    }
}
