#include "codecs/sbr/SbrDecoder.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>
#include <vector>

// The first byte chooses the rate and whether it is a pair; then come descriptions,
// each behind its length, whose highest bit says that there is a checksum.
FUZZ_TARGET(SbrDecoder)
{
    static constexpr int kRates[8] = { 22050, 8000, 11025, 12000, 16000, 24000, 32000, 44100 };
    if (size == 0)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    SbrDecoder decoder(kRates[data[0] & 7]);
    const int count = data[0] >> 3 & 1 ? 2 : 1;
    float samples[kAacFrameSamples];
    for (int i = 0; i < kAacFrameSamples; i++)
        samples[i] = float(i * 7919 % 20011 - 10000);
    const float* const channels[2] = { samples, samples };
    std::vector<float> out(2 * SbrDecoder::kOutputSamples);
    for (size_t at = 1; at < size;) {
        AacSbrPayload payload;
        payload.element = count - 1;
        payload.extension = data[at] & 0x80 ? 14 : 13;
        payload.count = int(std::min<size_t>(data[at] & 0x7F, size - at - 1));
        std::copy_n(data + at + 1, payload.count, payload.bytes);
        at += 1 + size_t(payload.count);
        decoder.Process(payload, channels, count, false, out.data());
    }
}
