#include "capture/voice/BufferTimeHistogram.h"

#include <algorithm>

void BufferTimeHistogram::Reset()
{
    std::ranges::fill(m_stretches, Stretch {});
    m_current = m_durationMs = 0;
}

void BufferTimeHistogram::EndRun()
{
    Stretch& stretch = m_stretches[m_current];
    stretch.sum = stretch.Spread();
    stretch.isRunning = false;
}

void BufferTimeHistogram::AddSample(uint32_t nowMs, uint32_t timestamp, int durationMs)
{
    constexpr int kStretchMs = 10000;
    // Senders count from anywhere, so only differences mean something.
    const uint32_t lateness = nowMs - timestamp;
    Stretch& stretch = m_stretches[m_current];
    if (!stretch.isRunning) {
        stretch.first = lateness;
        stretch.most = 0;
    }
    stretch.isRunning = true;
    stretch.most = std::max(stretch.most, int32_t(lateness - stretch.first));
    m_durationMs += durationMs;
    if (m_durationMs > kStretchMs) {
        m_current = (m_current + 1) % kStretches;
        m_stretches[m_current] = {};
        m_durationMs = 0;
    }
}

// The newer a stretch, the more it counts.
int BufferTimeHistogram::GetBufferTime() const
{
    constexpr int kWeights[kStretches - 1] = { 1, 2, 3, 5, 8, 13, 21, 34, 55, 89, 144, 233, 377, 610, 987 };
    double sum = 0;
    int total = 0;
    for (int i = 0; i < kStretches - 1; i++) {
        const Stretch& stretch = m_stretches[(m_current + 1 + i) % kStretches];
        const int64_t spread = stretch.isRunning ? stretch.Spread() : 0;
        sum += double(std::max<int64_t>(spread, kLeastMs)) * kWeights[i];
        total += kWeights[i];
    }
    return int(std::clamp(sum / total, double(kLeastMs), double(kMostMs)));
}
