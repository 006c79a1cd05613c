#pragma once

#include "memory/ZyrelFileString.h"
#include "swf/Geometry.h"

#include <cstdint>

class CorePlayer;
class DisplayContext;

// A picture of the stage for automated tests. Each pixel is four bytes, of which the first, its
// alpha, doesn't count; the top row comes first.
struct CapturedPicture {
    const uint8_t* pixels;
    uint32_t width;
    uint32_t height;

    uint32_t Checksum() const; // Adler-32
    // As a PNG file in the folder of the tests. Answers its path; empty when it can't be written.
    ZyrelFileString Save(CorePlayer& player, const char* name) const;
};

// Of what was rendered last: all, or the clip (in pixels of the stage). Empty when it can't be read.
IntRect PlaceOfCapture(const DisplayContext& display, const IntRect& clip);
bool ReadStage(const DisplayContext& display, const IntRect& place, uint8_t* pixels);

// Letters, digits, blanks, "-", "." and "_", and no way to another folder.
bool IsValidCaptureName(const char* name);
