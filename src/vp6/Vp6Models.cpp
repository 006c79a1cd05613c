#include "vp6/Vp6Models.h"

#include <algorithm>
#include <iterator>

void Vp6ScanOrder::Build(const uint8_t (&bands)[64], int version)
{
    int count = 0;
    order[count++] = 0;
    for (int band = 0; band < 16; band++) {
        for (int i = 1; i < 64; i++) {
            if (bands[i] == band)
                order[count++] = uint8_t(i);
        }
    }
    int largest = 0;
    for (int i = 0; i < 64; i++) {
        largest = std::max<int>(largest, order[i]);
        extent[i] = uint8_t(largest + (version > 6));
    }
}

void Vp6Models::ResetForKeyFrame(int streamVersion)
{
    version = streamVersion;
    std::copy(std::begin(kVp6DefaultModeStatistics), std::end(kVp6DefaultModeStatistics), modeStatistics);
    std::copy(std::begin(kVp6DefaultVectorModels), std::end(kVp6DefaultVectorModels), vectors);
    std::copy_n(kVp6DefaultRuns[0], sizeof(runs), runs[0]);
    std::copy(std::begin(kVp6DefaultBands), std::end(kVp6DefaultBands), bands);
    scan.Build(bands, version);
    DeriveModeProbabilities();
}

void Vp6Models::DeriveModeProbabilities()
{
    for (int context = 0; context < 3; context++) {
        const Vp6ModeStatistics& seen = modeStatistics[context];
        Vp6ModeProbabilities& derived = modes[context];
        for (int previous = 0; previous < kVp6ModeCount; previous++) {
            derived.same[previous]
                = uint8_t(255 - seen.repeated[previous] * 255 / (seen.repeated[previous] + seen.changed[previous] + 1));

            // How often each branch of the tree is taken, without the mode that would be a repetition.
            unsigned weight[9] = {};
            for (int node = 8; node >= 0; node--) {
                unsigned branches[2];
                for (int side = 0; side < 2; side++) {
                    const int next = kVp6ModeTree[node][side];
                    branches[side] = next >= 0 ? weight[next] : ~next == previous ? 0 : 100u * seen.changed[~next];
                }
                weight[node] = branches[0] + branches[1];
                derived.tree[previous][node] = uint8_t(1 + 255 * branches[0] / (1 + weight[node]));
            }
        }
    }
}

void Vp6Models::DeriveDcContexts()
{
    static constexpr int16_t kLines[5][3][2] = {
        // a factor in 256ths and what is added
        { { 122, 133 }, { 133, 51 }, { 142, -16 } },
        { { 0, 1 }, { 0, 1 }, { 0, 1 } },
        { { 78, 171 }, { 169, 71 }, { 221, -30 } },
        { { 139, 117 }, { 214, 44 }, { 246, -3 } },
        { { 168, 79 }, { 210, 38 }, { 203, 17 } },
    };
    for (int plane = 0; plane < 2; plane++) {
        for (int context = 0; context < 3; context++) {
            for (int node = 0; node < 5; node++) {
                const int16_t* line = kLines[node][context];
                dcContext[plane][context][node]
                    = uint8_t(std::clamp(((dc[plane][node] * line[0] + 128) >> 8) + line[1], 1, 255));
            }
        }
    }
}

void Vp6DcPredictor::StartFrame()
{
    std::fill(std::begin(m_above), std::end(m_above), Vp6DcNeighbour());
    for (int plane = 0; plane < 3; plane++) {
        m_last[plane][kVp6NoFrame] = plane ? 128 : 0;
        m_last[plane][kVp6PreviousFrame] = m_last[plane][kVp6GoldenFrame] = 0;
    }
}

void Vp6DcPredictor::StartRow()
{
    std::fill(std::begin(m_left), std::end(m_left), Vp6DcNeighbour());
}

Vp6DcPredictor::Surroundings Vp6DcPredictor::Save(int column) const
{
    Surroundings saved = { { m_above[column * 2], m_above[column * 2 + 1], m_above[kPlaces[4].above + column],
        m_above[kPlaces[5].above + column] } };
    std::copy(std::begin(m_left), std::end(m_left), saved.left);
    std::copy_n(m_last[0], 9, saved.last[0]);
    return saved;
}

void Vp6DcPredictor::Restore(int column, const Surroundings& saved)
{
    m_above[column * 2] = saved.above[0];
    m_above[column * 2 + 1] = saved.above[1];
    m_above[kPlaces[4].above + column] = saved.above[2];
    m_above[kPlaces[5].above + column] = saved.above[3];
    std::copy(std::begin(saved.left), std::end(saved.left), m_left);
    std::copy_n(saved.last[0], 9, m_last[0]);
}
