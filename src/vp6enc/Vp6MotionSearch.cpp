#include "vp6enc/Vp6MotionSearch.h"

#include <algorithm>
#include <cstdlib>

static constexpr int kWideColumns = 30; // of macroblocks: pictures that move further

static Vp6Vector Step(int neighbour, int size)
{
    return { int16_t(kVp6Neighbours[neighbour][0] * size), int16_t(kVp6Neighbours[neighbour][1] * size) };
}

int Vp6MotionSearch::Measure(const Target& target, int x, int y) const
{
    const BorderedPlane& source = m_state.source[0];
    const uint8_t* own = source.At(target.place.x, target.place.y);
    const uint8_t* other = target.reference->At(target.place.x + x, target.place.y + y);
    return (target.size == 16 ? m_metrics.Sad16x16 : m_metrics.Sad8x8)(
        own, source.pitch, other, target.reference->pitch);
}

int Vp6MotionSearch::WithVector(const Target& target, Vp6Vector vector, int error) const
{
    const int price = m_prices.OfVector(vector - target.predicted);
    const int sum = error + price / 4;
    return sum + int(int64_t(price) * sum >> 14);
}

Vp6Vector Vp6MotionSearch::SearchBySteps(const Target& target) const
{
    static constexpr int8_t kNeighbours[8][2]
        = { { -1, -1 }, { 0, -1 }, { 1, -1 }, { -1, 0 }, { 1, 0 }, { -1, 1 }, { 0, 1 }, { 1, 1 } };
    static constexpr int8_t kCross[4][2] = { { 0, -1 }, { -1, 0 }, { 1, 0 }, { 0, 1 } };
    const int8_t(*neighbours)[2] = effort.fourPoints ? kCross : kNeighbours;
    const int count = effort.fourPoints ? 4 : 8;

    const int farthest = std::max(std::abs(target.predicted.x), std::abs(target.predicted.y));
    const bool isWide = m_state.header.columns >= kWideColumns;
    int step = isWide && farthest > 47 ? 16 : farthest > 15 ? 8 : 4;
    Found best = { {}, Measure(target, 0, 0) };
    for (; step > 0; step /= 2) {
        const Vp6Vector centre = best.vector;
        for (int i = 0; i < count; i++) {
            const int x = centre.x / 4 + neighbours[i][0] * step;
            const int y = centre.y / 4 + neighbours[i][1] * step;
            const int error = Measure(target, x, y);
            if (error >= best.cost)
                continue;
            const Vp6Vector vector = { int16_t(x * 4), int16_t(y * 4) };
            const int cost = WithVector(target, vector, error);
            if (cost < best.cost)
                best = { vector, cost };
        }
    }
    return RefineAll(target, best);
}

Vp6Vector Vp6MotionSearch::SearchWindow(const Target& target) const
{
    const int reach = m_state.header.columns >= kWideColumns ? 31 : 15;
    Found best = { {}, 1 << 28 };
    for (int y = -reach; y <= reach; y++) {
        for (int x = -reach; x <= reach; x++) {
            const Vp6Vector vector = { int16_t(x * 4), int16_t(y * 4) };
            const int error = Measure(target, x, y);
            const int cost = error < best.cost ? WithVector(target, vector, error) : best.cost;
            if (cost < best.cost)
                best = { vector, cost };
        }
    }
    return RefineAll(target, best);
}

Vp6Vector Vp6MotionSearch::RefineAll(const Target& target, Found best) const
{
    if (effort.halfPixels && best.cost)
        RefineByHalves(target, best);
    if (effort.quarterPixels && best.cost)
        Refine(target, 1, best);
    return best.vector;
}

void Vp6MotionSearch::RefineByHalves(const Target& target, Found& best) const
{
    if (target.size != 16) {
        Refine(target, 2, best);
        return;
    }
    const BorderedPlane& source = m_state.source[0];
    const Vp6Vector centre = best.vector;
    int errors[8];
    m_metrics.SadsAround16x16(source.At(target.place.x, target.place.y), source.pitch,
        target.reference->At(target.place.x + centre.x / 4, target.place.y + centre.y / 4), target.reference->pitch,
        errors);
    for (int i = 0; i < 8; i++)
        Offer(target, centre + Step(i, 2), errors[i], best);
}

void Vp6MotionSearch::Refine(const Target& target, int step, Found& best) const
{
    const BorderedPlane& source = m_state.source[0];
    const BorderedPlane& reference = *target.reference;
    const Vp6Vector centre = best.vector;
    for (int i = 0; i < 8; i++) {
        const Vp6Vector vector = centre + Step(i, step);
        int error = 0;
        for (int y = 0; y < target.size && error < best.cost; y += 8) {
            for (int x = 0; x < target.size; x += 8) {
                const int left = target.place.x + x;
                const int top = target.place.y + y;
                uint8_t block[64];
                m_routines.PredictBlock(reference.At(left + (vector.x >> 2), top + (vector.y >> 2)), reference.pitch,
                    block, 8, (vector.x & 3) * 2, (vector.y & 3) * 2, nullptr);
                error += m_metrics.Sad8x8(source.At(left, top), source.pitch, block, 8);
            }
        }
        Offer(target, vector, error, best);
    }
}

void Vp6MotionSearch::Offer(const Target& target, Vp6Vector vector, int error, Found& best) const
{
    if (error >= best.cost)
        return;
    const int cost = WithVector(target, vector, error);
    if (cost < best.cost)
        best = { vector, cost };
}
