/*
 * Turns 4:2:0 pictures into 32-bit pixels, or single rows and samples of them into 32 or 16 bits.
 * Configure derives from a matrix and a range both the factors for the SSE2 form and three tables
 * for the plain form, so it has to run before any conversion; Create sees to that. Convert and
 * ConvertRowArgb choose between the forms: SSE2 where the processor has it and chroma lies in
 * separate planes, otherwise the plain one. Single samples and 16-bit rows use the tables in any
 * case.
 */
#include "codecs/yuv/YuvToRgbConverter.h"
#include "runtime/CpuInfo.h"

#include <algorithm>

static constexpr uint32_t kOpaque = 0xFF000000;
static constexpr int kChromaBias = 256; // keeps the fields of the chroma tables positive
// Both biases of each field. Taken off by flipping the bit, since a subtraction would
// borrow from the next field.
static constexpr uint32_t kBiases = 2 * kChromaBias << 2 | 2 * kChromaBias << 12 | 2u * kChromaBias << 22;

YuvToRgbConverter* YuvToRgbConverter::Create(int matrix, bool fullRange)
{
    auto* converter = new YuvToRgbConverter;
    converter->Configure(matrix, fullRange);
    return converter;
}

void YuvToRgbConverter::Destroy(YuvToRgbConverter* converter)
{
    delete converter;
}

// Does nothing if the settings are unchanged. m_matrix starts at -1, which no valid matrix equals,
// so the first call always fills the tables.
void YuvToRgbConverter::Configure(int matrix, bool fullRange)
{
    if (matrix < kBt601 || matrix > kFcc)
        matrix = kBt601;
    if (matrix == m_matrix && fullRange == m_fullRange)
        return;
    m_matrix = matrix;
    m_fullRange = fullRange;

    static constexpr struct {
        double kb;
        double kr;
    } kWeights[] = { { 0.114, 0.299 }, { 0.0722, 0.2126 }, { 0.087, 0.212 }, { 0.11, 0.30 } };
    // Blue comes first in the table, and the rows follow the order of ColorMatrix, whose value is
    // the index.
    const auto [kb, kr] = kWeights[matrix];
    const double kg = 1 - kr - kb;
    const double lumaGain = fullRange ? 1 : 255.0 / 219;
    const double chromaGain = fullRange ? 1 : 255.0 / 224;
    const double vr = (2 - 2 * kr) * chromaGain;
    const double ub = (2 - 2 * kb) * chromaGain;
    const double vg = kr * vr / kg;
    const double ug = kb * ub / kg;

    // Adding 0.5 before the cast rounds to the nearest, as all gains are positive: 128 * 255 / 219
    // = 149.04 gives 149.
    const auto scaled = [](double gain, int scale) { return int32_t(scale * gain + 0.5); };
    m_factors
        = { fullRange ? 0 : 16, scaled(lumaGain, 128), scaled(vr, 64), scaled(ub, 64), scaled(vg, 64), scaled(ug, 64) };

    // The shift rounds down, so negative values go to the nearest as well: -0.6 becomes -25 >> 8 =
    // -1, where a plain cast would give 0.
    const auto rounded = [](double value) { return int(value * 256 + 128) >> 8; };
    const auto fields = [](int blue, int green, int red) {
        return (uint32_t(blue) << 2) + (uint32_t(green) << 12) + (uint32_t(red) << 22);
    };
    for (int i = 0; i < 256; i++) {
        const int luma = rounded(((fullRange ? i : std::clamp(i, 16, 235)) - m_factors.yOffset) * lumaGain);
        // In the limited range, samples outside of it count as its nearest end, so a luma of 5 is
        // as black as 16.
        const int chroma = (fullRange ? i : std::clamp(i, 16, 240)) - 128;
        m_luma[i] = fields(luma, luma, luma);
        // Red gets the bias although u adds nothing to it. Each field of a sum must hold exactly
        // two biases, 512, for Pixel to remove them by flipping one bit.
        m_u[i] = fields(kChromaBias + rounded(ub * chroma), kChromaBias + rounded(-ug * chroma), kChromaBias);
        m_v[i] = fields(kChromaBias, kChromaBias + rounded(-vg * chroma), kChromaBias + rounded(vr * chroma));
    }
}

