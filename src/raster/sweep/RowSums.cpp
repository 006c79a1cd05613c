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
    if (!pools.changes.Reserve(blockCount * kBlock) || !pools.changedBlocks.Reserve(blockCount)
        || !pools.withTarget.Reserve(size_t(m_width)))
        return false;
    m_changes = pools.changes.Data();
    m_blocks = pools.changedBlocks.Data();
    m_withTarget = pools.withTarget.Data();
    memset(m_changes, 0, blockCount * kBlock * sizeof(uint64_t));
    memset(m_blocks, 0, blockCount);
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

void RowSums::AddSamples(int pixel, uint32_t color, int count)
{
    WidePixel sum = ColorToWide(color);
    if (m_linearLight)
        SrgbToLinear(sum);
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
    WithTarget& samples = m_withTarget[pixel];
    samples.count += uint32_t(count);
    for (int i = 0; i < 4; i++)
        samples.sums[i] += (color >> 8 * i & 0xff) * uint32_t(count);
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
static uint32_t AverageWithTarget(const WidePixel& sum, const RowSums::WithTarget& with, uint32_t target, int shift)
{
    const uint32_t rest = ((1u << shift) - with.count) * 256 - sum.alpha;
    const uint16_t lanes[4] = { sum.blue, sum.green, sum.red, sum.alpha };
    uint32_t pixel = 0;
    for (int i = 0; i < 4; i++) {
        const uint32_t total = (lanes[i] + with.sums[i]) * 256 + (target >> 8 * i & 0xff) * rest;
        pixel |= std::min(total >> (8 + shift), 255u) << 8 * i;
    }
    return pixel;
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
            row[pixel] = AverageWithTarget(wide, m_withTarget[pixel], row[pixel], 2 * m_shift);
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
