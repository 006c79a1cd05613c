#include "codecs/h263/H263Codec.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>
#include <vector>

// The first byte is the deblocking mode; pictures follow, each with its length in two
// bytes. A new size takes a new decoder, as players do it.
FUZZ_TARGET(H263Decoder)
{
    if (size < 3)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    h263_dequant_table_acquire();
    const H263DecoderOption option { 8, data[0] % 3 };
    VideoFrame* decoder = h263_decoder_create(32, 32);
    std::vector<uint8_t> pixels;
    for (size_t at = 1; at + 2 <= size;) {
        const size_t length = std::min<size_t>(data[at] << 8 | data[at + 1], size - at - 2);
        const uint8_t* picture = data + at + 2;
        at += 2 + length;
        int32_t width, height;
        if (h263_decoder_peek_header(decoder, picture, length, nullptr, &width, &height) != 0 || width > 128
            || height > 128)
            continue;
        if (width != decoder->width || height != decoder->height) {
            h263_decoder_destroy(decoder);
            decoder = h263_decoder_create(width, height);
        }
        h263_decoder_set_option(decoder, &option);
        pixels.resize(size_t(width * height * 4));
        PixelBufferDesc output { kPixelsBgra32, width, height, 0, width * 4, pixels.data() };
        h263_decoder_decode(decoder, picture, length, &output);
    }
    h263_decoder_destroy(decoder);
    h263_dequant_table_release();
}
