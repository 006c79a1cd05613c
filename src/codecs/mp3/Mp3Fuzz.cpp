#include "codecs/mp3/Mp3Decoder.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>

// The whole road: feeding, finding frames, losing them and decoding.
FUZZ_TARGET(Mp3Decoder)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    Mp3Decoder* decoder;
    mp3dec_open(&decoder);
    size_t fed = 0;
    for (;;) {
        int16_t samples[2304];
        int produced, rate, channels;
        const int result = mp3dec_decode(&decoder, samples, sizeof(samples), &produced, &rate, &channels);
        if (result == kMp3Failed || result == kMp3Ended)
            break;
        if (result == kMp3NeedsInput) {
            const int taken = mp3dec_feed(&decoder, data + fed, int(std::min<size_t>(size - fed, 8192)));
            if (taken <= 0)
                break;
            fed += size_t(taken);
        }
    }
    mp3dec_close(&decoder);
}
