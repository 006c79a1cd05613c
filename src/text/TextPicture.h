#pragma once

#include "raster/BitmapImage.h"
#include "swf/Geometry.h"

#include <string_view>

// Letters that a font has as pictures and not as outlines: emoji. The system draws them, in shades of the text's
// colour.
struct TextPicture : FixedObject {
    // False when nothing could be drawn. pixels: the size of the font.
    bool Draw(std::u16string_view text, int pixels, uint32_t argb);

    TextPicture* next = nullptr;
    BitmapImage image;
    IntPoint pen; // where the text begins on its baseline, in the image
};
