#include "tools/testkit/PictureTest.h"

#include "raster/BitmapSurface.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <png.h>

Picture Picture::FromSurface(BitmapSurface& surface)
{
    Picture picture;
    if (!surface.Lock())
        return picture;
    picture.width = surface.GetWidth();
    picture.height = surface.GetHeight();
    const size_t bytes = size_t(SurfaceBytesPerPixel(surface));
    int step;
    const uint8_t* row = SurfacePixelAddress(surface, { 0, picture.width, 0, picture.height }, step);
    for (int y = 0; y < picture.height; y++, row += step) {
        for (int x = 0; x < picture.width; x++) {
            uint32_t pixel = 0;
            memcpy(&pixel, row + size_t(x) * bytes, bytes);
            picture.pixels.push_back(surface.GetFormat() == kSurfaceArgb32 ? pixel : pixel | 0xff000000);
        }
    }
    surface.Unlock();
    return picture;
}

// Files hold straight colours.
static Picture ToStraight(Picture picture)
{
    for (uint32_t& pixel : picture.pixels) {
        const uint32_t alpha = pixel >> 24;
        uint32_t straight = alpha << 24;
        for (int shift = 0; alpha && shift < 24; shift += 8)
            straight |= std::min(((pixel >> shift & 0xff) * 255 + alpha / 2) / alpha, 255u) << shift;
        pixel = straight;
    }
    return picture;
}

static bool Write(const Picture& picture, const std::filesystem::path& path)
{
    std::filesystem::create_directories(path.parent_path());
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(picture.width);
    image.height = png_uint_32(picture.height);
    image.format = PNG_FORMAT_BGRA;
    return png_image_write_to_file(&image, path.c_str(), 0, picture.pixels.data(), 0, nullptr);
}

static bool Read(const std::filesystem::path& path, Picture& picture)
{
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&image, path.c_str()))
        return false;
    image.format = PNG_FORMAT_BGRA;
    picture.width = int(image.width);
    picture.height = int(image.height);
    picture.pixels.resize(size_t(image.width) * image.height);
    return png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr);
}

static int Difference(uint32_t a, uint32_t b)
{
    int largest = 0;
    for (int shift = 0; shift < 32; shift += 8)
        largest = std::max(largest, std::abs(int(a >> shift & 0xff) - int(b >> shift & 0xff)));
    return largest;
}

std::string ComparePicture(const Picture& painted, const std::string& folder, const char* name, int tolerance)
{
    const std::string file = std::string(name) + ".png";
    const std::filesystem::path stored = std::filesystem::path(folder).lexically_normal() / file;
    const Picture picture = ToStraight(painted);
    const char* store = getenv("STORE_PICTURES");
    if (store && *store == '1')
        return Write(picture, stored) ? "" : "cannot write " + stored.string();

    const std::filesystem::path results = "build/pictures";
    Picture expected;
    if (!Read(stored, expected)) {
        Write(picture, results / file);
        return "no stored picture " + stored.string() + "; painted: " + (results / file).string();
    }
    if (expected.width != picture.width || expected.height != picture.height)
        return "another size than " + stored.string();
    Picture differences = picture;
    int count = 0;
    int largest = 0;
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        const int difference = Difference(picture.pixels[i], expected.pixels[i]);
        largest = std::max(largest, difference);
        count += difference > tolerance;
        differences.pixels[i] = difference > tolerance ? 0xffff0000 : 0xffffffff;
    }
    if (count == 0)
        return "";
    Write(picture, results / file);
    Write(differences, results / (std::string(name) + ".differences.png"));
    return std::to_string(count) + " pixels differ by up to " + std::to_string(largest) + " from " + stored.string()
        + "; painted: " + (results / file).string();
}
