#include "vp6enc/Vp6EncoderState.h"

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
    for (BorderedPlane& plane : source)
        plane.Destroy();
    for (Vp6FrameBuffer& frame : frames)
        frame.Destroy();
    vectors.Destroy();
    FixedFree(std::exchange(macroblocks, nullptr));
    FixedFree(std::exchange(tokens, nullptr));
    header.columns = uint8_t(width / 16);
    header.rows = uint8_t(height / 16);
    if (!width || !height)
        return false;

    bool done = source[0].Create(width, height, 0) && source[1].Create(width / 2, height / 2, 0)
        && source[2].Create(width / 2, height / 2, 0);
    for (Vp6FrameBuffer& frame : frames)
        done = done && frame.Create(width, height);
    macroblocks = static_cast<Vp6MacroblockRecord*>(
        FixedAlloc(sizeof(Vp6MacroblockRecord) * size_t(Macroblocks()), kZeroFill | kMayFail));
    tokens = static_cast<Vp6TokenRecord*>(
        FixedAlloc(sizeof(Vp6TokenRecord) * size_t(Blocks()) * kTokensOfBlock, kMayFail));
    done = done && vectors.Create(header.columns, header.rows) && macroblocks && tokens;
    if (!done)
        Resize(0, 0);
    return done;
}

void Vp6EncoderState::TakeOver()
{
    frames[next].ExtendEdges();
    previous = next;
    if (header.refreshesGolden)
        golden = next;
    next = 0;
    while (next == previous || next == golden)
        next++;
}
