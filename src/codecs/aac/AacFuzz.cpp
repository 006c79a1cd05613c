#include "codecs/aac/AacDecoder.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>
#include <vector>

// The first byte chooses the kind of stream, the second one its length of
// configuration; what follows are access units, each with its length in two bytes.
FUZZ_TARGET(AacDecoder)
{
    if (size < 2)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    static constexpr int kCodes[4] = { kAacAdts, kAacRaw, kAacRawToo, kAacRawOrAdts };
    static constexpr int kRates[4] = { 44100, 22050, 24000, 8000 };
    AacDecoder decoder;
    const AacOutputFormat output { 6, 1 + (data[0] >> 4 & 7), 1, data[0] >> 7 };
    decoder.SetOutputFormat(&output);
    const AacStreamFormat stream { kCodes[data[0] & 3], kAacLowComplexity, kRates[data[0] >> 2 & 3], 2 };
    decoder.SetStreamFormat(&stream);
    size_t at = 2;
    if (data[1]) {
        AacDecoderSpecificInfo info {};
        info.data = data + at;
        info.length = int32_t(std::min<size_t>(data[1], size - at));
        at += size_t(info.length);
        decoder.SetDecoderSpecificInfo(&info);
    }

    std::vector<uint8_t> samples(2048 * 6 * 4);
    while (at + 2 < size) {
        const int32_t length = int32_t(std::min<size_t>(data[at] << 8 | data[at + 1], size - at - 2));
        // A copy of its own, so that a read past the end is found.
        const std::vector<uint8_t> bytes(data + at + 2, data + at + 2 + length);
        at += 2 + size_t(length);
        AacAccessUnit unit { bytes.data(), 0, length, length };
        AacAccessUnitInfo info;
        while (unit.consumed < unit.length && decoder.DecodeAccessUnit(&unit, &info) == kAacOk) {
            AacPcmBuffer buffer { samples.data(), 0, 0, int32_t(samples.size()) };
            AacFrameRecord record;
            decoder.RenderFrame(&buffer, &record);
        }
    }
}
