#include "textengine/cff/HintMap.h"

#include <cmath>

static double FromFixed(int32_t value)
{
    return value / 65536.0;
}

// ---- The font's lines

void tle_blue_zones::AddZones(const tle_delta_array& values, bool firstIsBottom, bool allBottom, double darkening)
{
    for (int i = 0; i + 1 < values.count && m_count < int(std::size(m_zones)); i += 2) {
        Zone zone = { FromFixed(values.values[i]), FromFixed(values.values[i + 1]), 0, 0, allBottom };
        zone.isBottom |= firstIsBottom && i == 0;
        if (zone.top < zone.bottom)
            continue;
        if (!zone.isBottom) {
            zone.bottom += 2 * darkening;
            zone.top += 2 * darkening;
        }
        zone.flat = zone.isBottom ? zone.top : zone.bottom;
        m_zones[m_count++] = zone;
    }
}

// Fonts of a family agree when their lines lie within a pixel.
void tle_blue_zones::AlignWithFamily(const tle_cff_private& font, double darkening)
{
    const double pixel = m_scale > 0 ? 1 / m_scale : 0;
    for (Zone* zone = m_zones; zone < m_zones + m_count; zone++) {
        double nearest = pixel;
        const double own = zone->flat;
        const auto consider = [&](double line) {
            if (std::fabs(line - own) < nearest) {
                nearest = std::fabs(line - own);
                zone->flat = line;
            }
        };
        const tle_delta_array& family = font.familyBlues;
        if (zone->isBottom) {
            for (int i = 1; i < font.familyOtherBlues.count; i += 2)
                consider(FromFixed(font.familyOtherBlues.values[i]));
            if (family.count > 1)
                consider(FromFixed(family.values[1]));
        } else {
            for (int i = 2; i < family.count; i += 2)
                consider(FromFixed(family.values[i]) + 2 * darkening);
        }
    }
}

void tle_blue_zones::Build(
    const tle_cff_private& font, double scale, double darkening, bool darkens, const Ideographs* box)
{
    constexpr double kMostBoost = 0.6;

    *this = tle_blue_zones();
    m_scale = scale;
    m_fuzz = FromFixed(font.blueFuzz);
    m_shift = FromFixed(font.blueShift);
    const tle_delta_array& blues = font.blueValues;
    const bool isOutside
        = blues.count == 4 && box && FromFixed(blues.values[1]) < box->bottom && FromFixed(blues.values[2]) > box->top;
    if (font.languageGroup == 1 && box && (blues.count == 0 || isOutside)) {
        hasBoxEdges = true;
        boxBottom
            = { tle_hint_edge::kGhostBottom, true, -1, box->bottom, std::round(box->bottom * scale) - 0.5, scale };
        const double top = box->top + 2 * darkening;
        boxTop = { tle_hint_edge::kGhostTop, true, -1, top, std::round(top * scale) + 0.5, scale };
        return;
    }
    AddZones(blues, true, false, darkening);
    AddZones(font.otherBlues, false, true, darkening);
    double highest = 0;
    for (int i = 0; i < m_count; i++)
        highest = std::max(highest, m_zones[i].top - m_zones[i].bottom);
    AlignWithFamily(font, darkening);

    double blueScale = FromFixed(font.blueScale);
    if (highest > 0)
        blueScale = std::min(blueScale, 1 / highest);
    m_suppressesOvershoot = scale < blueScale;
    const double boost
        = m_suppressesOvershoot && !darkens ? std::min(kMostBoost * (1 - scale / blueScale), 0x7fff / 65536.0) : 0;
    for (int i = 0; i < m_count; i++)
        m_zones[i].flatPlace = std::floor(m_zones[i].flat * scale + 0.5 + (m_zones[i].isBottom ? -boost : boost));
}

