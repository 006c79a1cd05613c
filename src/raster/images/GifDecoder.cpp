/*
 * Reads a GIF front to back and unpacks its LZW codes into 8-bit indices. Bytes are consumed
 * through Take, which alone moves m_position and refuses to pass the end, so truncated files
 * surface as null pointers. ReadHeader leaves the position behind the screen's colours; Decode
 * goes on from there through extensions, the image's place and its own colours, then DecodeCodes
 * draws strings of codes from ReadCode with a GifPen. The bit buffer and m_blockLeft carry over
 * from one code to the next, as codes may straddle bytes and blocks.
 */
#include "raster/images/GifDecoder.h"

#include "runtime/PlayerTrace.h"

#include <cstring>

// Flags of the file's header and of an image's. The lowest 3 bits tell the colours: 2, 4, ... 256.
static constexpr int kHasColorTable = 0x80, kIsInterlaced = 0x40, kColorBits = 7;

// What a block begins with.
static constexpr uint8_t kExtensionBlock = 0x21, kImageBlock = 0x2c;

// Low byte first: 2, 1 gives 2 + 256 = 258. It checks no bounds, so both bytes must come from a
// successful Take.
static int ReadLittle16(const uint8_t* data)
{
    return data[0] | data[1] << 8;
}

const uint8_t* GifDecoder::Take(int count)
{
    // Comparing with what is left, instead of adding to the position, can't overflow. A failed
    // call leaves the position alone.
    if (count > m_size - m_position)
        return nullptr;
    m_position += count;
    return m_data + m_position - count;
}

bool GifDecoder::ReadColorTable(int count, ColorTable& table)
{
    // Taken before the table is cleared, so a truncated file leaves the old colours. The count is
    // a copy and survives clearing the table that it came from.
    const uint8_t* entry = Take(3 * count);
    if (!entry)
        return false;
    ClearColorTable(&table);
    table.count = count;
    for (int i = 0; i < count; i++, entry += 3)
        table.colors[i] = 0xff000000 | uint32_t(entry[0]) << 16 | uint32_t(entry[1]) << 8 | entry[2];
    return true;
}

bool GifDecoder::ReadHeader()
{
    const uint8_t* header = Take(13);
    if (!header || (memcmp(header, "GIF87a", 6) != 0 && memcmp(header, "GIF89a", 6) != 0))
        return false;
    m_width = ReadLittle16(header + 6);
    m_height = ReadLittle16(header + 8);
    const int flags = header[10];
    m_background = header[11];
    // Set even without a table, because Decode derives its index mask from it. Flags of 0 give 2
    // colours, 7 gives 256.
    m_colors.count = 2 << (flags & kColorBits);
    if ((flags & kHasColorTable) && !ReadColorTable(m_colors.count, m_colors))
        return false;
    // Searches on a copy, so that this decoder's position and transparent colour stay as they are
    // and Decode can find the image again.
    return GifDecoder(*this).FindImage(); // a file that ends before it shows nothing
}

bool GifDecoder::ReadExtension()
{
    constexpr int kGraphicControl = 0xf9, kHasTransparentColor = 1;
    const uint8_t* label = Take(1);
    const uint8_t* length = Take(1);
    if (label && length && *label == kGraphicControl) {
        // The control block must have 4 bytes: its flags come first, the index of the transparent
        // colour last.
        const uint8_t* control = *length == 4 ? Take(4) : nullptr;
        if (!control)
            return false;
        if (control[0] & kHasTransparentColor)
            m_transparent = control[3];
        length = Take(1);
    }
    // Skips the blocks that remain, each a length and as many bytes, up to a length of 0. Null
    // means that the file ended first.
    while (length && *length)
        length = Take(*length) ? Take(1) : nullptr;
    return length != nullptr;
}

// Its place, size and flags; null: there is none.
const uint8_t* GifDecoder::FindImage()
{
    const uint8_t* kind = Take(1);
    while (kind && *kind == kExtensionBlock)
        kind = ReadExtension() ? Take(1) : nullptr;
    // Any other kind of block ends the search. After success the position is at the image's own
    // colours or, without them, at its codes.
    return kind && *kind == kImageBlock ? Take(9) : nullptr;
}

bool GifDecoder::Decode(BitmapImage& image)
{
    constexpr int64_t kMostPixels = 1 << 28; // that nobody sees take their time, too
    const uint8_t* const head = FindImage();
    if (!head)
        return false;
    const int flags = head[8];
    const Area area = { ReadLittle16(head), ReadLittle16(head + 2), ReadLittle16(head + 4), ReadLittle16(head + 6),
        (flags & kIsInterlaced) != 0 };
    // In 64 bits, since 65535 * 65535 doesn't fit an int.
    if (int64_t(area.width) * area.height > kMostPixels)
        return false;
    // Replaces the screen's colours, and their count with them.
    if ((flags & kHasColorTable) && !ReadColorTable(2 << (flags & kColorBits), m_colors))
        return false;
    if (!image.pixels) {
        // Must happen before Init gets the table. A bitmap that the caller brings skips all this
        // and keeps its own colours.
        if (m_transparent >= 0)
            m_colors.colors[m_transparent] = 0;
        if (!image.Init(kBitmap8, m_width, m_height, &m_colors))
            return false;
        image.hasAlpha = m_transparent >= 0;
    }
    // Also guards the memset below, which writes m_width bytes in m_height rows.
    if (image.format != kBitmap8 || image.width < m_width || image.height < m_height)
        return false;
    // The image may cover only part of the screen, or end early; the rest shows the background.
    for (int y = 0; y < m_height; y++)
        memset(image.pixels + ptrdiff_t(y) * image.rowBytes, m_background, size_t(m_width));
    // The count is a power of two, so the mask keeps indices inside the table: with 4 colours, 7
    // becomes 3.
    const bool done = DecodeCodes(image, area, m_colors.count - 1);
    if (!done)
        TraceAssert();
    return done;
}

