#pragma once

#include "raster/sweep/ActiveEdges.h"
#include "raster/sweep/OpenFills.h"
#include "raster/sweep/PaintJob.h"
#include "raster/sweep/RowRuns.h"
#include "raster/sweep/RowSums.h"
#include "raster/sweep/StackPainter.h"

struct RasterPools;

// Paints some rows of a paint: the sweep.
//
// Each sub-row is walked from left to right over the edges that cross it, while the set of
// open fills is kept. Whenever what shows may change, the stretch since the last change is
// finished: a plain colour goes into the sums of the row (RowSums), anything else is
// recorded with the stack of fills that show (RowRuns). After the last sub-row of a row of
// pixels, stretches that all sub-rows agree on are painted straight away, the samples of
// the others join the sums, and the sums become pixels.
//
// With four sub-rows, the usual number, edges that keep their order in a row of pixels are
// crossed once for all of them (RowCrossings.h). The samples are the same.
class BandPainter {
public:
    static constexpr int kMaxStack = 255; // fills that are composed at one place

    BandPainter(const RPaintJob& job, RasterPools& pools, int band);

    // Sub-rows; both are the first of a row of pixels.
    void PaintRows(int start, int end);

private:
    struct Ground;
    struct Stretch;

    void AdmitEdges(int bucketRow, int row);
    uint32_t SlotOf(const RFillStyle* fill) const;
    bool IsEven(int row) const;
    void CloseLeftovers();

    template <bool kPlain, class Edge, class Finish> void CrossEdge(const Edge& edge, Ground& ground, Finish finish);
    template <bool kPlain> void FinishStretch(int end, const Ground& ground, Stretch& stretch, int subRow);
    template <bool kPlain> void SweepSubRow(int row, int subRow);

    bool CanSweepFour() const;
    template <bool kPlain> void SweepFour(int row);
    bool IsHidden(std::span<const RCrossing> group, uint32_t floor) const;
    template <bool kPlain>
    uint64_t SweepGroup(std::span<const RCrossing> group, Ground& ground, uint64_t starts, __m128i before, bool isLast);
    void UncrossEdge(const RCrossing& edge);
    void RecordFour(uint64_t starts, uint64_t ends);

    template <bool kPlain> __m128i FindColor(const Ground& ground);
    const WidePixel* FindKnown(uint64_t signature) const;
    __m128i ComposeStack(uint64_t signature, int seeThrough);
    bool IsClippedAway(uint32_t clip) const;

    void ComposeRow(int y);
    void PaintStretch(int x0, int x1, const RStack* const* stacks);
    void AddSamples(int x0, int x1, const RStack* const* stacks, int columns);
    void AddColors(const RStack& stack, int x0, int x1, int samples);

    const RPaintJob& m_job;
    RasterPools& m_pools;
    ActiveEdges m_edges;
    OpenFills m_open;
    RowRuns m_runs;
    RowSums m_sums;
    StackPainter m_painter;
    uint32_t* m_row = nullptr; // of pixels, that is composed
    bool m_ready;              // false when memory failed: the band paints nothing
    bool m_tracedLeftovers = false;
    int m_openClips = 0; // clip fills that are open
    int m_subRows = 0;   // that are swept for the current row of pixels: all or one
    // The fills that show, where they have no colour that could be summed up.
    struct {
        int count = 0;
        bool special, hides; // as in RStack
        uint32_t slots[kMaxStack];
    } m_stack;
};
