#include "capture/BlockedCodec.h"
#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>

// Messages, each with its length in two bytes. Images are kept small.
FUZZ_TARGET(ScreenVideo)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    BlockedCodec codec;
    for (size_t at = 0; at + 7 <= size;) {
        const int length = int(std::min<size_t>(data[at] << 8 | data[at + 1], size - at - 2));
        const uint8_t* message = data + at + 2;
        at += 2 + size_t(length);
        if (length < 5)
            continue;
        const int width = (message[1] & 1) << 8 | message[2];
        const int height = (message[3] & 1) << 8 | message[4];
        if (!codec.SetFormat(width, height, ((message[1] >> 4) + 1) * 16, ((message[3] >> 4) + 1) * 16))
            continue;
        codec.DecodeMessage(message, length, message[0] & 15);
        BitmapImage bitmap;
        if (bitmap.Init(kBitmap32, width, height))
            codec.DrawToBitmap(bitmap);
    }
}