int GifDecoder::ReadCode(int bits)
{
    // The first bits of a code are the lowest. With 3 bits, 0x0c yields 4, then 1, and leaves two
    // zero bits for the next code. At most 11 bits wait here, so 8 more fit easily.
    while (m_bitCount < bits) {
        if (m_blockLeft == 0) {
            const uint8_t* length = Take(1);
            if (!length)
                return kDamaged;
            if (*length == 0)
                return kEndOfData;
            m_blockLeft = *length;
        }
        const uint8_t* byte = Take(1);
        if (!byte)
            return kDamaged;
        m_blockLeft--;
        m_bits |= uint32_t(*byte) << m_bitCount;
        m_bitCount += 8;
    }
    const int code = int(m_bits & ((1u << bits) - 1));
    m_bits >>= bits;
    m_bitCount -= bits;
    return code;
}

namespace {

// Puts the pixels of an image, which come in order, where they belong on the screen.
class GifPen {
public:
    GifPen(BitmapImage& image, int left, int top, int width, int height, bool interlaced)
        : m_image(image)
        , m_left(left)
        , m_top(top)
        , m_width(width)
        , m_height(height)
        , m_pass(interlaced ? 0 : 4)
    {
    }

    void Put(uint8_t index)
    {
        const int x = m_left + m_column;
        const int y = m_top + m_row;
        // Clips what leaves the bitmap but still counts it, or the following pixels would shift.
        // Positions are never negative.
        if (m_row < m_height && x < m_image.width && y < m_image.height)
            m_image.pixels[ptrdiff_t(y) * m_image.rowBytes + x] = index;
        if (++m_column >= m_width)
            NextRow();
    }
    bool IsDone() const { return m_row >= m_height; }

private:
    void NextRow()
    {
        static constexpr int kFirst[] = { 0, 4, 2, 1 };
        static constexpr int kStep[] = { 8, 8, 4, 2, 1 };
        m_column = 0;
        // The rest of a string may still arrive after the last row.
        if (m_row >= m_height)
            return;
        m_row += kStep[m_pass];
        // Goes through the passes, skipping those without rows. With 5 rows the order is 0, 4, 2,
        // 1, 3.
        while (m_row >= m_height && m_pass < 3)
            m_row = kFirst[++m_pass];
    }

    BitmapImage& m_image;
    int m_left, m_top, m_width, m_height;
    int m_pass; // of an interlaced image; 4: not interlaced
    int m_column = 0;
    int m_row = 0;
};

} // namespace

bool GifDecoder::DecodeCodes(BitmapImage& image, const Area& area, int indexMask)
{
    constexpr int kLongestCode = 12, kMaxCodes = 1 << kLongestCode;
    const uint8_t* first = Take(1);
    // More than 8 bits wouldn't fit the bytes of suffix and string.
    if (!first || *first < 1 || *first > 8)
        return false;
    // With 2 bits, 0 to 3 are colours, 4 clears, 5 ends, strings start at 6 and codes at 3 bits.
    const int clear = 1 << *first;
    const int end = clear + 1;
    int next = clear + 2;
    int bits = *first + 1;
    int previous = 0;
    uint8_t root = 0; // the first byte of the string before
    uint16_t prefix[kMaxCodes] = {};
    uint8_t suffix[kMaxCodes] = {};
    uint8_t string[kMaxCodes + 1]; // backwards
    GifPen pen(image, area.left, area.top, area.width, area.height, area.interlaced);

    for (int code; (code = ReadCode(bits)) != kEndOfData;) {
        if (code == kDamaged)
            return false;
        if (code == end) {
            // Reads to the closing empty block, so a file cut off in between still counts as
            // damaged.
            while (code >= 0)
                code = ReadCode(bits);
            return code == kEndOfData;
        }
        if (code == clear) {
            bits = *first + 1;
            next = clear + 2;
            // Marks that no string came before, so the next code adds no entry.
            previous = clear;
            continue;
        }
        int length = 0;
        int walk = code;
        // A code that isn't in the table yet means the previous string followed by its own first
        // byte.
        if (code >= next) {
            string[length++] = root;
            walk = previous;
        }
        // Damaged data may hold strings that lead back to themselves.
        for (; walk >= clear + 2; walk = prefix[walk]) {
            // Leaves room for the root, which takes the one place beyond kMaxCodes.
            if (length >= kMaxCodes)
                return false;
            string[length++] = suffix[walk];
        }
        string[length++] = root = uint8_t(walk);
        // Each new entry is the previous string plus the first byte of this one: after 1 and 0,
        // entry 6 is 1, 0. A full table stays as it is until a clear.
        if (previous != clear && next < kMaxCodes) {
            prefix[next] = uint16_t(previous);
            suffix[next++] = root;
            // Once entry 7 is in, next is 8 and codes take 4 bits.
            if (next >= 1 << bits && bits < kLongestCode)
                bits++;
        }
        previous = code;
        while (length > 0)
            pen.Put(uint8_t(string[--length] & indexMask));
        if (pen.IsDone())
            return true; // a few more bytes could stand for billions of pixels
    }
    return true;
}