bool tle_blue_zones::Capture(tle_hint_edge& bottom, tle_hint_edge& top) const
{
    for (int i = 0; i < m_count; i++) {
        const Zone& zone = m_zones[i];
        const tle_hint_edge& edge = zone.isBottom ? bottom : top;
        const bool isKind = zone.isBottom ? edge.IsBottom() : edge.IsTop();
        if (!isKind || edge.height < zone.bottom - m_fuzz || edge.height > zone.top + m_fuzz)
            continue;
        double place = zone.flatPlace;
        if (!m_suppressesOvershoot) {
            place = std::floor(edge.place + 0.5);
            if (zone.isBottom && zone.flat - edge.height >= m_shift)
                place = std::min(place, zone.flatPlace - 1);
            else if (!zone.isBottom && edge.height - zone.flat >= m_shift)
                place = std::max(place, zone.flatPlace + 1);
        }
        const double move = place - edge.place;
        for (tle_hint_edge* each : { &bottom, &top }) {
            each->place += move;
            each->isLocked = true;
        }
        return true;
    }
    return false;
}

// ---- The map

namespace {

struct StemEdges {
    tle_hint_edge bottom;
    tle_hint_edge top;
};

StemEdges EdgesOf(const tle_stem& stem, int index, double scale, double darkening)
{
    constexpr double kGhostBottomWidth = -21, kGhostTopWidth = -20;

    StemEdges edges;
    const double width = stem.high - stem.low;
    const bool isTurned = width < 0;
    edges.bottom.kind = tle_hint_edge::kPairBottom;
    edges.top.kind = tle_hint_edge::kPairTop;
    edges.bottom.height = isTurned ? stem.high : stem.low;
    edges.top.height = isTurned ? stem.low : stem.high;
    if (width == kGhostBottomWidth) {
        edges.bottom.kind = tle_hint_edge::kGhostBottom;
        edges.top.kind = tle_hint_edge::kNone;
    } else if (width == kGhostTopWidth) {
        edges.top.kind = tle_hint_edge::kGhostTop;
        edges.bottom.kind = tle_hint_edge::kNone;
    }
    edges.top.height += 2 * darkening;
    for (tle_hint_edge* edge : { &edges.bottom, &edges.top }) {
        edge->stem = index;
        edge->scale = scale;
        edge->place = edge->height * scale;
        edge->isLocked = stem.isPlaced;
    }
    if (stem.isPlaced) {
        edges.bottom.place = isTurned ? stem.highPlace : stem.lowPlace;
        edges.top.place = isTurned ? stem.lowPlace : stem.highPlace;
    }
    return edges;
}

} // namespace

void tle_hint_map::Build(
    tle_stem_list& stems, int verticalStems, tle_hint_mask& mask, double darkening, tle_hint_map* initial)
{
    if (initial && !initial->isValid) {
        tle_hint_mask copy = mask;
        initial->Build(stems, verticalStems, copy, darkening, nullptr);
    }
    if (!mask.isValid) {
        mask.SetAll();
        mask.isValid = true;
    }
    m_count = 0;
    if (m_zones->hasBoxEdges) {
        Insert(m_zones->boxBottom, {}, initial);
        Insert({}, m_zones->boxTop, initial);
    }
    tle_hint_mask left = mask;
    for (const bool onlySure : { true, false }) {
        for (int i = 0; i < stems.count && (onlySure || initial); i++) {
            if (!left.Has(i))
                continue;
            StemEdges edges = EdgesOf(stems.stems[i], i, m_scale, darkening);
            const bool isSure = edges.bottom.isLocked || m_zones->Capture(edges.bottom, edges.top);
            if (onlySure && !isSure)
                continue;
            Insert(edges.bottom, edges.top, initial);
            left.Clear(i);
        }
        if (onlySure && !initial && (m_count == 0 || m_edges[0].height > 0 || m_edges[m_count - 1].height < 0)) {
            // Glyphs without hints stand on the line at least.
            Insert({ tle_hint_edge::kGhostBottom, true, -1, 0, 0, m_scale }, {}, nullptr);
        }
    }
    Adjust();
    if (initial)
        StoreStems(stems);
    isValid = true;
    mask.isNew = false;
}

