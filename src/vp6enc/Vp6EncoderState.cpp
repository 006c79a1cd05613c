#include "vp6enc/Vp6EncoderState.h"

#include <cstring>
#include <utility>

void Vp6TokenCounts::ApplyHuffman()
{
    for (int plane = 0; plane < 2; plane++) {
        dc[plane][kVp6Zero] -= savedDcs[plane];
        for (int type = 0; type < 3; type++)
            ac[type][plane][0][kVp6EndOfBlock] -= savedEnds[type][plane];
    }
}

Vp6EncoderState::~Vp6EncoderState()
{
    Resize(0, 0);
}

bool Vp6EncoderState::Resize(int width, int height)
{
    for (int i = 0; i < 3; i++) {
        source[i].Destroy();
        before[i].Destroy();
    }
    for (Vp6FrameBuffer& frame : frames)
        frame.Destroy();
    vectors.Destroy();
    FixedFree(std::exchange(macroblocks, nullptr));
    FixedFree(std::exchange(tokens, nullptr));
    FixedFree(std::exchange(still, nullptr));
    header.columns = uint8_t(width / 16);
    header.rows = uint8_t(height / 16);
    if (!width || !height)
        return false;

    bool done = true;
    for (BorderedPlane* const planes : { source, before })
        done = done && planes[0].Create(width, height, 0) && planes[1].Create(width / 2, height / 2, 0)
            && planes[2].Create(width / 2, height / 2, 0);
    for (Vp6FrameBuffer& frame : frames)
        done = done && frame.Create(width, height);
    macroblocks = static_cast<Vp6MacroblockRecord*>(
        FixedAlloc(sizeof(Vp6MacroblockRecord) * size_t(Macroblocks()), kZeroFill | kMayFail));
    tokens = static_cast<Vp6TokenRecord*>(
        FixedAlloc(sizeof(Vp6TokenRecord) * size_t(Blocks()) * kTokensOfBlock, kMayFail));
    still = static_cast<Vp6StillMacroblock*>(FixedAlloc(sizeof(Vp6StillMacroblock) * size_t(Macroblocks()), kMayFail));
    done = done && vectors.Create(header.columns, header.rows) && macroblocks && tokens && still;
    if (done)
        ForgetStillBlocks();
    if (!done)
        Resize(0, 0);
    return done;
}

void Vp6EncoderState::ForgetStillBlocks()
{
    constexpr int kUnknown = Vp6StillMacroblock::kUnknown;
    std::fill_n(still, Macroblocks(), Vp6StillMacroblock { {}, kUnknown, { 0, 0, 0, kUnknown }, kUnknown });
}

static bool IsSame(const BorderedPlane& plane, const BorderedPlane& other, Vp6BlockPlace at)
{
    const uint8_t* samples = plane.At(at.x, at.y);
    const uint8_t* others = other.At(at.x, at.y);
    uint64_t differences = 0;
    for (int y = 0; y < 8; y++, samples += plane.pitch, others += other.pitch) {
        uint64_t rows[2];
        memcpy(rows, samples, 8);
        memcpy(rows + 1, others, 8);
        differences |= rows[0] ^ rows[1];
    }
    return !differences;
}

Vp6StillMacroblock& Vp6EncoderState::FindChanges(int column, int row)
{
    Vp6StillMacroblock& known = still[row * header.columns + column];
    for (int i = 0; i < 3; i++) {
        known.pairs[i].isStill = true;
        for (int block = 2 * i; block < 2 * i + 2; block++) {
            const int plane = block < 4 ? 0 : block - 3;
            known.pairs[i].isStill &= IsSame(source[plane], before[plane], Vp6PlaceOf(column, row, block));
        }
    }
    if (!known.HasStillLuma())
        known.intraError = known.goldenError = known.previousErrors[3] = Vp6StillMacroblock::kUnknown;
    if (!known.HasStillReference())
        known.previousErrors[3] = Vp6StillMacroblock::kUnknown;
    if (hasNewGolden)
        known.goldenError = Vp6StillMacroblock::kUnknown;
    return known;
}

void Vp6EncoderState::TakeOver()
{
    frames[next].ExtendEdges();
    std::swap(source, before);
    previous = next;
    hasNewGolden = header.refreshesGolden;
    if (hasNewGolden)
        golden = next;
    next = 0;
    while (next == previous || next == golden)
        next++;
}
