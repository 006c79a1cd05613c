// Files that other programs made, against the pixels that those programs read from them:
// for NAME there is NAME.pixels with four bytes a pixel, red, green, blue and alpha, or
// cyan, magenta, yellow and black.

#include "raster/BitmapImage.h"
#include "raster/JpegDecoder.h"
#include "raster/images/GifDecoder.h"
#include "raster/images/PngDecoder.h"
#include "swf/SParser.h"
#include "tools/testkit/HeapTest.h"

#include <fstream>
#include <iterator>
#include <jpeglib.h>

namespace {

using Bytes = std::vector<uint8_t>;

// The path is relative, so the tests must run from the root of the source tree. A file that can't
// be opened gives no bytes, which the check of the size below notices.
Bytes ReadFile(const std::string& name)
{
    std::ifstream file("src/raster/testdata/images/" + name, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

template <class Decoder> bool DecodeWith(Decoder decoder, BitmapImage& image)
{
    return decoder.ReadHeader() && decoder.Decode(image);
}

// The end of the name chooses the decoder, and whatever is neither PNG nor GIF counts as JPEG.
bool Decode(const std::string& name, const Bytes& file, BitmapImage& image)
{
    if (name.ends_with(".png"))
        return DecodeWith(PngDecoder(file.data(), int(file.size()), 13), image);
    if (name.ends_with(".gif"))
        return DecodeWith(GifDecoder(file.data(), int(file.size())), image);
    SParser reader;
    reader.Attach(file.data(), 0, int(file.size()));
    JpegDecoder decoder;
    return decoder.Open(&reader) && decoder.Decode(image, 0, 1);
}

class ImageFilesTest : public HeapTest, public testing::WithParamInterface<const char*> { };

TEST_P(ImageFilesTest, DecodesWhatTheirMakerSees)
{
    const std::string name = GetParam();
    const Bytes file = ReadFile(name);
    const Bytes expected = ReadFile(name + ".pixels");
    // Neither is a multiple of 8, so interlacing passes, packed bits and JPEG blocks all end
    // partway.
    constexpr int kWidth = 23, kHeight = 17;
    ASSERT_EQ(expected.size(), size_t(kWidth * kHeight * 4));
    BitmapImage image;
    ASSERT_TRUE(Decode(name, file, image));
    ASSERT_EQ(image.width, kWidth);
    ASSERT_EQ(image.height, kHeight);
    // Of 16 bits we keep the upper 8, others round.
    const int tolerance = name.find("16") != std::string::npos ? 1 : 0;
    for (int i = 0; i < kWidth * kHeight; i++) {
        const uint8_t* p = &expected[size_t(i) * 4];
        // Reordered to blue, green, red, alpha, so that channel c is found at bit 8 * c of a
        // pixel.
        int channels[4] = { p[2], p[1], p[0], p[3] };
        // The fourth byte is black here, not alpha. The samples go in inverted and through
        // JpegConvertRow, so this compares what was decoded and takes the conversion to RGB for
        // granted.
        if (name.starts_with("cmyk")) {
            const uint8_t samples[4]
                = { uint8_t(255 - p[0]), uint8_t(255 - p[1]), uint8_t(255 - p[2]), uint8_t(255 - p[3]) };
            uint32_t pixel;
            JpegConvertRow(samples, JCS_CMYK, &pixel, 1);
            for (int c = 0; c < 4; c++)
                channels[c] = int(pixel >> 8 * c & 255);
        } else if (p[3] < 255) {
            // Colours are multiplied by alpha: 200 with an alpha of 128 becomes 100. Opaque pixels
            // must skip this, as 255 * 255 >> 8 is 254.
            for (int c = 0; c < 3; c++)
                channels[c] = channels[c] * p[3] >> 8;
        }
        const uint32_t pixel = image.GetPixel(i % kWidth, i / kWidth);
        for (int c = 0; c < 4; c++)
            ASSERT_NEAR(int(pixel >> 8 * c & 255), channels[c], tolerance)
                << "channel " << c << " of " << i % kWidth << "," << i / kWidth;
    }
}

// A new file must be 23 x 17 and needs its .pixels beside it.
INSTANTIATE_TEST_SUITE_P(All, ImageFilesTest,
    testing::Values("rgb-interlaced.png", "rgba.png", "rgba16-interlaced.png", "rgb16.png", "palette4.png",
        "palette-transparent.png", "grey.png", "grey-alpha.png", "bits.png", "plain.gif", "interlaced.gif",
        "transparent.gif", "full.jpg", "halved.jpg", "progressive.jpg", "grey.jpg", "cmyk.jpg"));

} // namespace
