/*
 * Feeds arbitrary bytes to the PNG, GIF and JPEG XR decoders and to BitmapImage. The three decoder
 * targets end in DecodeSmall, which reads the header and decodes pictures of at most 100000
 * pixels. PNG input goes through WithSums first, since a changed byte would otherwise stop the
 * decoder at a checksum.
 */
#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "raster/images/GifDecoder.h"
#include "raster/images/JxrImageDecoder.h"
#include "raster/images/PngDecoder.h"
#include "tools/testkit/Fuzz.h"

#include <cstring>
#include <vector>
#include <zlib.h>

// Large images would only take time.
template <class Decoder> static void DecodeSmall(Decoder& decoder)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    BitmapImage image;
    image.allocationMayFail = true;
    if (decoder.ReadHeader() && int64_t(decoder.GetWidth()) * decoder.GetHeight() <= 100000)
        decoder.Decode(image);
}

// Each chunk ends with a sum, and the first wrong one ends the file: these are right.
static std::vector<uint8_t> WithSums(const uint8_t* data, size_t size)
{
    constexpr size_t kSignature = 8, kHead = 8, kSum = 4;
    std::vector<uint8_t> file(data, data + size);
    for (size_t at = kSignature; at + kHead + kSum <= size;) {
        uint32_t length;
        memcpy(&length, &file[at], sizeof length);
        length = __builtin_bswap32(length);
        // The loop condition keeps this subtraction from wrapping below zero. A chunk that claims
        // more than is left ends the repair.
        if (length > size - at - kHead - kSum)
            break;
        // The sum covers the four type bytes and the data but not the length, hence the start at 4
        // and the length + 4.
        const uint32_t sum = __builtin_bswap32(uint32_t(crc32(0, &file[at + 4], length + 4)));
        at += kHead + length;
        memcpy(&file[at], &sum, sizeof sum);
        at += kSum;
    }
    return file;
}

FUZZ_TARGET(PngDecoder)
{
    const std::vector<uint8_t> file = WithSums(data, size);
    PngDecoder decoder(file.data(), int(size), 13);
    DecodeSmall(decoder);
}

FUZZ_TARGET(GifDecoder)
{
    GifDecoder decoder(data, int(size));
    DecodeSmall(decoder);
}

FUZZ_TARGET(JxrImageDecoder)
{
    JxrImageDecoder decoder(data, int(size), 13);
    DecodeSmall(decoder);
}

// The first byte chooses the tag and the size of the copy that is made without the picture.
FUZZ_TARGET(BitmapTag)
{
    static constexpr int kTags[] = { 20, 21, 35, 36, 90, 6 };
    if (size < 2)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    BitmapImage image;
    image.source.data = data + 1;
    image.source.length = int(size - 1);
    // A first byte of 45 gives 45 % 6 = 3, so tag 36, and 45 / 6 % 5 = 2, for which the loop below
    // runs up to three times.
    image.source.tagCode = kTags[data[0] % 6];
    if (image.source.tagCode == 6) {
        image.source.jpegTables = data + 1;
        image.source.jpegTablesLength = int(size - 1);
    }
    image.EnsureDecoded(true);
    if (int64_t(image.width) * image.height > 100000)
        return;
    BitmapImage* smaller = &image;
    for (int i = data[0] / 6 % 5; i >= 0 && smaller; i--)
        smaller = smaller->GetMipLevel(nullptr);
    if (smaller) {
        smaller->AcquireBits();
        smaller->ReleaseBits();
    }
    image.EnsureDecoded();
    image.GetPixel(image.width / 2, image.height / 2);
}
