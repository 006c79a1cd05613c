/*
 * Replaces each pixel by a weighted sum of its neighbours, divided and shifted by a bias. Apply
 * first turns the whole source into straight colours in a Picture, then works out the result in
 * bands of rows, in one of three ways. A small matrix of whole numbers goes through ConvolveRow in
 * 16 bits, with Convert for the pixels at the border; other matrices go through NumberRows and
 * SumRow in floats; Convert alone does the rest, such as when the memory for NumberRows is not
 * there. A NumberRows has to be told its first row by BeginWith before SumRow reads from it.
 */
#include "raster/filters/FilterPixels.h"
#include "raster/filters/MatrixFilters.h"
#include "raster/pixels/ArgbSpans.h"

#include "raster/BitmapSurface.h"
#include "raster/RasterPlayer.h"
#include "runtime/PaintBreak.h"

#include <algorithm>
#include <cmath>
#include <emmintrin.h>

static constexpr uint32_t kOpaque = 0xff000000;

BitmapFilter* ConvolutionFilter::Clone() const
{
    return new (kMayFail) ConvolutionFilter(*this);
}

bool ConvolutionFilter::Equals(const BitmapFilter& other) const
{
    if (other.GetType() != GetType())
        return false;
    const auto& b = static_cast<const ConvolutionFilter&>(other);
    return columns == b.columns && rows == b.rows && matrix == b.matrix && divisor == b.divisor && bias == b.bias
        && preserveAlpha == b.preserveAlpha && clamp == b.clamp && defaultColor == b.defaultColor;
}

// The list of weights only grows. After a change from 5x5 to 3x3 it still holds 25 numbers, of
// which the first nine count, so its size says nothing about the matrix. Old weights keep their
// place in the list, not their row and column, and new ones are zero.
void ConvolutionFilter::Resize(int newColumns, int newRows)
{
    columns = newColumns;
    rows = newRows;
    const size_t needed = size_t(columns) * size_t(rows);
    if (matrix.size() < needed)
        matrix.resize(needed);
}

IntRect ConvolutionFilter::GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const
{
    // Half the matrix on each side, rounded down: 3 columns add one pixel left and right, 4 or 5
    // add two.
    const int x = multiplier * (columns >> 1);
    const int y = multiplier * (rows >> 1);
    return { input.xmin - x, input.xmax + x, input.ymin - y, input.ymax + y };
}

// ---- With fractions

// The source's pixels, straight.
struct ConvolutionFilter::Picture {
    uint32_t At(int x, int y, const ConvolutionFilter& filter) const
    {
        // With clamp the border pixels go on for ever outwards; without it everything outside is
        // defaultColor, which is taken as a straight colour like the rest of the picture.
        if (filter.clamp) {
            x = std::clamp(x, 0, width - 1);
            y = std::clamp(y, 0, height - 1);
        } else if (x < 0 || y < 0 || x >= width || y >= height) {
            return filter.defaultColor;
        }
        return Row(y)[x];
    }
    uint32_t* Row(int y) const { return pixels + ptrdiff_t(y) * width; }

    int width, height;
    uint32_t* pixels;
};

static uint32_t Finish(uint32_t straight, bool isOpaque)
{
    // An opaque destination gets the straight colour as it is, whatever alpha was worked out.
    // Otherwise the colour is multiplied by its alpha, and the alpha byte is filled first so that
    // it takes part as 255.
    return isOpaque ? straight | kOpaque : PremultiplyPixel(straight | kOpaque, straight >> 24);
}

