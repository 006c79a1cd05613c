/*
 * Steers the quantiser by a running balance of bits. StartPicture picks a target and a first
 * quantiser, TakeStep moves towards the row target macroblock by macroblock, EndRow corrects that
 * target in key pictures, and EndPicture books the bits and makes the estimates for the next
 * picture. Without a budget, quality alone decides and the steps are 0.
 */
#include "codecs/h263/H263RateControl.h"

#include <algorithm>

int H263QuantiserOfQuality(int quality)
{
    return (3050 - 30 * std::clamp(quality, 0, 100)) / 100 + 1;
}

void H263RateControl::SetUp(int64_t budgetBits, int macroblocks, int quality, bool useAdjustedQuantiser)
{
    m_budget = budgetBits;
    m_macroblocks = macroblocks;
    m_quality = quality;
    m_useAdjusted = useAdjustedQuantiser;
}

void H263RateControl::SetCap(int quantiser)
{
    m_cap = std::clamp(quantiser, 1, 31);
    m_current = std::min(m_current, m_cap);
}

bool H263RateControl::DropsPicture()
{
    if (!m_budget || m_balance >= -(m_budget / 2))
        return false;
    // A dropped picture spends nothing, so its whole budget is credited here; EndPicture must not
    // book it again.
    m_balance += m_budget;
    return true;
}

void H263RateControl::StartPicture(bool isKey)
{
    m_isKey = isKey;
    m_step = m_count = m_total = 0;
    if (!m_budget) {
        m_current = std::clamp(H263QuantiserOfQuality(m_quality), 1, m_cap);
        return;
    }
    if (isKey) {
        // A debt shrinks the key picture's target, but to no less than about half of the budget.
        m_target = m_balance < -0.5 * double(m_budget) ? m_budget / 2 : m_budget + m_balance;
        m_current = m_plain;
    } else {
        if (m_isFirstInter)
            m_plain = m_adjusted = kStart;
        m_isFirstInter = false;
        m_target = m_budget;
        m_current = m_useAdjusted ? m_adjusted : m_plain;
    }
    m_current = std::clamp(m_current, 1, m_cap);
    m_rowTarget = m_current;
}

int H263RateControl::TakeStep()
{
    m_step = m_budget ? std::clamp(m_rowTarget - m_current, -2, 2) : 0;
    m_current += m_step;
    return m_step;
}

void H263RateControl::UndoStep()
{
    // The row target stays, so the next macroblock tries the same change again.
    m_current -= m_step;
    m_step = 0;
}

void H263RateControl::EndMacroblock()
{
    m_count++;
    m_total += m_current;
}

int H263RateControl::Limited(double quantiser) const
{
    return int(std::clamp(quantiser + 0.5, 1.0, 31.0));
}

void H263RateControl::EndRow(int64_t bitsUsed)
{
    if (!m_budget)
        return;
    if (m_isKey) {
        const double target = double(m_target);
        const double expected = double(m_count) / m_macroblocks * target;
        const double excess = (double(bitsUsed) - expected) * 1.2 / target;
        // Divides by m_count, so a macroblock must have ended before the row does.
        m_rowTarget = Limited((excess + 1) * m_total / m_count);
    } else {
        m_rowTarget = m_current;
    }
    m_rowTarget = std::min(m_rowTarget, m_cap);
}

void H263RateControl::EndPicture(int64_t bits)
{
    if (m_budget) {
        m_balance += m_budget - bits;
        const double average = double(m_total) / m_macroblocks;
        m_plain = m_adjusted = int(average + 0.5);
        if (m_isKey)
            m_adjusted = std::max(1, int(m_plain * 0.5 + 0.5));
        else if (!m_wasKey)
            m_adjusted = Limited(average * std::clamp(double(bits) / double(m_target), 0.67, 1.5));
    } else {
        m_adjusted = m_current;
    }
    m_wasKey = m_isKey;
}
