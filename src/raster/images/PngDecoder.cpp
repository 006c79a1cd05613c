/*
 * Decodes a PNG file in memory to premultiplied 32-bit pixels. ReadHeader checks the header,
 * learns whether there is alpha and leaves m_position behind IHDR, where ReadChunks starts. Decode
 * then inflates and paints a few rows at a time, or inflates all the data before it makes a pixel.
 * Both ways take palette, transparency and gamma from ReadChunks, and each row through
 * UndoPngFilter, ConvertRow and FinishRow. Decoding doesn't put m_position back, so ReadHeader
 * must come before each Decode.
 */
#include "raster/images/PngDecoder.h"

#include "memory/FixedSizeHeap.h"
#include "raster/BitmapImage.h"
#include "raster/RasterPlayer.h"
#include "raster/images/PngFilters.h"
#include "runtime/PaintBreak.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <zlib.h>

namespace {

enum ColorType { kGrey = 0, kRgb = 2, kIndexed = 3, kGreyAlpha = 4, kRgba = 6 };

// Gives the type as ReadBig32 finds it in the file, so "IDAT" is 0x49444154. The array of five
// admits just four letters and the closing zero.
constexpr uint32_t ChunkType(const char (&name)[5])
{
    return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 | uint32_t(name[3]);
}

uint32_t ReadBig32(const uint8_t* data)
{
    return uint32_t(data[0]) << 24 | uint32_t(data[1]) << 16 | uint32_t(data[2]) << 8 | data[3];
}

// Which pixels a pass holds; the first row: all.
constexpr struct {
    // Row 2, for example, holds the pixels 4, 12, 20 and so on of the rows 0, 8, 16 and so on.
    int stepX, stepY, x, y;
} kPasses[] = { { 1, 1, 0, 0 }, { 8, 8, 0, 0 }, { 8, 8, 4, 0 }, { 4, 8, 0, 4 }, { 4, 4, 2, 0 }, { 2, 4, 0, 2 },
    { 2, 2, 1, 0 }, { 1, 2, 0, 1 } };

} // namespace

// Moves m_position to the data of the next chunk and returns its length; the caller must add
// length + 4 to get over data and sum. The result is -1 at IEND, at the end, and for a chunk that
// is cut or has a wrong sum, so callers can't tell these apart.
int PngDecoder::NextChunk(uint32_t& type)
{
    constexpr int kHead = 8, kCheck = 4;
    if (m_size - m_position <= kHead + kCheck)
        return -1;
    const uint8_t* head = m_data + m_position;
    const uint32_t length = ReadBig32(head);
    type = ReadBig32(head + 4);
    // A chunk counts only if something follows its sum. The test also bounds length, so that the
    // sum can be read below and the cast to int holds.
    if (length >= uint32_t(m_size - m_position - kHead - kCheck))
        return -1;
    m_position += kHead;
    if (crc32(0, head + 4, length + 4) != ReadBig32(head + kHead + length)) {
        PlayerTrace("Corrupted PNG. Stopping decode\n");
        return -1;
    }
    return type == ChunkType("IEND") ? -1 : int(length);
}

