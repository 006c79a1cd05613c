#include "capture/camera/PictureBudget.h"

#include <algorithm>
#include <cmath>

// The line is full once a picture has waited for long. From then on its rate is too high as long as the next picture
// would have its turn and finds the line busy. Large key frames on a fast line are gone by then, and lower nothing.
void PictureBudget::FollowLine(uint64_t now, uint32_t bandwidth, uint32_t waitMs)
{
    constexpr uint32_t kLateMs = 250, kHeldMs = 200;
    constexpr uint64_t kLookMs = 2000; // before it is changed again
    constexpr double kLess = 0.7, kMore = 1.06, kLeastRate = 1000;
    const bool isLimited = m_lineRate > 0;
    if (isLimited ? now - m_changedMs > kLookMs && m_heldMs > kHeldMs : waitMs > kLateMs && m_usedRate > 0) {
        m_lineRate = std::max(kLess * (isLimited ? std::min(m_lineRate, m_usedRate) : m_usedRate), kLeastRate);
        m_changedMs = now;
        m_heldMs = 0;
    } else if (isLimited && now - m_changedMs > kLookMs) {
        m_lineRate *= kMore;
        m_changedMs = now;
        m_heldMs = 0;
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
    constexpr uint64_t kMostApartMs = 100; // of two questions; a camera may rest between them
    FollowLine(now, bandwidth, waitMs);
    const bool isDue = m_paidMs < double(now) + (m_lineRate > 0 ? kAheadOnFullLineMs : kAheadMs);
    const bool isHeld = isDue && m_lineRate > 0 && waitMs > 0;
    m_heldMs += isHeld ? std::min(now - m_askedMs, kMostApartMs) : 0;
    m_askedMs = now;
    return isDue && !isHeld;
}

void PictureBudget::Note(uint64_t now, uint32_t bytes)
{
    constexpr double kMemoryMs = 2000;
    const double kept = std::exp(-double(now - m_notedMs) / kMemoryMs);
    m_usedRate = m_usedRate * kept + bytes * (1000 / kMemoryMs);
    m_notedMs = now;
    m_paidMs = m_rate > 0 ? std::max(m_paidMs, double(now)) + bytes * (1000 / m_rate) : 0;
}