uint32_t ConvolutionFilter::Convert(const Picture& picture, int x, int y, bool isOpaque) const
{
    // Sums in the order alpha, red, green, blue, so that shifting them into one number below puts
    // alpha on top. The weight that falls on the pixel itself is the one at columns >> 1 and rows
    // >> 1.
    float sums[4] = {};
    const float* weight = matrix.data();
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < columns; column++, weight++) {
            if (*weight == 0)
                continue;
            const uint32_t pixel = picture.At(x + column - (columns >> 1), y + row - (rows >> 1), *this);
            for (int i = 0; i < 4; i++)
                sums[i] += *weight * float(pixel >> (24 - 8 * i) & 255);
        }
    }
    const float factor = divisor == 0 ? 1 : 1 / divisor;
    uint32_t out = 0;
    for (float sum : sums) {
        // Taking away 0.499 before rounding to the nearest comes close to cutting the fraction
        // off: 10.9 becomes 10.401 and then 10, while 10 becomes 9.501 and stays 10. Negative sums
        // fail the comparison and give 0, and so does NaN.
        const double value = double(sum * factor + (bias - 0.499f));
        out = out << 8 | (value > 0 ? uint32_t(std::nearbyint(std::min(value, 255.0))) : 0);
    }
    if (preserveAlpha)
        out = (out & ~kOpaque) | (picture.At(x, y, *this) & kOpaque);
    return Finish(out, isOpaque);
}

// Rows of the source as numbers, four for each pixel, with as much around them as the matrix reaches. Each is made
// once: the rows that one of the result needs are kept.
class ConvolutionFilter::NumberRows {
public:
    NumberRows(const ConvolutionFilter& filter, const Picture& picture, int left, int count)
        : m_filter(filter)
        , m_picture(picture)
        , m_left(left - (filter.columns >> 1))
        , m_length(count + filter.columns - 1)
        , m_numbers(size_t(filter.rows) * size_t(m_length) * sizeof(__m128))
    {
    }
    explicit operator bool() const { return bool(m_numbers); }

    // Gives the numbers from the leftmost neighbour of x on, after filling the rows up to y. Rows
    // may be asked for again only while they are among the last ones filled, as many as the matrix
    // is high; so results have to be made from top to bottom.
    const float* From(int x, int y)
    {
        for (; m_behind <= y; m_behind++)
            Fill(m_behind);
        return Row(y) + 4 * ptrdiff_t(x - (m_filter.columns >> 1) - m_left);
    }
    void BeginWith(int y) { m_behind = y; }

private:
    float* Row(int y) const
    {
        const int rows = m_filter.rows;
        // The rows lie in a ring, each in the place of the one that is a matrix height above it.
        // The remainder is made positive because rows above the picture are asked for too: with
        // three rows, -1 lies in place 2.
        return reinterpret_cast<float*>(m_numbers.Bytes()) + 4 * ptrdiff_t(m_length) * ((y % rows + rows) % rows);
    }
    void Fill(int y)
    {
        float* out = Row(y);
        const __m128i zero = _mm_setzero_si128();
        for (int i = 0; i < m_length; i++, out += 4) {
            // At deals with the places outside the picture here, so the summing needs no border
            // cases. The lowest byte comes first, which makes the order blue, green, red, alpha.
            const __m128i bytes = _mm_cvtsi32_si128(int(m_picture.At(m_left + i, y, m_filter)));
            _mm_storeu_ps(out, _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(bytes, zero), zero)));
        }
    }

    const ConvolutionFilter& m_filter;
    const Picture& m_picture;
    const int m_left;
    const int m_length; // pixels
    const FilterBuffer m_numbers;
    int m_behind = 0; // the next row after those that are there
};

