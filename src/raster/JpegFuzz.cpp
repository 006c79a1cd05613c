#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "raster/JpegDecoder.h"
#include "swf/SParser.h"
#include "tools/testkit/Fuzz.h"

// The first byte chooses deblocking and size, and whether the data holds tables alone,
// with an image behind them. Large images would only take time.
FUZZ_TARGET(JpegDecoder)
{
    if (size < 2)
        return;
    if (!PageHeap::Get())
        PageHeap::Create();
    SParser reader;
    reader.Attach(data, 1, int(size));
    JpegDecoder decoder;
    if (!decoder.Open(&reader))
        return;
    SParser image;
    if (data[0] & 1) {
        image.Attach(data, reader.Position(), int(size));
        decoder.SetSource(&image);
    }
    BitmapImage bitmap;
    if (!decoder.ReadImageInfo(bitmap) || int64_t(bitmap.width) * bitmap.height > 100000)
        return;
    decoder.Decode(bitmap, data[0] & 2 ? 256 : 0, 1 << (data[0] >> 2 & 3));
}
