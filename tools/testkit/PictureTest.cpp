#include "tools/testkit/PictureTest.h"

#include "raster/BitmapSurface.h"
#include "tools/testkit/TestWindow.h"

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

// Whether a colour lies between those that a picture has around a pixel.
static bool IsAround(uint32_t color, const Picture& picture, int x, int y)
{
    constexpr int kTolerance = 20;
    for (int shift = 0; shift < 24; shift += 8) {
        int least = 255, most = 0;
        for (int i = 0; i < 9; i++) {
            const int column = std::clamp(x + i % 3 - 1, 0, picture.width - 1);
            const int row = std::clamp(y + i / 3 - 1, 0, picture.height - 1);
            const size_t index = size_t(row) * size_t(picture.width) + size_t(column);
            const int near = int(picture.pixels[index] >> shift & 255);
            least = std::min(least, near);
            most = std::max(most, near);
        }
        const int own = int(color >> shift & 255);
        if (own < least - kTolerance || own > most + kTolerance)
            return false;
    }
    return true;
}

// A larger window shows the same. Tiny places may differ: thin lines don't grow, and corners have room for more.
static std::string CompareWithSmaller(const Picture& painted, const Picture& expected, const TestWindow& window)
{
    constexpr int kTiny = 2;
    std::vector<int> squares; // of other pixels: how large one ends at each
    int count = 0;
    std::string places;
    for (int y = 0; y < expected.height; y++) {
        for (int x = 0; x < expected.width; x++) {
            const IntPoint pixel = window.PixelOf(x, y);
            const uint32_t color = painted.pixels[size_t(pixel.y) * size_t(painted.width) + size_t(pixel.x)];
            const size_t left = squares.size() - 1, above = squares.size() - size_t(expected.width);
            int square = !IsAround(color, expected, x, y);
            if (square && x && y)
                square += std::min({ squares[left], squares[above], squares[above - 1] });
            squares.push_back(square);
            if (square > kTiny && count++ < 5)
                places += " " + std::to_string(x) + "," + std::to_string(y);
        }
    }
    return count ? "in a larger window " + std::to_string(count) + " places are others:" + places : "";
}

std::string ComparePicture(const Picture& painted, const std::string& folder, const char* name, int tolerance)
{
    const std::string file = std::string(name) + ".png";
    const std::filesystem::path stored = std::filesystem::path(folder).lexically_normal() / file;
    const Picture picture = ToStraight(painted);
    const char* store = getenv("STORE_PICTURES");
    if (store && *store == '1' && TestWindow::Current().IsAsStage())
        return Write(picture, stored) ? "" : "cannot write " + stored.string();

    const std::filesystem::path results = "build/pictures";
    Picture expected;
    if (!Read(stored, expected)) {
        Write(picture, results / file);
        return "no stored picture " + stored.string() + "; painted: " + (results / file).string();
    }
    const TestWindow& window = TestWindow::Current();
    if (!window.IsAsStage())
        return CompareWithSmaller(painted, expected, window);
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
