// What a file is, by its first bytes.

#include "codecs/mp3/Mp3Header.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/images/ImageKinds.h"

#include <cstring>

static bool BeginsWith(const uint8_t* data, int length, const char* bytes, int count)
{
    return length >= count && memcmp(data, bytes, size_t(count)) == 0;
}

// A tag block in front, or the first frame.
static bool IsMp3Data(const uint8_t* data, int length)
{
    Mp3FrameInfo frame;
    return BeginsWith(data, length, "ID3", 3) || (length >= 4 && mp3dec_parse_header(data, &frame));
}

int SniffContent(const uint8_t* data, int length, int loadKind)
{
    if (length >= 4) {
        const int version = data[3];
        if (BeginsWith(data, length, "FWS", 3) || (BeginsWith(data, length, "CWS", 3) && version >= 6)
            || (BeginsWith(data, length, "ZWS", 3) && version >= 13))
            return kContentSwf;
    }
    if (BeginsWith(data, length, "\xff\xd8", 2) || BeginsWith(data, length, "\xff\xd9\xff\xd8", 4))
        return kContentJpeg;
    if ((loadKind & kLoadSound) && IsMp3Data(data, length))
        return kContentMp3;
    if ((loadKind & kLoadSigned) && length > 0 && data[0] == 0x30)
        return kContentSigned;
    if (IsPngData(data, length))
        return kContentPng;
    if (IsGifData(data, length))
        return kContentGif;
    if (IsJpegXrData(data, length))
        return kContentJpegXr;
    return loadKind & kLoadSound ? kContentMp3 : kContentUnknown; // anything may stand before the first frame
}