bool PngDecoder::ReadHeader()
{
    static constexpr uint8_t kSignature[] = { 0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n' };
    if (m_size < int(sizeof kSignature) || memcmp(m_data, kSignature, sizeof kSignature) != 0)
        return false;
    m_position = sizeof kSignature;
    uint32_t type;
    if (NextChunk(type) != 13 || type != ChunkType("IHDR"))
        return false;
    const uint8_t* header = m_data + m_position;
    // A size of 2^31 or more turns negative here and is refused below.
    m_width = int(ReadBig32(header));
    m_height = int(ReadBig32(header + 4));
    m_depth = header[8];
    m_colorType = header[9];
    m_interlaced = header[12] == 1;
    if (m_width <= 0 || m_height <= 0 || !IsValidBitmapSize(m_width, m_height, m_swfVersion) || !CheckColorType()
        || header[10] != 0 || header[11] != 0 || header[12] > 1)
        return false;
    m_hasAlpha = m_colorType == kGreyAlpha || m_colorType == kRgba;
    const int behindHeader = m_position += 13 + 4;
    // The quick search comes first because the walk below computes the sum of each chunk it
    // passes, which is wasted when there is no tRNS.
    if (MayFindChunk(ChunkType("tRNS"), false)) {
        for (int length; !m_hasAlpha && (length = NextChunk(type)) >= 0; m_position += length + 4)
            m_hasAlpha |= type == ChunkType("tRNS");
    }
    m_position = behindHeader;
    int length;
    while ((length = NextChunk(type)) >= 0 && type != ChunkType("IDAT"))
        m_position += length + 4;
    // ReadChunks must also see the chunks before the first IDAT.
    m_position = behindHeader;
    return length >= 0; // a file that ends before its pixels shows nothing
}

// Without checking any: to learn what the rest of the file may bring.
bool PngDecoder::MayFindChunk(uint32_t wanted, bool behindData) const
{
    // With behindData, a chunk counts only once an IDAT has been passed.
    bool isBehind = !behindData;
    int64_t position = m_position;
    while (position + 8 <= m_size) {
        const uint32_t type = ReadBig32(m_data + position + 4);
        if (type == wanted && isBehind)
            return true;
        isBehind |= type == ChunkType("IDAT");
        // The length is unchecked and may be close to 2^32, hence the 64-bit position. The 12
        // bytes are length, type and sum.
        position += int64_t(ReadBig32(m_data + position)) + 12;
    }
    return false;
}

bool PngDecoder::CheckColorType()
{
    switch (m_colorType) {
    case kGrey:
        return m_depth == 1 || m_depth == 2 || m_depth == 4 || m_depth == 8 || m_depth == 16;
    case kIndexed:
        return m_depth == 1 || m_depth == 2 || m_depth == 4 || m_depth == 8;
    case kRgb:
    case kGreyAlpha:
    case kRgba:
        return m_depth == 8 || m_depth == 16;
    default:
        return false;
    }
}

// Counts the bits of a whole pixel: 64 for kRgba at depth 16, 1 for kGrey at depth 1.
int PngDecoder::SampleBits() const
{
    const int samples = m_colorType == kRgb ? 3 : m_colorType == kGreyAlpha ? 2 : m_colorType == kRgba ? 4 : 1;
    return samples * m_depth;
}

// The row size includes the filter byte in front: 10 pixels of 24 bits take 31 bytes. A pass
// without columns has no rows either, as the data holds nothing for it: with a width of 4, pass 2
// has (4 + 8 - 4 - 1) / 8 = 0 columns.
PngDecoder::Pass PngDecoder::GetPass(int pass) const
{
    const auto& grid = kPasses[pass];
    const int columns = int((int64_t(m_width) + grid.stepX - grid.x - 1) / grid.stepX);
    const int rows = int((int64_t(m_height) + grid.stepY - grid.y - 1) / grid.stepY);
    return { (int64_t(columns) * SampleBits() + 7) / 8 + 1, columns > 0 ? rows : 0, columns };
}

// ---- Chunks

bool PngDecoder::ReadPalette(int length)
{
    if (length % 3 || length > 768)
        return false;
    // Each entry is read as four bytes and the fourth is shifted out. For the last entry that byte
    // belongs to the sum, which NextChunk has found to be there. Entries beyond the chunk become
    // transparent.
    const uint8_t* entry = m_data + m_position;
    for (int i = 0; i < 256; i++, entry += 3)
        m_palette[i] = i < length / 3 ? 0xff000000 | ReadBig32(entry) >> 8 : 0;
    m_hasPalette = true;
    return true;
}

// Spreads a sample over the full range: 3 at depth 2 gives 3 * 0x55 = 255, and 15 at depth 4 gives
// 15 * 0x11 = 255.
uint8_t PngDecoder::ScaleGrey(int sample) const
{
    switch (m_depth) {
    case 1:
        return sample & 1 ? 255 : 0;
    case 2:
        return uint8_t((sample & 3) * 0x55);
    case 4:
        return uint8_t((sample & 15) * 0x11);
    case 16:
        return uint8_t(sample >> 8);
    default:
        return uint8_t(sample);
    }
}

bool PngDecoder::ReadTransparency(int length)
{
    const uint8_t* data = m_data + m_position;
    m_hasAlpha = true;
    if (m_colorType == kIndexed) {
        for (int i = 0; i < length && i < 256; i++)
            m_palette[i] = (m_palette[i] & 0xffffff) | uint32_t(data[i]) << 24;
        return length <= 256;
    }
    if (m_colorType == kGrey) {
        if (length != 2)
            return false;
        // The alpha bits keep a black key apart from 0, which means no key. ScaleGrey gives the
        // same form as in ConvertRow, so FinishRow can compare whole pixels.
        m_colorKey = 0xff000000 | ScaleGrey(data[0] << 8 | data[1]) * 0x10101u;
    } else if (m_colorType == kRgb) {
        if (length != 6)
            return false;
        // Key samples take two bytes each: at depth 8 the value is in the low one, at depth 16 the
        // high one is used, as in ConvertRow.
        data += m_depth == 8 ? 1 : 0;
        m_colorKey = 0xff000000 | uint32_t(data[0]) << 16 | uint32_t(data[2]) << 8 | data[4];
    }
    return true;
}

bool PngDecoder::ReadGamma(int length)
{
    if (length != 4)
        return false;
    const bool exact = m_swfVersion >= 13;
    // The file states its gamma times 100000. A value of 100000 gives the exponent 1 / 2.2, which
    // from version 13 on turns 128 into 186.
    double exponent = 1 / (ReadBig32(m_data + m_position) / 100000.0 * 2.2);
    if (exact && std::fabs(exponent - 1) < 0.05)
        exponent = 1;
    for (int i = 0; i < 256; i++)
        m_gamma[i] = uint8_t(std::pow(i / (exact ? 255.0 : 256.0), exponent) * 255);
    // A gamma of 0 makes the exponent infinite, and below version 13 the whole table then becomes
    // 0. Such a table is not used.
    m_hasGamma = m_gamma[255] != 0;
    return true;
}

// What the packed data becomes: all rows at once, or a few at a time on their way into the
// image, so that they stay in the cache.
struct PngDecoder::Rows {
    uint8_t* buffer;  // in parts: begins with the last row of the part before
    int64_t size;     // that is filled at once
    int partRows = 0; // 0: all
    int nextRow = 0;  // of the image
    BitmapImage* image = nullptr;
};

// Inflates the IDAT chunks as one stream, whose state lives on from chunk to chunk, and reads the
// colour chunks between them. When NextChunk gives -1 the loop ends with done still true, so a
// damaged or cut file shows what came before.
bool PngDecoder::ReadChunks(Rows& rows, bool& hasData)
{
    z_stream stream = {};
    if (inflateInit(&stream) != Z_OK)
        return false;
    // In parts, the first row of the buffer is kept for the row above, so the data starts one row
    // later.
    stream.next_out = rows.buffer + (rows.partRows > 0 ? GetPass(0).rowBytes : 0);
    stream.avail_out = uInt(rows.size);
    bool done = true;
    uint32_t type;
    for (int length; done && (length = NextChunk(type)) >= 0; m_position += length + 4) {
        if (type == ChunkType("IDAT")) {
            // In parts, rows are painted while they are read, so the image must be there by the
            // first IDAT. Otherwise DecodeAtOnce prepares it afterwards.
            done = hasData || rows.partRows == 0 || PrepareImage(*rows.image);
            hasData = true;
            stream.next_in = const_cast<uint8_t*>(m_data + m_position);
            stream.avail_in = uInt(length);
            // What has been read may give more rows than there is room for.
            for (bool isFirst = true; done && length > 0; isFirst = false) {
                const int result = inflate(&stream, Z_SYNC_FLUSH);
                // After a refill this means only that the chunk had nothing more to give. On the
                // first call it counts as a failure.
                if (result == Z_BUF_ERROR && !isFirst)
                    break;
                done = (result == Z_OK || result == Z_STREAM_END) && !PaintBreak::IsDueHere();
                // Room left in the buffer means that the input is used up. A full buffer is
                // painted and filled again, until PaintPart reports that no rows are wanted.
                if (!done || result == Z_STREAM_END || stream.avail_out > 0 || !PaintPart(rows))
                    break;
                stream.next_out = rows.buffer + GetPass(0).rowBytes;
                stream.avail_out = uInt(rows.size);
            }
        } else if (type == ChunkType("PLTE")) {
            done = ReadPalette(length);
        } else if (type == ChunkType("tRNS")) {
            done = ReadTransparency(length);
        } else if (type == ChunkType("gAMA")) {
            done = ReadGamma(length);
        }
    }
    // What the data doesn't reach is 0.
    if (done && hasData && rows.partRows > 0) {
        // The first round also paints the part that was only partly filled. A row of zeros has
        // filter type 0, which leaves its samples as they are.
        do {
            std::fill_n(stream.next_out, stream.avail_out, uint8_t(0));
            stream.next_out = rows.buffer + GetPass(0).rowBytes;
            stream.avail_out = uInt(rows.size);
        } while (PaintPart(rows));
    }
    inflateEnd(&stream);
    return done;
}

// ---- Pixels

void PngDecoder::ConvertRow(const uint8_t* in, int count, uint32_t* out) const
{
    const int size = m_depth == 16 ? 2 : 1; // of 16 bits the high ones count, which come first
    switch (m_colorType) {
    case kRgb:
        for (int i = 0; i < count; i++, in += 3 * size)
            out[i] = 0xff000000 | uint32_t(in[0]) << 16 | uint32_t(in[size]) << 8 | in[2 * size];
        return;
    case kRgba:
        if (size == 1)
            return ConvertRgbaRow(in, out, count);
        for (int i = 0; i < count; i++, in += 4 * size)
            out[i] = uint32_t(in[3 * size]) << 24 | uint32_t(in[0]) << 16 | uint32_t(in[size]) << 8 | in[2 * size];
        return;
    case kGreyAlpha:
        for (int i = 0; i < count; i++, in += 2 * size)
            out[i] = uint32_t(in[size]) << 24 | in[0] * 0x10101u;
        return;
    }
    if (m_depth == 16) {
        for (int i = 0; i < count; i++)
            out[i] = 0xff000000 | in[2 * i] * 0x10101u;
        return;
    }
    const int mask = (1 << m_depth) - 1;
    for (int i = 0; i < count; i++) {
        const int64_t bit = int64_t(i) * m_depth;
        // The first pixel is in the highest bits. At depth 2, pixel 5 starts at bit 10, so byte 1
        // is shifted by 8 - 2 - 2 = 4 and masked with 3.
        const int sample = in[bit >> 3] >> (8 - m_depth - int(bit & 7)) & mask;
        out[i] = m_colorType == kIndexed ? m_palette[sample] : 0xff000000 | ScaleGrey(sample) * 0x10101u;
    }
}

// Makes a row transparent where it has the key's colour, corrects and premultiplies it.
void PngDecoder::FinishRow(uint32_t* pixels, int count) const
{
    // The order matters: the key is compared with uncorrected colours, and gamma must come before
    // premultiplying.
    for (int i = 0; (m_hasGamma || m_colorKey) && i < count; i++) {
        const uint32_t pixel = pixels[i];
        if (m_colorKey && (pixel | 0xff000000) == m_colorKey)
            pixels[i] = 0;
        else if (m_hasGamma)
            pixels[i] = (pixel & 0xff000000) | uint32_t(m_gamma[pixel >> 16 & 255]) << 16
                | uint32_t(m_gamma[pixel >> 8 & 255]) << 8 | m_gamma[pixel & 255];
    }
    if (m_hasAlpha)
        PremultiplyPngRow(pixels, count);
}

void PngDecoder::PaintPass(uint8_t* rows, int number, BitmapImage& image, uint32_t* line)
{
    const Pass pass = GetPass(number);
    const auto& grid = kPasses[number];
    // Filters don't reach over passes, so the first row of each has none above it. Rows are
    // unfiltered in place, and each then serves the next.
    const uint8_t* up = nullptr;
    for (int row = 0; row < pass.rows; row++, rows += pass.rowBytes) {
        UndoPngFilter(rows[0], rows + 1, up, pass.rowBytes - 1, std::max(SampleBits() / 8, 1));
        up = rows + 1;
        const ptrdiff_t y = ptrdiff_t(row) * grid.stepY + grid.y;
        uint32_t* const target = reinterpret_cast<uint32_t*>(image.pixels + y * image.rowBytes);
        uint32_t* const out = number == 0 ? target : line;
        ConvertRow(up, pass.columns, out);
        FinishRow(out, pass.columns);
        // Spreads the packed pixels of a pass over the image: pixel 1 of pass 2 goes to column 1 *
        // 8 + 4 = 12.
        for (int i = 0; number != 0 && i < pass.columns; i++)
            target[i * grid.stepX + grid.x] = line[i];
    }
}

// False when the image is complete.
bool PngDecoder::PaintPart(Rows& rows)
{
    if (rows.partRows == 0 || rows.nextRow >= m_height)
        return false;
    const int64_t rowBytes = GetPass(0).rowBytes;
    for (int i = 0; i < rows.partRows && rows.nextRow < m_height; i++, rows.nextRow++) {
        uint8_t* const row = rows.buffer + (i + 1) * rowBytes;
        // For the first row of a later part, this is the row carried over at the front of the
        // buffer.
        const uint8_t* up = rows.nextRow > 0 ? row - rowBytes + 1 : nullptr;
        UndoPngFilter(row[0], row + 1, up, rowBytes - 1, std::max(SampleBits() / 8, 1));
        uint32_t* const out
            = reinterpret_cast<uint32_t*>(rows.image->pixels + ptrdiff_t(rows.nextRow) * rows.image->rowBytes);
        ConvertRow(row + 1, m_width, out);
        FinishRow(out, m_width);
    }
    // The next part needs the last row, already unfiltered, as its row above. After the final part
    // the copy is unused but stays within the buffer.
    std::copy_n(rows.buffer + rows.partRows * rowBytes, rowBytes, rows.buffer);
    return rows.nextRow < m_height;
}

bool PngDecoder::PrepareImage(BitmapImage& image)
{
    if (m_colorType == kIndexed && !m_hasPalette)
        return false;
    // Existing pixels are reused, and may belong to a larger image, but not to a smaller one or
    // another format.
    if (!image.pixels && !image.Init(kBitmap32, m_width, m_height))
        return false;
    image.hasAlpha |= m_hasAlpha;
    return image.format == kBitmap32 && image.width >= m_width && image.height >= m_height;
}

bool PngDecoder::Decode(BitmapImage& image)
{
    // Colours that come behind the pixels change them all.
    const bool inParts = !m_interlaced && !MayFindChunk(ChunkType("PLTE"), true)
        && !MayFindChunk(ChunkType("tRNS"), true) && !MayFindChunk(ChunkType("gAMA"), true);
    return inParts ? DecodeInParts(image) : DecodeAtOnce(image);
}

bool PngDecoder::DecodeInParts(BitmapImage& image)
{
    constexpr int64_t kPartBytes = 65536;
    const int64_t rowBytes = GetPass(0).rowBytes;
    if (rowBytes * m_height > INT32_MAX)
        return false;
    Rows rows = {};
    // Rows of 4001 bytes give 65536 / 4001 = 16 to a part, and longer ones than 65536 still give
    // 1. ReadHeader ensures the height of at least 1 that clamp needs.
    rows.partRows = int(std::clamp<int64_t>(kPartBytes / rowBytes, 1, m_height));
    rows.size = rows.partRows * rowBytes;
    rows.image = &image;
    rows.buffer = static_cast<uint8_t*>(FixedAlloc(size_t(rows.size + rowBytes), kZeroFill | kMayFail));
    const bool hadPixels = image.pixels;
    bool hasData = false;
    const bool done = rows.buffer && ReadChunks(rows, hasData);
    FixedFree(rows.buffer);
    // A half-painted image is dropped only if its pixels were made here; those the caller brought
    // stay.
    if (!done && !hadPixels)
        image.PurgeBits(false);
    return done;
}

bool PngDecoder::DecodeAtOnce(BitmapImage& image)
{
    const int firstPass = m_interlaced ? 1 : 0;
    const int lastPass = m_interlaced ? 7 : 0;
    Rows rows = {};
    // The passes lie one behind the other in the data, so one buffer takes them all, and zero fill
    // stands in for data that is missing.
    for (int pass = firstPass; pass <= lastPass; pass++)
        rows.size += GetPass(pass).rowBytes * GetPass(pass).rows;
    if (rows.size <= 0 || rows.size > INT32_MAX)
        return false;
    rows.buffer = static_cast<uint8_t*>(FixedAlloc(size_t(rows.size), kZeroFill | kMayFail));
    uint32_t* const line = static_cast<uint32_t*>(FixedAlloc(size_t(m_width) * 4, kMayFail));
    bool hasData = false;
    bool done = rows.buffer && line && ReadChunks(rows, hasData);
    // The image is prepared only now, after all chunks, so that a palette or transparency behind
    // the pixels still counts.
    if (done && hasData) {
        done = PrepareImage(image);
        uint8_t* next = rows.buffer;
        for (int pass = firstPass; done && pass <= lastPass; pass++) {
            PaintPass(next, pass, image, line);
            next += GetPass(pass).rowBytes * GetPass(pass).rows;
        }
    }
    FixedFree(line);
    FixedFree(rows.buffer);
    return done;
}