// Adds three colours at once. A field is 512 plus its value, and values stay within -256..511, so
// nothing carries into the next field. For 300 the field is 812, and flipping leaves 300: bit 8
// set, bit 9 clear, so 255. For -20 it is 492, which flips to 1004: both bits set, so 0.
inline uint32_t YuvToRgbConverter::Pixel(uint8_t y, uint8_t u, uint8_t v) const
{
    uint32_t sum = (m_luma[y] + m_u[u] + m_v[v]) ^ kBiases;
    // The ninth bit of a field is set below 0 and above 255; the tenth tells which.
    constexpr uint32_t kGuards = 1u << 10 | 1u << 20 | 1u << 30;
    if (sum & kGuards) {
        for (int shift = 2; shift <= 22; shift += 10) {
            if (sum >> shift & 0x100)
                sum = (sum & ~(0x3FFu << shift)) | (sum >> shift & 0x200 ? 0 : 0xFFu << shift);
        }
    }
    return kOpaque | (sum >> 6 & 0xFF0000) | (sum >> 4 & 0xFF00) | (sum >> 2 & 0xFF);
}

// Only caps the colours and doesn't multiply them, because a premultiplied colour can't exceed its
// alpha: 200 with an alpha of 128 becomes 128.
static uint32_t LimitTo(uint32_t pixel, uint8_t alpha)
{
    const auto limited = [&](int shift) { return std::min<uint32_t>(pixel >> shift & 0xFF, alpha) << shift; };
    return uint32_t(alpha) << 24 | limited(16) | limited(8) | limited(0);
}

// Columns are paired from the start of the pointers, so these must stand on an even column of the
// picture, unless only one pixel is wanted.
void YuvToRgbConverter::ConvertRowsPlain(const YuvRows& rows, int width, int chromaStep) const
{
    for (int row = 0; row < rows.count; row++) {
        for (int x = 0; x < width; x++) {
            const int chroma = x / 2 * chromaStep;
            const uint32_t pixel = Pixel(rows.y[row][x], rows.u[chroma], rows.v[chroma]);
            rows.out[row][x] = rows.a[row] ? LimitTo(pixel, rows.a[row][x]) : pixel;
        }
    }
}

int YuvToRgbConverter::Convert(const VideoFrame& frame, int width, int rows, const VideoPlanes& planes, int yPitch,
    int chromaPitch, int alphaPitch, const PixelBufferDesc& output)
{
    if (!frame.converter || output.height < rows || output.width < width)
        return 0;
    const bool interleaved = planes.u == planes.v + 1;
    // Alpha is left out when chroma is interleaved, and the pixels come out opaque.
    const uint8_t* alpha = interleaved ? nullptr : planes.a;
    const bool fast = !interleaved && HasSSE2();
    // Counts from the end of the whole buffer when bottomUp is set. Four rows in a buffer of ten
    // go to rows 9 to 6.
    const auto outputRow = [&](int row) {
        return reinterpret_cast<uint32_t*>(
            output.pixels + ptrdiff_t(output.bottomUp ? output.height - 1 - row : row) * output.pitch);
    };
    // Goes by two rows since they share their chroma. With an odd number, the last turn has a
    // count of 1.
    for (int row = 0; row < rows; row += 2) {
        YuvRows pair {};
        pair.count = std::min(2, rows - row);
        for (int i = 0; i < pair.count; i++) {
            pair.y[i] = planes.y + ptrdiff_t(row + i) * yPitch;
            pair.a[i] = alpha ? alpha + ptrdiff_t(row + i) * alphaPitch : nullptr;
            pair.out[i] = outputRow(row + i);
        }
        pair.u = planes.u + ptrdiff_t(row / 2) * chromaPitch;
        pair.v = planes.v + ptrdiff_t(row / 2) * chromaPitch;
        if (fast)
            ConvertYuvRowsSse2(frame.converter->m_factors, pair, width);
        else
            frame.converter->ConvertRowsPlain(pair, width, interleaved ? 2 : 1);
    }
    return 0;
}

