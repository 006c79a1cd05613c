#include "textengine/layout/Widths.h"

#include "textengine/engine/Fixed.h"

#include <algorithm>

int32_t tle_width_acc::tle_saturated(int64_t value)
{
    return tle_saturate(value);
}

void tle_width_acc::CopyShares(const Shares& from, Shares& to)
{
    if (to.Resize(from.Count()))
        std::copy(from.begin(), from.end(), to.begin());
}

void tle_width_acc::CopyFrom(const tle_width_acc& other)
{
    m_natural = other.m_natural;
    m_lowestGroup = other.m_lowestGroup;
    m_groupTotal = other.m_groupTotal;
    CopyShares(other.m_stretch, m_stretch);
    CopyShares(other.m_shrink, m_shrink);
}

void tle_width_acc::Reset()
{
    m_stretch.Clear();
    m_shrink.Clear();
    m_lowestGroup = kNoGroup;
    m_groupTotal = 0;
}

void tle_width_acc::AddShare(Shares& shares, int32_t priority, int32_t amount)
{
    Share* const found = std::lower_bound(shares.begin(), shares.end(), priority,
        [](const Share& share, int32_t wanted) { return share.priority < wanted; });
    if (found != shares.end() && found->priority == priority)
        found->amount += amount;
    else if (Share* const added = shares.Insert(int(found - shares.begin()), 1))
        *added = { priority, amount };
}

void tle_width_acc::Add(const tle_spacing* spacing, int32_t length)
{
    if (!spacing)
        return;
    AddFixed(tle_fixmul(length, spacing->natural));
    if (spacing->group != -1) {
        if (spacing->group < m_lowestGroup) {
            m_lowestGroup = spacing->group;
            m_groupTotal = 0;
        }
        if (spacing->group == m_lowestGroup)
            m_groupTotal += length;
    }
    if (spacing->maximum != spacing->natural)
        AddShare(m_stretch, spacing->stretchPriority, tle_fixmul(length, spacing->maximum - spacing->natural));
    if (spacing->minimum != spacing->natural)
        AddShare(m_shrink, spacing->shrinkPriority, tle_fixmul(length, spacing->natural - spacing->minimum));
}

// Answers what is still needed.
int64_t tle_width_acc::Spend(const Shares& shares, int64_t need, bool rounding, int32_t& level)
{
    for (const Share& share : shares) {
        if (need <= 0)
            break;
        if (rounding && share.priority % 2 != 0)
            continue;
        if (share.amount <= 0)
            continue;
        if (share.amount > need) {
            level = share.priority * kTleOne + int32_t(kTleOne * need / share.amount);
            return 0;
        }
        level = (share.priority + 1) * kTleOne;
        need -= share.amount;
    }
    return need;
}

int32_t tle_width_acc::Solve(int32_t width, bool rounding, tle_width_fit& fit) const
{
    fit = tle_width_fit();
    fit.groupTotal = tle_saturate(m_groupTotal);
    const int64_t need = int64_t(width) - m_natural;
    if (need == 0)
        return width;
    if (need < 0) {
        const int64_t left = Spend(m_shrink, -need, rounding, fit.level);
        fit.level = -fit.level;
        return tle_saturate(width + left);
    }
    int64_t left = Spend(m_stretch, need, rounding, fit.level);
    if (left > 0 && m_lowestGroup != kNoGroup && m_groupTotal > 0) {
        fit.groupLevel = m_lowestGroup;
        fit.groupAdjustment = tle_fixdiv(tle_saturate(left), fit.groupTotal);
        fit.groupSum = tle_saturate(left);
        left = 0;
    }
    return tle_saturate(width - left);
}

bool tle_width_acc::Fits(int32_t width) const
{
    tle_width_fit fit;
    return Solve(width, tle_ask(m_allocator, kAskWidthRounding), fit) <= width;
}

tle_width_acc::Adjustment tle_width_acc::AdjustmentFor(int32_t width) const
{
    tle_width_fit fit;
    const int32_t reached = Solve(width, tle_ask(m_allocator, kAskWidthRounding), fit);
    if (reached < width)
        return { INT32_MAX, tle_saturate(int64_t(width) - reached) };
    if (reached > width)
        return { INT32_MAX, INT32_MAX };
    if (fit.groupAdjustment != 0)
        return { fit.groupLevel + 1, fit.groupAdjustment };
    return { 0, fit.level < 0 ? -fit.level : fit.level };
}

// Between the natural size and the end of its way, by how far the level is into the
// priority.
static int32_t FactorAt(int64_t level, int32_t priority, int32_t natural, int32_t end)
{
    const int64_t into = level - int64_t(priority) * kTleOne;
    if (into >= kTleOne)
        return end;
    return into <= 0 ? natural : natural + tle_fixmul(int32_t(into), end - natural);
}

int32_t tle_width_element(const tle_width_fit& fit, const tle_spacing* spacing, int32_t length, bool naturally)
{
    if (!spacing)
        return 0;
    if (naturally)
        return tle_fixmul(length, spacing->natural);
    if (fit.level < 0)
        return tle_fixmul(
            length, FactorAt(-int64_t(fit.level), spacing->shrinkPriority, spacing->natural, spacing->minimum));
    const int32_t width
        = tle_fixmul(length, FactorAt(fit.level, spacing->stretchPriority, spacing->natural, spacing->maximum));
    const bool takesRest = spacing->group != -1 && spacing->group == fit.groupLevel;
    return takesRest ? tle_add(width, tle_muldiv(length, fit.groupSum, fit.groupTotal)) : width;
}