void tle_hint_map::Insert(const tle_hint_edge& bottom, const tle_hint_edge& top, const tle_hint_map* initial)
{
    const bool isPair = bottom.kind != tle_hint_edge::kNone && top.kind != tle_hint_edge::kNone;
    tle_hint_edge first = bottom.kind != tle_hint_edge::kNone ? bottom : top;
    tle_hint_edge second = top;
    if (isPair && second.height < first.height)
        return;
    int at = 0;
    while (at < m_count && m_edges[at].height <= first.height)
        at++;
    // Overlaps, and places inside another stem, are refused.
    if (at > 0 && m_edges[at - 1].height == first.height)
        return;
    if (at < m_count
        && ((isPair && second.height >= m_edges[at].height) || m_edges[at].kind == tle_hint_edge::kPairTop))
        return;
    if (initial && initial->isValid && !first.isLocked) {
        if (isPair) {
            const double middle = initial->Map((first.height + second.height) / 2);
            const double half = (second.height - first.height) / 2 * m_scale;
            first.place = middle - half;
            second.place = middle + half;
        } else {
            first.place = initial->Map(first.height);
        }
    }
    if (at > 0 && first.place < m_edges[at - 1].place)
        return;
    if (at < m_count && (isPair ? second : first).place > m_edges[at].place)
        return;
    const int count = isPair ? 2 : 1;
    if (m_count + count > kMostEdges)
        return;
    std::copy_backward(m_edges + at, m_edges + m_count, m_edges + m_count + count);
    m_edges[at] = first;
    if (isPair)
        m_edges[at + 1] = second;
    m_count += count;
}

void tle_hint_map::UpdateScales()
{
    for (int i = 0; i < m_count; i++) {
        const double height = i + 1 < m_count ? m_edges[i + 1].height - m_edges[i].height : 0;
        m_edges[i].scale = height > 0 ? (m_edges[i + 1].place - m_edges[i].place) / height : m_scale;
    }
}

void tle_hint_map::Adjust()
{
    constexpr double kRoom = 0.5; // pixels between two stems

    struct LaterMove {
        int index;
        double up;
    };
    LaterMove later[kMostEdges];
    int laterCount = 0;
    for (int i = 0; i < m_count; i++) {
        const bool isPair = m_edges[i].IsPair() && i + 1 < m_count;
        const int last = isPair ? i + 1 : i;
        tle_hint_edge& bottom = m_edges[i];
        tle_hint_edge& top = m_edges[last];
        if (!bottom.isLocked) {
            // Either edge may come to a whole pixel.
            const double up = std::min(std::ceil(bottom.place) - bottom.place, std::ceil(top.place) - top.place);
            const double down = std::max(std::floor(bottom.place) - bottom.place, std::floor(top.place) - top.place);
            const bool roomAbove = last + 1 >= m_count || m_edges[last + 1].place >= top.place + up + kRoom;
            const bool roomBelow = i == 0 || m_edges[i - 1].place <= bottom.place + down - kRoom;
            double move = 0;
            if (roomAbove && (!roomBelow || up <= -down))
                move = up;
            else if (roomBelow)
                move = down;
            if (!roomAbove && (!roomBelow || up < -down))
                later[laterCount++] = { last, up - move };
            bottom.place += move;
            if (isPair)
                top.place += move;
        }
        i = last;
    }
    // What lay above may have moved away since.
    while (laterCount > 0) {
        const LaterMove& move = later[--laterCount];
        tle_hint_edge& edge = m_edges[move.index];
        if (move.index + 1 < m_count && m_edges[move.index + 1].place < edge.place + move.up + kRoom)
            continue;
        edge.place += move.up;
        if (edge.IsPair() && move.index > 0)
            m_edges[move.index - 1].place += move.up;
    }
    UpdateScales();
}

void tle_hint_map::StoreStems(tle_stem_list& stems) const
{
    for (int i = 0; i < m_count; i++) {
        const tle_hint_edge& edge = m_edges[i];
        if (edge.stem < 0)
            continue;
        tle_stem& stem = stems.stems[edge.stem];
        const bool isTurned = stem.high < stem.low;
        (edge.IsTop() != isTurned ? stem.highPlace : stem.lowPlace) = edge.place;
        if (!edge.IsPair())
            stem.lowPlace = stem.highPlace = edge.place;
        stem.isPlaced = true;
    }
}

double tle_hint_map::Map(double height) const
{
    if (m_count == 0 || !m_isHinted)
        return height * m_scale;
    if (height < m_edges[0].height)
        return m_edges[0].place + (height - m_edges[0].height) * m_scale;
    const tle_hint_edge* const above = std::upper_bound(m_edges, m_edges + m_count, height,
        [](double wanted, const tle_hint_edge& edge) { return wanted < edge.height; });
    const tle_hint_edge& edge = above[-1];
    return edge.place + (height - edge.height) * edge.scale;
}
