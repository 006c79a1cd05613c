#pragma once

#include <cstddef>
#include <cstdint>

// The H.264 decoder that the program buys in. One thread at a time uses a decoder.
//
// An access unit goes in as a whole, then its pictures come out, until there is none:
//
//   H264BeginUnit(decoder, timeMs);
//   H264PutBytes(decoder, bytes, length); // NAL units behind start codes, in any pieces
//   while (H264NextPicture(decoder, picture))
//       ...

struct H264Decoder;

struct H264Picture {
    int32_t timeMs; // of the unit that it was in
    int width;      // of what is to be seen
    int height;
    const uint8_t* planes[3]; // 4:2:0; valid until the next call
    int yPitch;
    int chromaPitch;
};

H264Decoder* H264CreateDecoder(); // null without memory
void H264DestroyDecoder(H264Decoder* decoder);

void H264BeginUnit(H264Decoder* decoder, int32_t timeMs);
void H264PutBytes(H264Decoder* decoder, const void* bytes, size_t length);
bool H264NextPicture(H264Decoder* decoder, H264Picture& out);

void H264Drain(H264Decoder* decoder); // pictures that wait for their turn come out next
void H264Flush(H264Decoder* decoder); // forgets them: the next unit comes from somewhere else
