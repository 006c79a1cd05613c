#include "raster/sweep/TileEdges.h"

#include "raster/sweep/ActiveEdges.h"
#include "raster/sweep/PaintJob.h"

#include <algorithm>
#include <cmath>
#include <cstring>

void TileEdges::Clear()
{
    m_count = 0;
    m_area = m_slotArea = 0;
    m_isOpen = m_isSorted = true;
}

void TileEdges::Add(const REdge& edge, uint32_t slot, bool isClip)
{
    const auto isNear
        = [](int32_t x, int32_t y) { return std::max(std::abs(int64_t(x)), std::abs(int64_t(y))) < RCurve::kFarthest; };
    if (!isNear(edge.x0, edge.y0) || !isNear(edge.cx, edge.cy) || !isNear(edge.x1, edge.y1) || slot >> 28
        || !m_edges.Reserve(m_count + 1, m_count))
        return GiveUp();
    RTileEdge& added = m_edges[m_count];
    added.y0 = edge.y0;
    added.y1 = edge.y1;
    added.x0 = edge.x0;
    added.slot = slot;
    added.isCurve = !edge.straight;
    added.winds = edge.kind == REdgeKind::kWinding;
    added.runsUp = edge.direction < 0;
    added.bend = { edge.cx, edge.cy, edge.x1 };

    if (m_count > 0 && m_edges[m_count - 1].slot != slot) {
        m_isSorted &= m_edges[m_count - 1].slot < slot;
        m_area += std::fabs(std::exchange(m_slotArea, 0));
    }
    if (!isClip)
        m_slotArea += edge.direction * (double(edge.x0) + edge.x1) * (double(edge.y1) - edge.y0) / 2;
    m_count++;
}

bool TileEdges::SortBySlot(size_t slotCount)
{
    if (!m_unsorted.Reserve(m_count) || !m_firsts.Reserve(slotCount + 1))
        return false;
    memcpy(m_unsorted.Data(), m_edges.Data(), m_count * sizeof(RTileEdge));
    std::fill_n(m_firsts.Data(), slotCount + 1, 0);
    for (size_t i = 0; i < m_count; i++)
        m_firsts[m_unsorted[i].slot + 1]++;
    for (size_t slot = 0; slot < slotCount; slot++)
        m_firsts[slot + 1] += m_firsts[slot];
    for (size_t i = 0; i < m_count; i++)
        m_edges[m_firsts[m_unsorted[i].slot]++] = m_unsorted[i];
    return true;
}

// False when it isn't an upright rectangle; without edges it is empty.
bool TileEdges::FindClipArea(uint32_t slot, IntRect& area) const
{
    const RTileEdge* const end = m_edges.Data() + m_count;
    const RTileEdge* const a = std::lower_bound(
        m_edges.Data(), end, slot, [](const RTileEdge& e, uint32_t value) { return e.slot < value; });
    if (a == end || a->slot != slot)
        return true;
    const RTileEdge* const b = a + 1;
    const auto isUpright = [](const RTileEdge& e) { return !e.isCurve && e.x0 == e.bend.x1; };
    if (b == end || b->slot != slot || (b + 1 != end && b[1].slot == slot) || !isUpright(*a) || !isUpright(*b)
        || a->y0 != b->y0 || a->y1 != b->y1 || a->winds != b->winds || (a->winds && a->runsUp == b->runsUp)
        || !area.IsEmpty())
        return false;
    area = { std::min(a->x0, b->x0), std::max(a->x0, b->x0), a->y0, a->y1 };
    return true;
}

bool TileEdges::FindClips(std::span<const RFillSlot> slots)
{
    constexpr IntRect kAll = { INT32_MIN, INT32_MAX, INT32_MIN, INT32_MAX };
    constexpr int kDeepest = 64;
    if (!m_clips.Reserve(slots.size()))
        return false;
    const auto isClip = [&](uint32_t slot) { return bool(slots[slot].flags & RFillSlot::kClip); };
    for (uint32_t i = 0; i < slots.size(); i++)
        m_clips[i] = isClip(i) ? IntRect() : kAll;
    for (uint32_t i = 0; i < slots.size(); i++) {
        if (isClip(i) && (!isClip(slots[i].clipGroup) || !FindClipArea(i, m_clips[slots[i].clipGroup])))
            return false;
    }
    for (uint32_t i = 0; i < slots.size(); i++) {
        int depth = 0;
        for (uint32_t clip = slots[i].clip; clip && !isClip(i); clip = slots[clip].clip) {
            if (!isClip(clip) || ++depth > kDeepest)
                return false;
            const IntRect& area = m_clips[slots[clip].clipGroup];
            IntRect& own = m_clips[i];
            own = { std::max(own.xmin, area.xmin), std::min(own.xmax, area.xmax), std::max(own.ymin, area.ymin),
                std::min(own.ymax, area.ymax) };
        }
    }
    return true;
}

bool TileEdges::Arrange(int firstRow, int rowCount, std::span<const RFillSlot> slots)
{
    constexpr size_t kMostNumbers = 1 << 26;
    if ((!m_isSorted && !SortBySlot(slots.size())) || !FindClips(slots))
        return false;
    const size_t tileCount = size_t(rowCount + kSubRows - 1) / kSubRows;
    if (!m_firsts.Reserve(tileCount + 2))
        return false;
    // How many lie in each tile, then where its list begins.
    uint32_t* const next = m_firsts.Data() + 1;
    std::fill_n(m_firsts.Data(), tileCount + 2, 0);
    const auto firstTile = [&](const RTileEdge& e) { return (std::max(e.y0, firstRow) - firstRow) / kSubRows; };
    const auto lastTile
        = [&](const RTileEdge& e) { return (std::min(e.y1, firstRow + rowCount) - 1 - firstRow) / kSubRows; };
    size_t total = 0;
    for (size_t i = 0; i < m_count; i++) {
        if (i > 0 && m_edges[i - 1].slot == m_edges[i].slot && m_edges[i - 1].winds != m_edges[i].winds)
            return false; // no outline has both
        const int last = lastTile(m_edges[i]);
        for (int tile = firstTile(m_edges[i]); tile <= last; tile++, total++)
            next[tile + 1]++;
        if (total > kMostNumbers)
            return false;
    }
    if (!m_numbers.Reserve(total))
        return false;
    for (size_t tile = 0; tile < tileCount; tile++)
        next[tile + 1] += next[tile];
    for (size_t i = 0; i < m_count; i++) {
        RTileEdge& edge = m_edges[i];
        const int last = lastTile(edge);
        for (int tile = firstTile(edge); tile <= last; tile++)
            m_numbers[next[tile]++] = uint32_t(i);
        if (!edge.isCurve)
            edge.step = StepOfLine(edge.x0, edge.y0, edge.bend.x1, edge.y1);
    }
    return true;
}