// Pixels that lie side by side, each in the order in which one alone is summed up.
template <int count>
void ConvolutionFilter::SumTogether(
    NumberRows& numbers, const Picture& picture, int x, int y, uint32_t* out, bool isOpaque) const
{
    __m128 sums[count] = {};
    const float* weight = matrix.data();
    for (int row = 0; row < rows; row++) {
        // Asked for even when all weights of the row are zero, so that the ring is filled without
        // gaps.
        const float* from = numbers.From(x, y + row - (rows >> 1));
        for (int column = 0; column < columns; column++, weight++, from += 4) {
            if (*weight == 0)
                continue;
            const __m128 weights = _mm_set1_ps(*weight);
#pragma GCC unroll 8
            for (int i = 0; i < count; i++)
                sums[i] = _mm_add_ps(sums[i], _mm_mul_ps(weights, _mm_loadu_ps(from + 4 * i)));
        }
    }
    const __m128 factor = _mm_set1_ps(divisor == 0 ? 1 : 1 / divisor);
    const __m128 added = _mm_set1_ps(bias - 0.499f);
#pragma GCC unroll 8
    for (int i = 0; i < count; i++) {
        const __m128 value = _mm_add_ps(_mm_mul_ps(sums[i], factor), added);
        // The maximum has zero as its second operand, which is what the instruction gives for NaN;
        // so NaN ends as 0, as in Convert.
        const __m128 limited = _mm_min_ps(_mm_max_ps(value, _mm_setzero_ps()), _mm_set1_ps(255));
        const __m128i words = _mm_packs_epi32(_mm_cvtps_epi32(limited), _mm_setzero_si128());
        uint32_t result = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
        if (preserveAlpha)
            result = (result & ~kOpaque) | (picture.At(x + i, y, *this) & kOpaque);
        out[i] = Finish(result, isOpaque);
    }
}

void ConvolutionFilter::SumRow(
    NumberRows& numbers, const Picture& picture, int x, int y, uint32_t* out, int count, bool isOpaque) const
{
    // Eight at a time, then the rest one by one. Both sizes add up in the same order, so a pixel's
    // value does not depend on the group it falls into.
    int i = 0;
    for (; i + 8 <= count; i += 8)
        SumTogether<8>(numbers, picture, x + i, y, out + i, isOpaque);
    for (; i < count; i++)
        SumTogether<1>(numbers, picture, x + i, y, out + i, isOpaque);
}

// ---- In 16 bits

bool ConvolutionFilter::IsSmallAndWhole() const
{
    constexpr float kMost = 127;
    // The list must hold exactly nine weights, because the loop below goes through all of it. The
    // comparisons are written as negations so that NaN is turned away as well.
    if (columns != 3 || rows != 3 || matrix.size() != 9 || !(std::fabs(bias) <= 255) || bias != std::floor(bias))
        return false;
    float sum = 0, least = 0;
    for (float value : matrix) {
        sum += value;
        least = std::min(least, value);
        // Without negative weights the largest sum is 127 * 255 = 32385, which still fits in 16
        // bits with a sign.
        if (!(std::fabs(value) <= kMost && std::fabs(sum) <= kMost) || value != std::floor(value))
            return false;
    }
    // The limits keep the reciprocal within 16 bits. From 1.1 on it is at most 59579, which fits
    // without a sign. Negative weights need the multiplication with a sign and thus at most 32767,
    // which 2.0001 just gives; 2 would give 32769. Zero, negative and NaN divisors fail here too.
    return divisor >= (least < 0 ? 2.0001f : 1.1f) && divisor <= 256;
}

int ConvolutionFilter::GetReciprocal() const
{
    // The divisor as a factor in 1/65536, one more than the whole part so that exact quotients do
    // not fall short. For 9 it is 7282: a sum of 1800 gives 1800 * 7282 >> 16 = 200, where 7281
    // would give 199.
    return 1 + int(65536 / divisor);
}

