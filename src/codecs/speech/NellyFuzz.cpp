#include "codecs/speech/NellyCodec.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>
#include <vector>

// Frame after frame out of a ring that is exactly the data, from a bit position that
// the first byte names. Any bytes are sound.
FUZZ_TARGET(NellyDecoder)
{
    if (size == 0 || size > 0xFFFF)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    std::vector<uint8_t> ring(data, data + size);
    int16_t samples[kNellyFrameSamples];
    NellyCodecIO io {};
    io.samples = samples;
    io.buffer = ring.data();
    io.size = uint16_t(size);
    io.readBit = data[0] & 7;
    NellyCodec* decoder;
    if (nellydec_create(&decoder) != kNellyOk)
        return;
    for (size_t done = 0; done < size; done += kNellyFrameBytes) {
        if (nellydec_decode(decoder, &io) != kNellyOk)
            abort();
    }
    nellydec_destroy(&decoder);
}
