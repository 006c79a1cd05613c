#pragma once

#include "raster/sweep/ActiveEdges.h"
#include "raster/sweep/OpenFills.h"
#include "raster/sweep/PaintJob.h"
#include "raster/sweep/RowRuns.h"
#include "raster/sweep/RowSums.h"

#include <span>

struct RasterPools;

// Finds out what shows on the sub-rows of a row of pixels.
//
// A sub-row is walked from left to right over the edges that cross it, while the set of open
// fills is kept. Whenever what shows may change, the stretch since the last change is
// finished: a plain colour goes into the sums of the row, anything else is recorded in the
// runs with the stack of fills that show.
//
// With four sub-rows, the usual number, edges that keep their order in the row are crossed once
// for all of them (RowCrossings.h). The samples are the same.
class RowSweep {
public:
    static constexpr int kMaxStack = 255; // fills that are composed at one place

    RowSweep(const RPaintJob& job, RasterPools& pools, ActiveEdges& edges, RowRuns& runs, RowSums& sums)
        : m_job(job)
        , m_pools(pools)
        , m_edges(edges)
        , m_runs(runs)
        , m_sums(sums)
    {
    }
    bool Attach(); // false when memory fails

    // Both move the edges on to the next sub-row that wasn't swept.
    void SweepSubRow(int row, int subRow); // subRow: for the runs
    bool CanSweepFour() const;
    void SweepFour(int row); // with all edges that begin on these sub-rows

private:
    struct Ground;
    struct Stretch;
    struct FourStretches;

    template <bool kPlain, class Edge, class Finish> void CrossEdge(const Edge& edge, Ground& ground, Finish finish);
    template <bool kPlain> void FinishStretch(int end, const Ground& ground, Stretch& stretch, int subRow);
    template <bool kPlain> void SweepSubRowAs(int row, int subRow);
    void CloseLeftovers();

    template <bool kPlain> void SweepFourAs(int row);
    bool IsHidden(std::span<const RCrossing> group, uint32_t floor) const;
    template <bool kPlain> void FinishFour(uint64_t ends, const Ground& ground, FourStretches& stretches);
    template <bool kPlain>
    void SweepPair(const RCrossing& a, const RCrossing& b, Ground& ground, FourStretches& stretches);
    template <bool kPlain>
    void SweepGroup(std::span<const RCrossing> group, Ground& ground, FourStretches& stretches, bool isLast);
    void UncrossEdge(const RCrossing& edge);
    void RecordFour(uint64_t starts, uint64_t ends);

    template <bool kPlain> __m128i FindColor(const Ground& ground);
    const WidePixel* FindKnown(uint64_t signature) const;
    __m128i ComposeStack(uint64_t signature, int seeThrough);
    __m128i ComposeColors(uint64_t signature);
    bool IsClippedAway(uint32_t clip) const;

    const RPaintJob& m_job;
    RasterPools& m_pools;
    ActiveEdges& m_edges;
    RowRuns& m_runs;
    RowSums& m_sums;
    OpenFills m_open;
    int m_openClips = 0; // clip fills that are open
    bool m_tracedLeftovers = false;
    // The fills that show, where they have no colour that could be summed up.
    struct {
        int count = 0;
        uint8_t flags; // these as in RStack
        uint64_t signature;
        uint32_t slots[kMaxStack];
    } m_stack;
};
