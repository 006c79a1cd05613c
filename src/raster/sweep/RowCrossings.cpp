#include "raster/sweep/RowCrossings.h"

#include "raster/sweep/OpenFills.h"

#include <algorithm>
#include <emmintrin.h>

// ---- Corners

// Takes the last one that waits, has the same fills, and fits.
template <class Fits> RCrossing* RowCorners::Take(const RCrossing& crossing, Fits fits)
{
    for (int i = m_count; i-- > 0;) {
        RCrossing* const other = m_waiting[i];
        if (other->fills != crossing.fills || other->kind != crossing.kind || !fits(*other))
            continue;
        std::copy(m_waiting + i + 1, m_waiting + m_count, m_waiting + i);
        m_count--;
        return other;
    }
    return nullptr;
}

bool RowCorners::Join(RCrossing& crossing)
{
    const bool winds = crossing.kind == REdgeKind::kWinding;
    RCrossing* joined = &crossing;
    if (RCrossing* other = Take(crossing, [&](const RCrossing& o) {
            return (!winds || o.direction == crossing.direction)
                && (o.end == crossing.first || crossing.end == o.first);
        })) {
        const uint64_t own = other->end == crossing.first ? LanesOf(crossing.first, 4) : LanesOf(0, crossing.end);
        other->columns = (other->columns & ~own) | (crossing.columns & own);
        other->first = std::min(other->first, crossing.first);
        other->end = std::max(other->end, crossing.end);
        joined = other;
    }
    if (joined->IsWhole())
        return joined != &crossing;

    if (RCrossing* other = Take(*joined, [&](const RCrossing& o) {
            return (!winds || o.direction != joined->direction) && o.first == joined->first && o.end == joined->end;
        })) {
        const uint64_t crossed = LanesOf(joined->first, joined->end);
        joined->columns = (joined->columns & crossed) | (other->columns & ~crossed);
        joined->first = other->first = 0;
        joined->end = other->end = 4;
    } else if (m_count < kMostWaiting) {
        m_waiting[m_count++] = joined;
    } else {
        std::copy(m_waiting + 1, m_waiting + m_count, m_waiting);
        m_waiting[m_count - 1] = joined;
    }
    return joined != &crossing;
}

// ---- Groups

static __m128i Load(const uint64_t& columns)
{
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&columns));
}

// What makes the sub-rows differ after an edge that crosses only some of them: it comes in at the
// first, and leaves behind the last.
static uint64_t DifferenceOf(uint64_t slot, const RCrossing& crossing)
{
    const auto at = [slot](int subRow) { return subRow % 4 ? SignatureOf(slot * 4 + uint64_t(subRow)) : 0; };
    return crossing.kind == REdgeKind::kWinding
        ? (at(crossing.first) - at(crossing.end)) * uint64_t(int64_t(crossing.direction))
        : at(crossing.first) ^ at(crossing.end);
}

void FindGroups(std::span<RCrossing> crossings)
{
    const __m128i beyond = _mm_set1_epi16(INT16_MAX);
    __m128i farthest = _mm_setzero_si128();
    uint64_t turned = 0, wound = 0; // both 0 where all sub-rows have the same fills
    for (RCrossing& crossing : crossings) {
        farthest = _mm_max_epi16(farthest, Load(crossing.columns));
        if (!crossing.IsWhole()) [[unlikely]] {
            for (uint64_t fills = crossing.fills; fills; fills >>= 32) {
                const uint64_t difference = DifferenceOf(uint32_t(fills), crossing);
                if (crossing.kind == REdgeKind::kWinding)
                    wound += difference;
                else
                    turned ^= difference;
            }
        }
        _mm_storel_epi64(reinterpret_cast<__m128i*>(&crossing.farthest), turned | wound ? beyond : farthest);
    }
    __m128i nearest = beyond;
    for (size_t i = crossings.size(); i-- > 0;) {
        const __m128i overlaps = _mm_cmpgt_epi16(Load(crossings[i].farthest), nearest);
        crossings[i].endsGroup = !(_mm_movemask_epi8(overlaps) & 0xff);
        nearest = _mm_min_epi16(nearest, Load(crossings[i].columns));
    }
}