void ConvolutionFilter::ConvolveRowPlain(const uint32_t* const* lines, uint32_t* out, int count, bool isOpaque) const
{
    // Each of the three lines begins one pixel left of the first result, so lines[1][i + 1] is the
    // pixel itself, and count + 2 pixels of each are read.
    const int reciprocal = GetReciprocal();
    for (int i = 0; i < count; i++) {
        uint32_t result = 0;
        for (int shift = 24; shift >= 0; shift -= 8) {
            int sum = 0;
            for (int cell = 0; cell < 9; cell++)
                sum += int(matrix[size_t(cell)]) * int(lines[cell / 3][i + cell % 3] >> shift & 255);
            result = result << 8 | uint32_t(std::clamp((sum * reciprocal >> 16) + int(bias), 0, 255));
        }
        if (preserveAlpha)
            result = (result & ~kOpaque) | (lines[1][i + 1] & kOpaque);
        const uint32_t alpha = isOpaque ? 255 : result >> 24;
        out[i] = 0;
        for (int shift = 24; shift >= 0 && alpha; shift -= 8) {
            // Divides by 255 with shifts. For 255 * 128 = 32640 it gives (32640 + 127 + 1) >> 8 =
            // 128, so the filled alpha byte comes out as the alpha itself.
            const uint32_t product = ((result | kOpaque) >> shift & 255) * alpha;
            out[i] |= (product + (product >> 8) + 1) >> 8 << shift;
        }
    }
}

// Two pixels at once.
void ConvolutionFilter::ConvolveRow(const uint32_t* const* lines, uint32_t* out, int count, bool isOpaque) const
{
    const __m128i zero = _mm_setzero_si128();
    const __m128i opaque = _mm_set1_epi32(int(kOpaque));
    const bool isSigned = std::any_of(matrix.begin(), matrix.end(), [](float value) { return value < 0; });
    const __m128i reciprocal = _mm_set1_epi16(short(GetReciprocal()));
    const __m128i added = _mm_set1_epi16(short(bias));
    __m128i weights[9];
    for (int cell = 0; cell < 9; cell++)
        weights[cell] = _mm_set1_epi16(short(matrix[size_t(cell)]));

    int i = 0;
    for (; i + 2 <= count; i += 2) {
        const auto load = [&](int cell) {
            return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(lines[cell / 3] + i + cell % 3));
        };
        __m128i sum = zero;
        for (int cell = 0; cell < 9; cell++)
            sum = _mm_add_epi16(sum, _mm_mullo_epi16(_mm_unpacklo_epi8(load(cell), zero), weights[cell]));
        // A reciprocal above 32767 would be negative as a number with a sign, so the
        // multiplication without one is used unless there are negative weights.
        const __m128i quotient = isSigned ? _mm_mulhi_epi16(sum, reciprocal) : _mm_mulhi_epu16(sum, reciprocal);
        // Packing limits the values to 0 to 255, as the clamp in ConvolveRowPlain does.
        __m128i bytes = _mm_packus_epi16(_mm_add_epi16(quotient, added), zero);
        if (preserveAlpha)
            bytes = _mm_or_si128(_mm_andnot_si128(opaque, bytes), _mm_and_si128(opaque, load(4)));
        const __m128i alphaBytes = isOpaque ? opaque : bytes;
        __m128i alphas = _mm_unpacklo_epi8(alphaBytes, zero);
        // Copies the alpha, the fourth word of each pixel, over all four of its words.
        alphas = _mm_shufflehi_epi16(_mm_shufflelo_epi16(alphas, 0xff), 0xff);
        const __m128i product = _mm_mullo_epi16(_mm_unpacklo_epi8(_mm_or_si128(bytes, opaque), zero), alphas);
        const __m128i scaled
            = _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(product, _mm_srli_epi16(product, 8)), _mm_set1_epi16(1)), 8);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out + i), _mm_packus_epi16(scaled, zero));
    }
    const uint32_t* const rest[] = { lines[0] + i, lines[1] + i, lines[2] + i };
    ConvolveRowPlain(rest, out + i, count - i, isOpaque);
}

// ---- Pictures

