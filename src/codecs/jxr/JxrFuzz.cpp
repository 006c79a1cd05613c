#include "codecs/jxr/JxrContainer.h"
#include "codecs/jxr/JxrDecoder.h"
#include "codecs/jxr/JxrPixelFormats.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <vector>

FUZZ_TARGET(JxrContainer)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    JxrContainer* container = jxr_container_create();
    jxr_container_parse(container, data, int32_t(size));
    jxr_container_pixel_format(container, 0);
    jxr_container_width(container, 0);
    jxr_container_alpha_band_presence(container, 0);
    jxr_container_destroy(container);
}

// The pixel format, a tile row (255: all) and the size come first. The codestream's
// name is put in front of it, and its size where it belongs.
FUZZ_TARGET(JxrDecoder)
{
    if (size < 12)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    static constexpr char kName[8] = "WMPHOTO";
    std::vector<uint8_t> stream(kName, kName + 8);
    stream.insert(stream.end(), data + 4, data + size);
    stream[10] |= 0x80; // sizes of 16 bits
    stream[11] = uint8_t(kJxrPixelFormats[data[0] % kJxrPixelFormatCount].colour << 4
        | kJxrPixelFormats[data[0] % kJxrPixelFormatCount].depth);
    stream[12] = stream[14] = 0;
    stream[13] = data[2];
    stream[15] = data[3];
    JpegXrDecoder* decoder = jxr_decoder_create();
    jxr_decoder_configure(decoder, data[0] % kJxrPixelFormatCount, data[2] + 1u, data[3] + 1u, 0, 255, 255, 0);
    if (data[1] != 255)
        jxr_decoder_select_tile_row(decoder, data[1]);
    jxr_decoder_set_output_callback(decoder, [](JpegXrDecoder*, int, int, const int32_t* samples) {
        volatile int32_t last = samples[255];
        (void)last;
    });
    jxr_decoder_decode(decoder, stream.data(), int32_t(stream.size()), 0);
    jxr_decoder_destroy(decoder);
}