bool YuvToRgbConverter::Holds(const VideoFrame& frame, int column, int row, int count)
{
    // The last test is written as a difference because column + count could overflow. It relies on
    // count >= 0, which is tested before it.
    return frame.converter && frame.planes && frame.planes->y && column >= 0 && row >= 0 && row < frame.height
        && count >= 0 && column <= frame.width - count;
}

void YuvToRgbConverter::ConvertRowArgb(const VideoFrame& frame, int x, int y, int count, uint32_t* out)
{
    // The shift rounds down, so a position slightly left of 0 becomes column -1, and the whole run
    // turns black.
    int column = x >> 16;
    const int row = y >> 16;
    if (!Holds(frame, column, row, count)) {
        std::fill_n(out, std::max(count, 0), kOpaque);
        return;
    }
    const VideoPlanes& planes = *frame.planes;
    const bool interleaved = planes.u == planes.v + 1;
    const ptrdiff_t chromaRow = ptrdiff_t(row / 2) * frame.chromaPitch;
    // Both forms pair pixels from where they start. Ten pixels from column 3 on go as one, then
    // nine from column 4, at most two turns.
    while (count > 0) {
        // From an odd column on one pixel goes alone; the others share chroma in pairs.
        const int length = column % 2 ? 1 : count;
        const ptrdiff_t chroma = chromaRow + column / 2 * (interleaved ? 2 : 1);
        const YuvRows part { { planes.y + ptrdiff_t(row) * frame.yPitch + column }, {}, planes.u + chroma,
            planes.v + chroma, { out }, 1 };
        if (!interleaved && HasSSE2())
            ConvertYuvRowsSse2(frame.converter->m_factors, part, length);
        else
            frame.converter->ConvertRowsPlain(part, length, interleaved ? 2 : 1);
        column += length;
        out += length;
        count -= length;
    }
}

// Goes through the tables even where rows use SSE2, so the same pixel can differ slightly from
// ConvertRowArgb: white is 255 here and 254 there.
void YuvToRgbConverter::SamplePixelArgb(const VideoFrame& frame, int x, int y, uint32_t* out)
{
    *out = kOpaque;
    if (!Holds(frame, x, y, 1))
        return;
    const VideoPlanes& planes = *frame.planes;
    const ptrdiff_t chroma = ptrdiff_t(y / 2) * frame.chromaPitch + x / 2 * (planes.u == planes.v + 1 ? 2 : 1);
    *out = frame.converter->Pixel(planes.y[ptrdiff_t(y) * frame.yPitch + x], planes.u[chroma], planes.v[chroma]);
}

void YuvToRgbConverter::ConvertRow16(const VideoFrame& frame, int x, int y, int count, uint16_t* out, int format)
{
    if (!Holds(frame, x >> 16, y >> 16, count)) {
        std::fill_n(out, std::max(count, 0), 0);
        return;
    }
    // Each colour keeps its upper five bits. With kPixels16, green and red move up by one and
    // green's lowest bit stays 0, so white is 0xFFDF; any other format gives 5-5-5.
    const int greenShift = format == kPixels16 ? 1 : 0;
    for (int i = 0; i < count; i++) {
        uint32_t pixel;
        SamplePixelArgb(frame, (x >> 16) + i, y >> 16, &pixel);
        out[i] = uint16_t(
            (pixel >> 19 & 31) << (10 + greenShift) | (pixel >> 11 & 31) << (5 + greenShift) | (pixel >> 3 & 31));
    }
}

void YuvToRgbConverter::SamplePixel16(const VideoFrame& frame, int x, int y, uint16_t* out, int format)
{
    ConvertRow16(frame, x, y, 1, out, format);
}
