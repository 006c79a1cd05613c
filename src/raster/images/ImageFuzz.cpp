#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "raster/images/GifDecoder.h"
#include "raster/images/JxrImageDecoder.h"
#include "raster/images/PngDecoder.h"
#include "tools/testkit/Fuzz.h"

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

FUZZ_TARGET(PngDecoder)
{
    PngDecoder decoder(data, int(size), 13);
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
