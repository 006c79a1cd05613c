/*
 * Filters 32-bit surfaces with matrices, either mixing the channels of one pixel or weighing a
 * pixel's neighbours. Surfaces with alpha hold premultiplied pixels but the matrices work on
 * straight ones, so pixels pass through Unpremultiply, a Convert method and Premultiply. The
 * colour filter does this pixel by pixel and can work within one surface. The convolution first
 * copies the source into a straight picture and reads its neighbours from there. Both Apply
 * methods turn down other surface formats and hold their locks through LockedRows until they
 * return.
 */
#include "raster/filters/MatrixFilters.h"

#include "display/BitmapSurface.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

uint32_t ToByte(double value)
{
    // The limit comes before the conversion, so 300 gives 255. In the default rounding mode halves
    // go to the even number: 2.5 gives 2.
    return value > 0 ? uint32_t(std::nearbyint(std::min(value, 255.0))) : 0; // also for what is no number
}

uint32_t Unpremultiply(uint32_t pixel)
{
    const uint32_t alpha = pixel >> 24;
    // Alpha 0 would divide by zero, and at 255 both forms are the same.
    if (alpha == 0 || alpha == 255)
        return alpha ? pixel : 0;
    uint32_t out = alpha;
    // With alpha 128 a channel of 64 becomes 64 * 255 / 128 = 127. The minimum catches channels
    // greater than their alpha, which would spill into the next byte.
    for (int shift = 16; shift >= 0; shift -= 8)
        out = out << 8 | std::min((pixel >> shift & 255) * 255 / alpha, 255u);
    return out;
}

uint32_t Premultiply(uint32_t pixel)
{
    const uint32_t alpha = pixel >> 24;
    uint32_t out = alpha;
    for (int shift = 16; shift >= 0; shift -= 8) {
        const uint32_t product = (pixel >> shift & 255) * alpha;
        // This divides by 255 and rounds down, without a division: 127 * 128 = 16256 gives (16256
        // + 63 + 1) >> 8 = 63. A round trip through both forms may thus lose one step, here from
        // 64 to 63.
        out = out << 8 | (alpha ? (product + (product >> 8) + 1) >> 8 : 0);
    }
    return out;
}

bool Suits(const BitmapSurface& surface)
{
    return surface.GetFormat() == kSurfaceRgb32 || surface.GetFormat() == kSurfaceArgb32;
}

// Locks a surface as long as it lives, and finds its rows.
class LockedRows {
public:
    explicit LockedRows(BitmapSurface& surface)
        : m_surface(surface)
        , m_locked(surface.Lock())
    {
        if (m_locked)
            m_pixels = SurfacePixelAddress(surface, { 0, surface.GetWidth(), 0, surface.GetHeight() }, m_step);
    }
    ~LockedRows()
    {
        if (m_locked)
            m_surface.Unlock();
    }
    LockedRows(const LockedRows&) = delete;
    LockedRows& operator=(const LockedRows&) = delete;

    explicit operator bool() const { return m_locked; }
    // The step counts bytes, so the row is found before the cast to pixels. It may only be used
    // while the lock holds.
    uint32_t* operator[](int y) const { return reinterpret_cast<uint32_t*>(m_pixels + ptrdiff_t(y) * m_step); }

private:
    BitmapSurface& m_surface;
    bool m_locked;
    uint8_t* m_pixels = nullptr;
    int m_step = 0;
};

} // namespace

// ---- Colours

BitmapFilter* ColorMatrixFilter::Clone() const
{
    ColorMatrixFilter* copy = new ColorMatrixFilter;
    memcpy(copy->matrix, matrix, sizeof matrix);
    return copy;
}

bool ColorMatrixFilter::Equals(const BitmapFilter& other) const
{
    // The type is compared first, as the cast is valid only for the same type.
    return other.GetType() == GetType()
        && std::equal(matrix[0], matrix[0] + 20, static_cast<const ColorMatrixFilter&>(other).matrix[0]);
}

bool ColorMatrixFilter::ScalesAlphaOnly() const
{
    // A new filter holds the identity. Once it has the same alpha weight, equality means that
    // nothing else differs from the identity. The range keeps the factor in Apply at 256 or less.
    ColorMatrixFilter plain;
    plain.matrix[3][3] = matrix[3][3];
    return matrix[3][3] >= 0 && matrix[3][3] <= 1 && plain.Equals(*this);
}

