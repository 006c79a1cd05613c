#include "vp6enc/Vp6Scaler.h"
#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstring>
#include <utility>

// All keep the shape: many show a picture by its size.
const Vp6Scaling kVp6Scalings[kVp6ScalingLevels]
    = { { 1, 1, 1, 1 }, { 1, 1, 1, 1 }, { 5, 4, 5, 4 }, { 5, 4, 5, 4 }, { 5, 3, 5, 3 }, { 2, 1, 2, 1 } };

bool Vp6Scaling::IsSound() const
{
    const auto isSound
        = [](int scale, int ratio) { return ratio > 0 && scale >= ratio && scale <= 1000 && scale <= 16 * ratio; };
    return isSound(hScale, hRatio) && isSound(vScale, vRatio);
}

namespace {

// Groups of inputs that become groups of outputs, each a mix of two neighbours: the first one's
// index and the second one's part of 256.
struct Group {
    int inputs;
    int outputs;
    struct {
        int8_t index;
        uint8_t weight;
    } mixes[5];
};

constexpr Group kGroups[] = {
    { 5, 4, { { 0, 0 }, { 1, 64 }, { 2, 128 }, { 3, 192 } } },
    { 5, 3, { { 0, 0 }, { 1, 171 }, { 3, 85 } } },
    { 2, 1, { { 0, 0 } } },
    { 4, 5, { { 0, 0 }, { 0, 205 }, { 1, 154 }, { 2, 102 }, { 3, 51 } } },
    { 3, 5, { { 0, 0 }, { 0, 154 }, { 1, 51 }, { 1, 205 }, { 2, 102 } } },
    { 2, 3, { { 0, 0 }, { 0, 171 }, { 1, 85 } } },
    { 1, 2, { { 0, 0 }, { 0, 128 } } },
};

} // namespace

Vp6Scaler::~Vp6Scaler()
{
    FixedFree(m_taps);
    FixedFree(m_rows);
}

void Vp6Scaler::MakeTaps(Tap* taps, int count, int inputs, int ratio, int scale)
{
    const Group* group = std::find_if(
        std::begin(kGroups), std::end(kGroups), [&](const Group& g) { return g.inputs * ratio == g.outputs * scale; });
    for (int i = 0; i < count; i++) {
        Tap& tap = taps[i];
        if (group != std::end(kGroups)) {
            const auto& mix = group->mixes[i % group->outputs];
            tap = { i / group->outputs * group->inputs + mix.index, mix.weight << 8 };
        } else {
            const int64_t place = int64_t(i) * scale;
            tap = { int32_t(place / ratio), int32_t(place % ratio * 65536 / ratio) };
        }
        // The last input stands for those behind it.
        if (tap.index >= inputs - 1)
            tap = { inputs - 1, 0 };
    }
}

bool Vp6Scaler::Reserve(int width, int height)
{
    if (width + height <= m_reserved)
        return true;
    m_reserved = 0;
    FixedFree(std::exchange(m_taps, nullptr));
    FixedFree(std::exchange(m_rows, nullptr));
    m_taps = static_cast<Tap*>(FixedAlloc(sizeof(Tap) * size_t(width + height), kMayFail));
    m_rows = static_cast<uint8_t*>(FixedAlloc(size_t(width + height) * kRows, kMayFail));
    if (!m_taps || !m_rows)
        return false;
    m_reserved = width + height;
    return true;
}

const uint8_t* Vp6Scaler::ScaledRow(const Area& source, int row, int width)
{
    uint8_t* scaled = m_rows + row % kRows * width;
    if (m_rowNumbers[row % kRows] == row)
        return scaled;
    m_rowNumbers[row % kRows] = row;
    const uint8_t* from = source.samples + row * source.stride;
    for (int x = 0; x < width; x++) {
        const Tap& tap = m_taps[x];
        const int first = from[tap.index];
        const int second = tap.weight ? from[tap.index + 1] : 0;
        scaled[x] = uint8_t((first * (65536 - tap.weight) + second * tap.weight + 32768) >> 16);
    }
    return scaled;
}

bool Vp6Scaler::Scale(const Area& source, uint8_t* target, ptrdiff_t targetPitch, int width, int height, int ratioX,
    int scaleX, int ratioY, int scaleY)
{
    if (!Reserve(width, height))
        return false;
    MakeTaps(m_taps, width, source.width, ratioX, scaleX);
    Tap* column = m_taps + width;
    MakeTaps(column, height, source.height, ratioY, scaleY);
    std::fill(std::begin(m_rowNumbers), std::end(m_rowNumbers), -1);
    const bool halves = scaleY == 2 * ratioY;
    for (int y = 0; y < height; y++, target += targetPitch) {
        const Tap& tap = column[y];
        const uint8_t* first = ScaledRow(source, tap.index, width);
        if (halves && y > 0 && tap.index + 1 < source.height) {
            const uint8_t* above = ScaledRow(source, tap.index - 1, width);
            const uint8_t* below = ScaledRow(source, tap.index + 1, width);
            for (int x = 0; x < width; x++)
                target[x] = uint8_t((3 * (above[x] + below[x]) + 10 * first[x] + 8) >> 4);
            continue;
        }
        if (!tap.weight) {
            memcpy(target, first, size_t(width));
            continue;
        }
        const uint8_t* second = ScaledRow(source, tap.index + 1, width);
        const int weight = tap.weight;
        for (int x = 0; x < width; x++)
            target[x] = uint8_t((first[x] * (65536 - weight) + second[x] * weight + 32768) >> 16);
    }
    return true;
}