bool ConvolutionFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale&) const
{
    // The weights are read without further checks from here on, so a list too short for the matrix
    // is refused.
    if (!IsFilterFormat(source) || !IsFilterFormat(destination) || int64_t(columns) * rows > int64_t(matrix.size()))
        return false;
    if (sourceRect.IsEmpty() || destinationRect.IsEmpty())
        return true;
    const FilterInput in(source, sourceBounds, false);
    const LockedPixels out(destination);
    // All results are made from this copy, which is filled before the first of them is written. So
    // the input needs no copy of its own, even when source and destination are the same surface.
    const FilterBuffer straight(size_t(in.GetWidth()) * size_t(in.GetHeight()) * sizeof(uint32_t));
    if (!in || !out || !straight)
        return false;
    const Picture picture = { in.GetWidth(), in.GetHeight(), straight.Pixels() };
    RasterPlayer* const player = destination.GetPlayer();
    ForFilterRows(player, picture.height, int64_t(picture.width) * picture.height, [&](int first, int last) {
        for (int y = first; y < last; y++) {
            for (int x = 0; x < picture.width; x++)
                picture.Row(y)[x] = UnpremultiplyPixel(in.At(x, y));
        }
    });

    // The result's corner lies half a matrix before the source's.
    const bool isOpaque = out.GetOpaqueBits();
    const int left = destinationRect.xmin + (columns >> 1);
    const int top = destinationRect.ymin + (rows >> 1);
    const int x0 = std::max(left, 0), x1 = std::min(left + destinationRect.Width(), out.GetWidth());
    const int y0 = std::max(top, 0), y1 = std::min(top + destinationRect.Height(), out.GetHeight());
    // From a column of the destination to one of the picture. With three columns, a destination
    // that begins at 10 and a source at 0, left is 11 and dx is -12, so the first result stands
    // for column -1.
    const int dx = sourceRect.xmin - (columns >> 1) - left;
    const int dy = sourceRect.ymin - (rows >> 1) - top;
    if (x0 >= x1 || y0 >= y1)
        return true;
    const bool isSimple = IsSmallAndWhole();
    const bool isSummed = !isSimple && !s_isPlain && columns > 0 && rows > 0;
    ForFilterRows(player, y1 - y0, int64_t(x1 - x0) * (y1 - y0), [&](int first, int last) {
        if (isSummed) {
            // Each band has its own rows of numbers, starting with the topmost that its first
            // result needs. If there is no memory for them, the loop is skipped and the band goes
            // on to the plain way below.
            NumberRows numbers(*this, picture, x0 + dx, x1 - x0);
            numbers.BeginWith(y0 + first + dy - (rows >> 1));
            for (int y = y0 + first; numbers && y < y0 + last && !PaintBreak::IsDue(); y++)
                SumRow(numbers, picture, x0 + dx, y + dy, out[y] + x0, x1 - x0, isOpaque);
            if (numbers)
                return;
        }
        for (int y = y0 + first; y < y0 + last && !PaintBreak::IsDue(); y++) {
            const int row = y + dy;
            // All neighbours of the columns between the two lie in the picture.
            int from = x1, to = x1;
            if (isSimple && row >= 1 && row < picture.height - 1) {
                // With dx = -12 and a picture 100 wide this is 13 to 111, columns 1 to 98 of the
                // picture. The rest of the row goes through Convert, and so does all of it when
                // from and to both stay x1.
                from = std::clamp(1 - dx, x0, x1);
                to = std::clamp(picture.width - 1 - dx, from, x1);
            }
            const auto convert = [&](int x) {
                // A matrix without columns or rows leaves the pixel as it was.
                out[y][x] = columns && rows ? Convert(picture, x + dx, row, isOpaque)
                                            : Finish(picture.At(x + dx, row, *this), isOpaque);
            };
            for (int x = x0; x < from; x++)
                convert(x);
            if (from < to) {
                const int start = from + dx - 1;
                const uint32_t* const lines[]
                    = { picture.Row(row - 1) + start, picture.Row(row) + start, picture.Row(row + 1) + start };
                ConvolveRow(lines, out[y] + from, to - from, isOpaque);
            }
            for (int x = to; x < x1; x++)
                convert(x);
        }
    });
    return true;
}
