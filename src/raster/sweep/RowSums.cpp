#include "raster/sweep/RowSums.h"

#include "raster/RasterPools.h"
#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/LinearLight.h"
#include "raster/sweep/PaintJob.h"

#include <algorithm>
#include <bit>
#include <cstring>

bool RowSums::Attach(const RPaintJob& job, RasterPools& pools)
{
    m_width = job.Width();
    m_shift = job.scaleShift;
    m_mask = job.scale - 1;
    m_keepTarget = job.keepTarget;
    m_linearLight = job.linearLight;
    for (bool forAll : { false, true }) {
        const int rows = forAll ? job.scale : 1;
        for (int i = 0; i < job.scale; i++) {
            const short here = short((job.scale - i) * rows);
            const short next = short(i * rows);
            m_weights[forAll][i] = _mm_set_epi16(next, next, next, next, here, here, here, here);
        }
    }
    // A change in the last column reaches two pixels further.
    const size_t blockCount = size_t(m_width) / kBlock + 2;
    if (!pools.changes.Reserve(blockCount * kBlock) || !pools.changedBlocks.Reserve(blockCount + 8)
        || !pools.withTarget.Reserve(size_t(m_width)))
        return false;
    m_changes = pools.changes.Data();
    m_blocks = pools.changedBlocks.Data();
    m_withTarget = pools.withTarget.Data();
    memset(m_changes, 0, blockCount * kBlock * sizeof(uint64_t));
    memset(m_blocks, 0, blockCount);
    m_blocks[blockCount] = 1;
    memset(m_withTarget, 0, size_t(m_width) * sizeof(WithTarget));
    return true;
}

static uint64_t AddLanes(uint64_t a, uint64_t b)
{
    const uint64_t tops = 0x8000800080008000;
    return ((a & ~tops) + (b & ~tops)) ^ ((a ^ b) & tops);
}

static uint64_t SubtractLanes(uint64_t a, uint64_t b)
{
    const uint64_t tops = 0x8000800080008000;
    return ((a | tops) - (b & ~tops)) ^ ((a ^ ~b) & tops);
}

// The form in which samples are added up.
WidePixel RowSums::ToLight(uint32_t color) const
{
    WidePixel lanes = ColorToWide(color);
    if (m_linearLight)
        SrgbToLinear(lanes);
    return lanes;
}

void RowSums::AddSamples(int pixel, uint32_t color, int count)
{
    WidePixel sum = ToLight(color);
    for (uint16_t* lane : { &sum.blue, &sum.green, &sum.red, &sum.alpha })
        *lane = uint16_t(*lane * count);
    const uint64_t lanes = std::bit_cast<uint64_t>(sum);
    m_changes[pixel] = AddLanes(m_changes[pixel], lanes);
    m_changes[pixel + 1] = SubtractLanes(m_changes[pixel + 1], lanes);
    m_blocks[pixel / kBlock] = 1;
    m_blocks[(pixel + 1) / kBlock] = 1;
}

void RowSums::AddSamplesWithTarget(int pixel, uint32_t color, int count)
{
    const WidePixel lanes = ToLight(color);
    WithTarget& samples = m_withTarget[pixel];
    samples.count += uint32_t(count);
    samples.sums[0] += lanes.blue * uint32_t(count);
    samples.sums[1] += lanes.green * uint32_t(count);
    samples.sums[2] += lanes.red * uint32_t(count);
    samples.sums[3] += lanes.alpha * uint32_t(count);
    m_anyWithTarget = true;
}

uint32_t RowSums::Average(const WidePixel& sum) const
{
    if (m_linearLight)
        return PackWide(AverageToSrgb(sum, 2 * m_shift));
    const int shift = 2 * m_shift;
    return uint32_t(sum.alpha >> shift) << 24 | uint32_t(sum.red >> shift) << 16 | uint32_t(sum.green >> shift) << 8
        | uint32_t(sum.blue >> shift);
}

// The samples without the target are composed over it together, which is as exact as one
// by one.
uint32_t RowSums::AverageWithTarget(const WidePixel& sum, const WithTarget& with, uint32_t target) const
{
    const uint32_t samples = 1u << 2 * m_shift;
    const uint32_t rest = (samples - with.count) * 256 - sum.alpha;
    const WidePixel below = ToLight(target);
    const auto add = [&](uint16_t lane, uint32_t special, uint16_t under) {
        return uint16_t(std::min(((lane + special) * 256 + under * rest) >> 8, 255 * samples));
    };
    return Average({ add(sum.blue, with.sums[0], below.blue), add(sum.green, with.sums[1], below.green),
        add(sum.red, with.sums[2], below.red), add(sum.alpha, with.sums[3], below.alpha) });
}

void RowSums::Resolve(uint32_t* row)
{
    if (m_anyWithTarget || m_linearLight)
        ResolvePlain(row);
    else
        ResolveFast(row);
}

void RowSums::ResolvePlain(uint32_t* row)
{
    uint64_t sum = 0;
    for (int pixel = 0; pixel < m_width; pixel++) {
        sum = AddLanes(sum, m_changes[pixel]);
        const WidePixel wide = std::bit_cast<WidePixel>(sum);
        if (m_withTarget[pixel].count) {
            row[pixel] = AverageWithTarget(wide, m_withTarget[pixel], row[pixel]);
            m_withTarget[pixel] = {};
            continue;
        }
        const uint32_t average = Average(wide);
        const uint32_t alpha = average >> 24;
        if (alpha == 255 || (alpha && !m_keepTarget))
            row[pixel] = average;
        else if (alpha)
            row[pixel] = ArgbOver(average, row[pixel]);
    }
    m_anyWithTarget = false;
    const size_t blockCount = size_t(m_width) / kBlock + 2;
    memset(m_changes, 0, blockCount * kBlock * sizeof(uint64_t));
    memset(m_blocks, 0, blockCount);
}