uint32_t ColorMatrixFilter::Convert(uint32_t pixel) const
{
    uint32_t out = 0;
    // Alpha goes first because each step shifts the earlier bytes up, which leaves alpha, red,
    // green, blue from the top.
    for (int row : { 3, 0, 1, 2 }) {
        const float* m = matrix[row];
        const double sum = double(m[0]) * (pixel >> 16 & 255) + double(m[1]) * (pixel >> 8 & 255)
            + double(m[2]) * (pixel & 255) + double(m[3]) * (pixel >> 24) + double(m[4]);
        out = out << 8 | ToByte(sum);
    }
    return out;
}

bool ColorMatrixFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& to, const IntRect& sourceBounds, const FilterScale&) const
{
    if (!Suits(source) || !Suits(destination))
        return false;
    // Adding dx and dy to a destination position gives the source position: with sourceRect.xmin
    // 10 and to.xmin 4, column 4 reads column 10. The limits below are therefore source limits
    // moved back by dx and dy.
    const int dx = sourceRect.xmin - to.xmin;
    const int dy = sourceRect.ymin - to.ymin;
    const int x0 = std::max({ to.xmin, 0, sourceBounds.xmin - dx, -dx });
    const int x1 = std::min({ to.xmax, destination.GetWidth(), sourceBounds.xmax - dx, source.GetWidth() - dx });
    const int y0 = std::max({ to.ymin, 0, sourceBounds.ymin - dy, -dy });
    const int y1 = std::min({ to.ymax, destination.GetHeight(), sourceBounds.ymax - dy, source.GetHeight() - dy });
    const LockedRows in(source), out(destination);
    if (!in || !out || x0 >= x1 || y0 >= y1)
        return false;
    // Pixels of a surface without alpha count as opaque, whatever their top byte holds.
    const uint32_t opaqueIn = source.GetFormat() == kSurfaceRgb32 ? 0xff000000 : 0;
    const uint32_t opaqueOut = destination.GetFormat() == kSurfaceRgb32 ? 0xff000000 : 0;
    const bool scalesAlpha = ScalesAlphaOnly();
    const uint32_t factor = scalesAlpha ? uint32_t(matrix[3][3] * 256) : 0;
    // Within one surface, rows are read before they are written.
    const bool upwards = &source == &destination && dy < 0;
    // The column order matters only when a row is read and written at once, that is with dy 0.
    const bool leftwards = &source == &destination && dy == 0 && dx < 0;
    uint32_t last = 0;
    uint32_t result = Premultiply(Convert(0));
    for (int i = 0; i < y1 - y0; i++) {
        const int y = upwards ? y1 - 1 - i : y0 + i;
        for (int j = 0; j < x1 - x0; j++) {
            const int x = leftwards ? x1 - 1 - j : x0 + j;
            const uint32_t pixel = in[y + dy][x + dx] | opaqueIn;
            // Scaling alpha alone scales all four premultiplied bytes alike, so two are done per
            // multiplication. They lie 16 bits apart, and a factor of at most 256 keeps each
            // product out of its neighbour: with factor 128, 0x80402010 becomes 0x40201008.
            if (scalesAlpha) {
                result
                    = ((pixel & 0xff00ff) * factor >> 8 & 0xff00ff) | ((pixel >> 8 & 0xff00ff) * factor & 0xff00ff00);
            } else if (pixel != last) {
                // A run of equal pixels is converted once, and result serves the rest of it.
                last = pixel;
                result = Convert(Unpremultiply(pixel));
                result = opaqueOut ? result : Premultiply(result);
            }
            out[y][x] = result | opaqueOut;
        }
    }
    return true;
}

// ---- Neighbours

BitmapFilter* ConvolutionFilter::Clone() const
{
    ConvolutionFilter* copy = new ConvolutionFilter(*this);
    // The copy constructor takes over next as well, which would tie the clone to the original's
    // chain.
    copy->next = nullptr;
    return copy;
}

bool ConvolutionFilter::Equals(const BitmapFilter& other) const
{
    if (other.GetType() != GetType())
        return false;
    const auto& b = static_cast<const ConvolutionFilter&>(other);
    return columns == b.columns && rows == b.rows && matrix == b.matrix && divisor == b.divisor && bias == b.bias
        && preserveAlpha == b.preserveAlpha && clamp == b.clamp && defaultColor == b.defaultColor;
}

IntRect ConvolutionFilter::GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const
{
    // Three columns reach one pixel to each side, and four reach two.
    const int x = multiplier * (columns >> 1);
    const int y = multiplier * (rows >> 1);
    return { input.xmin - x, input.xmax + x, input.ymin - y, input.ymax + y };
}

