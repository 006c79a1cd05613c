#include "capture/camera/PictureBudget.h"

#include <algorithm>
#include <cmath>

void PictureBudget::FollowLine(uint64_t now, uint32_t bandwidth, uint32_t waitMs)
{
    constexpr uint32_t kLateMs = 150;
    constexpr uint64_t kDrainMs = 2000, kRiseMs = 1000; // before it is changed again
    constexpr double kLess = 0.7, kMore = 1.06, kLeastRate = 1000;
    const uint64_t passed = now - m_changedMs;
    if (waitMs > kLateMs && m_usedRate > 0 && (m_lineRate == 0 || passed > kDrainMs)) {
        m_lineRate = std::max(kLess * (m_lineRate > 0 ? std::min(m_lineRate, m_usedRate) : m_usedRate), kLeastRate);
        m_changedMs = now;
    } else if (waitMs == 0 && m_lineRate > 0 && passed > kRiseMs) {
        m_lineRate *= kMore;
        m_changedMs = now;
        constexpr double kAnyLine = 1 << 20; // faster than cameras
        if (m_lineRate > (bandwidth ? bandwidth : kAnyLine))
            m_lineRate = 0;
    }
    m_rate = m_lineRate > 0 ? m_lineRate : bandwidth;
}

bool PictureBudget::HasRoom(uint64_t now, uint32_t bandwidth, uint32_t waitMs)
{
    // A key frame is as large as many others. A full line has no room for that.
    constexpr double kAheadMs = 1000, kAheadOnFullLineMs = 100;
    FollowLine(now, bandwidth, waitMs);
    return m_lineRate > 0 ? waitMs == 0 && m_paidMs < double(now) + kAheadOnFullLineMs
                          : m_paidMs < double(now) + kAheadMs;
}

void PictureBudget::Note(uint64_t now, uint32_t bytes)
{
    constexpr double kMemoryMs = 2000;
    const double kept = std::exp(-double(now - m_notedMs) / kMemoryMs);
    m_usedRate = m_usedRate * kept + bytes * 1000 / kMemoryMs;
    m_notedMs = now;
    m_paidMs = m_rate > 0 ? std::max(m_paidMs, double(now)) + bytes * 1000 / m_rate : 0;
}