// The source's pixels, straight.
struct ConvolutionFilter::Picture {
    uint32_t At(int x, int y, const ConvolutionFilter& filter) const
    {
        // Clamping needs a picture of at least one pixel, so Apply returns early for empty ones.
        if (filter.clamp) {
            x = std::clamp(x, 0, width - 1);
            y = std::clamp(y, 0, height - 1);
        } else if (x < 0 || y < 0 || x >= width || y >= height) {
            return filter.defaultColor;
        }
        return pixels[size_t(y) * size_t(width) + size_t(x)];
    }

    int width, height;
    const uint32_t* pixels;
};

uint32_t ConvolutionFilter::Convert(const Picture& picture, int x, int y) const
{
    float sums[4] = {};
    const float* weight = matrix.data();
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < columns; column++, weight++) {
            // Skipping a zero saves the lookup, and the loop header still moves weight on, so it
            // stays in step with column.
            if (*weight == 0)
                continue;
            const uint32_t pixel = picture.At(x + column - (columns >> 1), y + row - (rows >> 1), *this);
            for (int i = 0; i < 4; i++)
                sums[i] += *weight * float(pixel >> (24 - 8 * i) & 255);
        }
    }
    // A divisor of 0 counts as 1.
    const float factor = divisor == 0 ? 1 : 1 / divisor;
    uint32_t out = 0;
    // Taking off 0.499 before ToByte rounds makes it nearly a rounding down: 84.9 gives 84, while
    // 85 stays 85.
    for (float sum : sums)
        out = out << 8 | ToByte(double(sum * factor + (bias - 0.499f)));
    return preserveAlpha ? (out & 0xffffff) | (picture.At(x, y, *this) & 0xff000000) : out;
}

bool ConvolutionFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale&) const
{
    const int width = std::min(sourceBounds.xmax, source.GetWidth());
    const int height = std::min(sourceBounds.ymax, source.GetHeight());
    // The product is taken in 64 bits, as large sizes would overflow an int. More weights than
    // needed are fine, since the matrix never shrinks.
    if (!Suits(source) || !Suits(destination) || int64_t(columns) * rows > int64_t(matrix.size()))
        return false;
    if (width <= 0 || height <= 0 || destinationRect.IsEmpty())
        return true;
    // Converting once per pixel is cheaper than once per weight, and the copy keeps neighbours
    // unchanged if the result goes into the same surface.
    uint32_t* const straight
        = static_cast<uint32_t*>(FixedAlloc(size_t(width) * size_t(height) * sizeof(uint32_t), kMayFail));
    const LockedRows in(source), out(destination);
    // If the memory or a lock is missing, both loops are skipped but control still reaches
    // FixedFree. Nothing may return in between.
    const bool done = straight && in && out;
    const uint32_t opaqueIn = source.GetFormat() == kSurfaceRgb32 ? 0xff000000 : 0;
    for (int y = 0; done && y < height; y++) {
        for (int x = 0; x < width; x++)
            straight[size_t(y) * size_t(width) + size_t(x)] = Unpremultiply(in[y][x] | opaqueIn);
    }
    // The result's corner lies half a matrix before the source's.
    const Picture picture = { width, height, straight };
    const int left = destinationRect.xmin + (columns >> 1);
    const int top = destinationRect.ymin + (rows >> 1);
    const int right = std::min(left + destinationRect.Width(), destination.GetWidth());
    const int bottom = std::min(top + destinationRect.Height(), destination.GetHeight());
    // For three columns, a sourceRect.xmin of 0 and a destinationRect.xmin of -1, left is 0 and dx
    // is -1: result column 0 is centred on source column -1. The offsets use left before it is cut
    // to the surface, so cutting does not move the picture.
    const int dx = sourceRect.xmin - (columns >> 1) - left;
    const int dy = sourceRect.ymin - (rows >> 1) - top;
    for (int y = std::max(top, 0); done && y < bottom; y++) {
        for (int x = std::max(left, 0); x < right; x++) {
            // Without a matrix the pixels are only copied, with neither divisor nor bias.
            const uint32_t pixel
                = columns && rows ? Convert(picture, x + dx, y + dy) : picture.At(x + dx, y + dy, *this);
            out[y][x] = destination.GetFormat() == kSurfaceRgb32 ? pixel | 0xff000000 : Premultiply(pixel);
        }
    }
    FixedFree(straight);
    return done;
}
