/*
 * Describes the pixel formats and converts single pixels and compressed blocks between stored bits
 * and plain colours. ReadPixel and WritePixel first search two tables of channel layouts, unsigned
 * and signed, and treat the formats found in neither in a switch. Palette formats are looked up in
 * the one shared CurrentPalette, so it has to be filled before such pixels are read. DecodeBlock
 * turns a block of four by four pixels into 32-bit colours, with one helper for colours and one
 * for single values. Stored numbers are taken with their lowest byte first.
 */
#include "swgen3d/PixelFormat.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <iterator>

struct FormatFacts {
    uint8_t bytes;
    uint8_t internal;
};

// The PixelFormat value is the index, so the rows have to keep the order of the enum. The
// assertion below notices a missing row, but not two that are swapped. Compressed formats have 0
// bytes because their size is counted by the block, in BlockBytes.
static constexpr FormatFacts kFormats[] = {
    { 0, 0 },
    { 1, kA8 },
    { 1, kX8R8G8B8 }, // R3G3B2
    { 2, kA8R8G8B8 },
    { 2, kX8R8G8B8 }, // X4R4G4B4
    { 2, kA8R8G8B8 },
    { 0, 0 },
    { 2, kX8R8G8B8 }, // R5G6B5
    { 3, kX8R8G8B8 },
    { 4, kX8R8G8B8 },
    { 4, kA8R8G8B8 },
    { 4, kX8R8G8B8 }, // X8B8G8R8
    { 4, kA8R8G8B8 },
    { 2, kX8R8G8B8 }, // X1R5G5B5
    { 2, kA8R8G8B8 },
    { 4, kG16R16 },
    { 4, kA16B16G16R16 }, // A2R10G10B10
    { 4, kA16B16G16R16 },
    { 8, kA16B16G16R16 },
    { 1, kA8R8G8B8 }, // P8
    { 2, kA8R8G8B8 },
    { 0, kA8R8G8B8 }, // blocks
    { 0, kA8R8G8B8 },
    { 0, kA8R8G8B8 },
    { 0, kX8R8G8B8 },
    { 0, kX8R8G8B8 },
    { 2, kR32F }, // half floats
    { 4, kG32R32F },
    { 8, kA32B32G32R32F },
    { 4, kR32F },
    { 8, kG32R32F },
    { 16, kA32B32G32R32F },
    { 2, kV8U8 },
    { 2, kX8L8V8U8 }, // L6V5U5
    { 4, kQ8W8V8U8 },
    { 4, kX8L8V8U8 },
    { 4, kQ16W16V16U16 }, // A2W10V10U10
    { 4, kV16U16 },
    { 8, kQ16W16V16U16 },
    { 1, kL8 },
    { 1, kA8L8 }, // A4L4
    { 2, kL16 },
    { 2, kA8L8 },
    { 2, kFloatDepth }, // depth
    { 4, kFloatDepth },
    { 4, kFloatDepth },
    { 4, kFloatDepth },
    { 4, kFloatDepth },
    { 4, kFloatDepth },
    { 4, kComplementaryDepth },
    { 1, kStencil8 },
};
static_assert(std::size(kFormats) == kFormatCount);

int BytesPerPixel(PixelFormat format)
{
    return kFormats[format].bytes;
}

PixelFormat InternalFormat(PixelFormat format, bool isDepthComplementary)
{
    const auto internal = PixelFormat(kFormats[format].internal);
    // The flag only matters for formats that the table sends to kFloatDepth. A caller that names
    // kFloatDepth itself gets it back, whatever the flag says.
    return internal == kFloatDepth && format != kFloatDepth && isDepthComplementary ? kComplementaryDepth : internal;
}

int BlockBytes(PixelFormat format)
{
    // Formats without blocks get 16 too, so the answer means something only where IsBlockFormat
    // holds.
    return format == kDxt1 || format == kBlockOne ? 8 : 16;
}

bool IsSrgbWriteFormat(PixelFormat format)
{
    // This range and the one in IsSrgbReadFormat rest on the order of the enum: a format inserted
    // between the two ends would be accepted as well.
    return format == kR5G6B5 || (format >= kX8R8G8B8 && format <= kA8B8G8R8);
}

bool IsSrgbReadFormat(PixelFormat format)
{
    return format == kA4R4G4B4 || (format >= kR5G6B5 && format <= kA1R5G5B5) || IsBlockFormat(format);
}

SurfacePalette& CurrentPalette()
{
    // The reference is writable and shared by all callers: a change shows in the next ReadPixel of
    // kP8 or kA8P8.
    static SurfacePalette palette;
    return palette;
}

// ---- half floats

uint16_t FloatToHalf(float value)
{
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const auto sign = uint16_t(bits >> 16 & 0x8000);
    const uint32_t magnitude = bits & 0x7fffffff;
    // The highest exponent is used for ordinary numbers here, so 0x7fff means 131008 and there is
    // no infinity. 131040 is the middle between that and the next step, where rounding would carry
    // into the sign bit. Infinity and not a number also compare as larger and end at 0x7fff with
    // their sign.
    if (magnitude >= std::bit_cast<uint32_t>(131040.0f))
        return sign | 0x7fff;
    // Below the smallest normal half the result counts steps of 2 to the power of -24. Rounding up
    // to 1024 is fine, as 0x400 is just that smallest normal number.
    if (magnitude < std::bit_cast<uint32_t>(0x1p-14f)) {
        // The current rounding takes the middle to the even neighbour.
        return uint16_t(sign | uint32_t(std::lrint(std::bit_cast<float>(magnitude) * 0x1p24f)));
    }
    // The exponent bias goes from 127 to 15, a difference of 112: 1.0f, 0x3f800000, becomes
    // 0x07800000 and, shifted by 13, 0x3c00.
    const uint32_t rebiased = magnitude - (112u << 23);
    // Adding the lowest kept bit to 0xfff sends a middle to the even neighbour: 0x07801000 gives
    // 0x3c00, but 0x07803000 gives 0x3c02. A carry out of the fraction raises the exponent, as it
    // should. The shift binds tighter than the or, so the sign stays in place.
    return uint16_t(sign | (rebiased + 0xfff + (rebiased >> 13 & 1)) >> 13);
}

float HalfToFloat(uint16_t half)
{
    // Exponent 31 gets no special case, which matches FloatToHalf: 0x7fff gives 131008. With
    // exponent 0 there is no hidden leading bit, so the fraction is scaled directly.
    const float magnitude = half & 0x7c00 ? std::bit_cast<float>(((half & 0x7fffu) << 13) + (112u << 23))
                                          : float(half & 0x3ff) * 0x1p-24f;
    return half & 0x8000 ? -magnitude : magnitude;
}

// The index is the raw 16 bits of a half, sign included. The 256 KiB are filled on the first call
// and stay valid until the program ends.
const float* HalfFloatTable()
{
    static const struct Table {
        Table()
        {
            for (int i = 0; i < 65536; i++)
                values[i] = HalfToFloat(uint16_t(i));
        }
        float values[65536];
    } table;
    return table.values;
}

// ---- single pixels

struct Channel {
    int8_t shift;
    int8_t bits; // 0: reads as 1
};

// Formats of unsigned channels in up to 64 bits.
struct UnsignedFormat {
    PixelFormat format;
    Channel channels[4]; // red, green, blue, alpha
};

// An empty channel, {}, has 0 bits: it reads as 1 and is skipped in writing. Channels of one
// format must not overlap, because WritePixel joins them with or.
static constexpr UnsignedFormat kUnsignedFormats[] = {
    { kR3G3B2, { { 5, 3 }, { 2, 3 }, { 0, 2 }, {} } },
    { kA8R3G3B2, { { 5, 3 }, { 2, 3 }, { 0, 2 }, { 8, 8 } } },
    { kX4R4G4B4, { { 8, 4 }, { 4, 4 }, { 0, 4 }, {} } },
    { kA4R4G4B4, { { 8, 4 }, { 4, 4 }, { 0, 4 }, { 12, 4 } } },
    { kR5G6B5, { { 11, 5 }, { 5, 6 }, { 0, 5 }, {} } },
    { kR8G8B8, { { 16, 8 }, { 8, 8 }, { 0, 8 }, {} } },
    { kX8R8G8B8, { { 16, 8 }, { 8, 8 }, { 0, 8 }, {} } },
    { kA8R8G8B8, { { 16, 8 }, { 8, 8 }, { 0, 8 }, { 24, 8 } } },
    { kX8B8G8R8, { { 0, 8 }, { 8, 8 }, { 16, 8 }, {} } },
    { kA8B8G8R8, { { 0, 8 }, { 8, 8 }, { 16, 8 }, { 24, 8 } } },
    { kX1R5G5B5, { { 10, 5 }, { 5, 5 }, { 0, 5 }, {} } },
    { kA1R5G5B5, { { 10, 5 }, { 5, 5 }, { 0, 5 }, { 15, 1 } } },
    { kG16R16, { { 0, 16 }, { 16, 16 }, {}, {} } },
    { kA2R10G10B10, { { 20, 10 }, { 10, 10 }, { 0, 10 }, { 30, 2 } } },
    { kA2B10G10R10, { { 0, 10 }, { 10, 10 }, { 20, 10 }, { 30, 2 } } },
    { kA16B16G16R16, { { 0, 16 }, { 16, 16 }, { 32, 16 }, { 48, 16 } } },
    { kStencil8, { { 0, 8 }, {}, {}, {} } },
};

// Signed channels; of L6V5U5 and its kin the third is unsigned, of A2W10V10U10 the fourth.
struct SignedFormat {
    PixelFormat format;
    Channel channels[4];
    // An index into channels, or -1 if all of them are signed.
    int8_t unsignedChannel;
};

static constexpr SignedFormat kSignedFormats[] = {
    { kV8U8, { { 0, 8 }, { 8, 8 }, {}, {} }, -1 },
    { kL6V5U5, { { 0, 5 }, { 5, 5 }, { 10, 6 }, {} }, 2 },
    { kQ8W8V8U8, { { 0, 8 }, { 8, 8 }, { 16, 8 }, { 24, 8 } }, -1 },
    { kX8L8V8U8, { { 0, 8 }, { 8, 8 }, { 16, 8 }, {} }, 2 },
    { kA2W10V10U10, { { 0, 10 }, { 10, 10 }, { 20, 10 }, { 30, 2 } }, 3 },
    { kV16U16, { { 0, 16 }, { 16, 16 }, {}, {} }, -1 },
    { kQ16W16V16U16, { { 0, 16 }, { 16, 16 }, { 32, 16 }, { 48, 16 } }, -1 },
};

// Returns null for a format that is not in the table, which tells the callers to try the next
// kind.
template <class Format, size_t count>
static const Format* FindFormat(const Format (&formats)[count], PixelFormat format)
{
    const Format* const found
        = std::find_if(formats, formats + count, [=](const Format& entry) { return entry.format == format; });
    return found != formats + count ? found : nullptr;
}

static int FloatChannels(PixelFormat format)
{
    // Everything not named gets 4, so ask only for the float formats.
    return format == kR16F || format == kR32F ? 1 : format == kG16R16F || format == kG32R32F ? 2 : 4;
}

static float Unsigned(uint64_t pixel, Channel channel)
{
    const uint64_t maximum = (uint64_t(1) << channel.bits) - 1;
    // The test for bits also keeps an empty channel from dividing 0 by 0. Five bits of 31 give
    // exactly 1.
    return channel.bits ? float(pixel >> channel.shift & maximum) / float(maximum) : 1.0f;
}

static float Signed(uint64_t pixel, Channel channel)
{
    if (!channel.bits)
        return 1;
    // The left shift puts the channel's top bit into bit 63, and the right shift brings it back
    // with the sign extended. For shift 8 and 8 bits that is 48 to the left and 56 to the right.
    // An empty channel would need a shift by 64, which is undefined, hence the return above.
    const int unused = 64 - channel.bits;
    const int64_t value = int64_t(pixel << (unused - channel.shift)) >> unused;
    // The lowest number falls a little below -1: 0x81 gives -1, but 0x80 gives -128 / 127.
    // ToSigned turns that back into 0x80.
    return float(value) / float((1 << (channel.bits - 1)) - 1);
}

void ReadPixel(PixelFormat format, const uint8_t* pixel, float rgba[4])
{
    // Channels that a format lacks stay 1, and so does the whole result for blocks and other
    // formats that no branch below handles.
    std::fill_n(rgba, 4, 1.0f);
    uint64_t bits = 0;
    // At most 8 bytes fit into bits; kA32B32G32R32F has 16 and is copied from the pixel in its own
    // case.
    memcpy(&bits, pixel, size_t(std::min(BytesPerPixel(format), 8)));
    if (const UnsignedFormat* layout = FindFormat(kUnsignedFormats, format)) {
        for (int i = 0; i < 4; i++)
            rgba[i] = Unsigned(bits, layout->channels[i]);
        return;
    }
    if (const SignedFormat* layout = FindFormat(kSignedFormats, format)) {
        for (int i = 0; i < 4; i++)
            rgba[i] = i == layout->unsignedChannel ? Unsigned(bits, layout->channels[i])
                                                   : Signed(bits, layout->channels[i]);
        return;
    }
    switch (format) {
    case kA8:
        rgba[0] = rgba[1] = rgba[2] = 0;
        rgba[3] = float(bits) / 255;
        break;
    case kP8:
    case kA8P8:
        for (int i = 0; i < 4; i++)
            rgba[i] = float(CurrentPalette().colours[bits & 255][i]) / 255;
        // The upper byte replaces the alpha that came from the palette.
        if (format == kA8P8)
            rgba[3] = float(bits >> 8) / 255;
        break;
    case kL8:
        rgba[0] = rgba[1] = rgba[2] = float(bits) / 255;
        break;
    case kL16:
        rgba[0] = rgba[1] = rgba[2] = float(bits) / 65535;
        break;
    case kA4L4:
        rgba[0] = rgba[1] = rgba[2] = float(bits & 15) / 15;
        rgba[3] = float(bits >> 4) / 15;
        break;
    case kA8L8:
        rgba[0] = rgba[1] = rgba[2] = float(bits & 255) / 255;
        rgba[3] = float(bits >> 8) / 255;
        break;
    case kR16F:
    case kG16R16F:
    case kA16B16G16R16F:
        for (int i = 0; i < FloatChannels(format); i++)
            rgba[i] = HalfToFloat(uint16_t(bits >> i * 16));
        break;
    case kR32F:
    case kG32R32F:
    case kA32B32G32R32F:
        memcpy(rgba, pixel, sizeof(float) * size_t(FloatChannels(format)));
        break;
    case kFloatDepth:
    case kComplementaryDepth:
        // Depth travels in green, in WritePixel too. The complementary format stores 1 minus the
        // depth, so a stored 0.75 reads as 0.25.
        rgba[0] = rgba[2] = 0;
        memcpy(&rgba[1], pixel, sizeof(float));
        if (format == kComplementaryDepth)
            rgba[1] = 1 - rgba[1];
        break;
    default:
        break;
    }
}

// Not a number counts as 0.
static uint64_t ToUnsigned(float value, int bits)
{
    const float clamped = value > 0 ? std::min(value, 1.0f) : 0.0f;
    // Adding a half rounds to the nearest step: 0.5 in 8 bits is 127.5 and becomes 128. The result
    // never exceeds the given bits, so it can't spill into a neighbouring channel.
    return uint64_t(clamped * float((1 << bits) - 1) + 0.5f);
}

static uint64_t ToSigned(float value, int bits)
{
    const int maximum = (1 << (bits - 1)) - 1;
    // The conversion to int cuts towards 0, so the half is added away from 0 on either side. In 8
    // bits -1 becomes -127, and only values below it reach -128. Not a number fails all four
    // comparisons and becomes 0.
    const int number = value > 1 ? maximum
        : value < -1             ? -maximum - 1
        : value > 0              ? int(value * float(maximum) + 0.5f)
        : value < 0              ? int(value * float(maximum) - 0.5f)
                                 : 0;
    // A negative number has all its upper bits set; without the mask they would overwrite the
    // channels above.
    return uint64_t(number) & ((uint64_t(1) << bits) - 1);
}

void WritePixel(PixelFormat format, uint8_t* pixel, const float rgba[4])
{
    // For these formats the memory stays as it was, without any sign to the caller. The depth
    // range depends on the order of the enum.
    if (IsPaletteFormat(format) || IsBlockFormat(format) || (format >= kDepth16 && format <= kDepthStencilB))
        return;
    const auto size = size_t(std::min(BytesPerPixel(format), 8));
    uint64_t bits = 0;
    if (const UnsignedFormat* layout = FindFormat(kUnsignedFormats, format)) {
        for (int i = 0; i < 4; i++) {
            if (layout->channels[i].bits)
                bits |= ToUnsigned(rgba[i], layout->channels[i].bits) << layout->channels[i].shift;
        }
        // Bits that nobody uses are set, so that a copy into a format with alpha is opaque.
        if (format == kX8R8G8B8 || format == kX8B8G8R8)
            bits |= 0xff000000;
    } else if (const SignedFormat* layout = FindFormat(kSignedFormats, format)) {
        for (int i = 0; i < 4; i++) {
            const Channel channel = layout->channels[i];
            if (channel.bits)
                bits |= (i == layout->unsignedChannel ? ToUnsigned(rgba[i], channel.bits)
                                                      : ToSigned(rgba[i], channel.bits))
                    << channel.shift;
        }
    } else {
        switch (format) {
        case kA8:
            bits = ToUnsigned(rgba[3], 8);
            break;
        // Luminance is taken from red alone; green and blue are ignored.
        case kL8:
            bits = ToUnsigned(rgba[0], 8);
            break;
        case kL16:
            bits = ToUnsigned(rgba[0], 16);
            break;
        case kA4L4:
            bits = ToUnsigned(rgba[0], 4) | ToUnsigned(rgba[3], 4) << 4;
            break;
        case kA8L8:
            bits = ToUnsigned(rgba[0], 8) | ToUnsigned(rgba[3], 8) << 8;
            break;
        case kR16F:
        case kG16R16F:
        case kA16B16G16R16F:
            for (int i = 0; i < FloatChannels(format); i++)
                bits |= uint64_t(FloatToHalf(rgba[i])) << i * 16;
            break;
        case kR32F:
        case kG32R32F:
        case kA32B32G32R32F:
            memcpy(pixel, rgba, sizeof(float) * size_t(FloatChannels(format)));
            return;
        case kFloatDepth:
        case kComplementaryDepth: {
            const float depth = format == kFloatDepth ? rgba[1] : 1 - rgba[1];
            memcpy(pixel, &depth, sizeof depth);
            return;
        }
        default:
            return;
        }
    }
    // Only the format's own bytes are written, so a neighbour of a three-byte pixel is not
    // touched.
    memcpy(pixel, &bits, size);
}

// ---- compressed blocks

static uint32_t Pack(uint32_t alpha, uint32_t red, uint32_t green, uint32_t blue)
{
    return alpha << 24 | red << 16 | green << 8 | blue;
}

static void DecodeColours(const uint8_t* block, bool hasTransparent, uint32_t pixels[16])
{
    const uint32_t ends[] = { uint32_t(block[0] | block[1] << 8), uint32_t(block[2] | block[3] << 8) };
    uint32_t colours[4][3];
    for (int i = 0; i < 2; i++) {
        const uint32_t red = ends[i] >> 11, green = ends[i] >> 5 & 63, blue = ends[i] & 31;
        // Repeating the top bits below stretches the range fully: 31 becomes 255 and 16 becomes
        // 132, where a plain shift would stop at 248.
        colours[i][0] = red << 3 | red >> 2;
        colours[i][1] = green << 2 | green >> 4;
        colours[i][2] = blue << 3 | blue >> 2;
    }
    // The order of the two ends picks the mode, and equal ends count as three colours. The other
    // callers pass false, since their alpha is stored apart and all four colours are opaque.
    const bool isThreeColours = hasTransparent && ends[0] <= ends[1];
    for (int c = 0; c < 3; c++) {
        const uint32_t first = colours[0][c], last = colours[1][c];
        // Between 0 and 255 the four-colour mode gives 85 and 170. With three colours the middle
        // is 127, and the fourth entry is black with alpha 0.
        colours[2][c] = isThreeColours ? (first + last) / 2 : (2 * first + last + 1) / 3;
        colours[3][c] = isThreeColours ? 0 : (first + 2 * last + 1) / 3;
    }
    for (int i = 0; i < 16; i++) {
        // One byte for each row, two bits for each pixel, lowest bits first: pixel 6 is in byte 5,
        // bits 4 and 5.
        const int index = block[4 + i / 4] >> i % 4 * 2 & 3;
        const uint32_t* const colour = colours[index];
        pixels[i] = Pack(isThreeColours && index == 3 ? 0 : 255, colour[0], colour[1], colour[2]);
    }
}

static void DecodeValues(const uint8_t* block, uint8_t values[16])
{
    const int first = block[0], last = block[1];
    int table[8] = { first, last };
    // If the first end is larger, six steps lie between them: 255 and 0 give 219 next. Otherwise
    // there are four, so 0 and 255 give 51 next, and the last two entries are fixed at 0 and 255.
    for (int i = 1; i < 7; i++)
        table[i + 1] = first > last ? ((7 - i) * first + i * last + 3) / 7
            : i < 5                 ? ((5 - i) * first + i * last + 2) / 5
                                    : (i - 5) * 255;
    // The 16 indexes of three bits cross byte borders, as pixel 5 does with bits 15 to 17, so all
    // 48 bits are gathered in one number first.
    uint64_t indexes = 0;
    memcpy(&indexes, block + 2, 6);
    for (int i = 0; i < 16; i++)
        values[i] = uint8_t(table[indexes >> i * 3 & 7]);
}

// The block must have BlockBytes(format) bytes. Pixels come row by row with alpha in the top byte,
// then red, green and blue; for a format without blocks they are left unchanged.
void DecodeBlock(PixelFormat format, const uint8_t* block, uint32_t pixels[16])
{
    uint8_t values[16];
    switch (format) {
    case kDxt1:
        DecodeColours(block, true, pixels);
        break;
    case kDxt3:
        // The colours are in the second 8 bytes, and alpha is in the first. They are decoded first
        // because they set alpha to 255, which the loop then replaces. Four bits times 17 cover
        // the full range: 15 gives 255.
        DecodeColours(block + 8, false, pixels);
        for (int i = 0; i < 16; i++)
            pixels[i] = (pixels[i] & 0xffffff) | uint32_t(block[i / 2] >> i % 2 * 4 & 15) * 17 << 24;
        break;
    case kDxt5:
        DecodeColours(block + 8, false, pixels);
        DecodeValues(block, values);
        for (int i = 0; i < 16; i++)
            pixels[i] = (pixels[i] & 0xffffff) | uint32_t(values[i]) << 24;
        break;
    case kBlockOne:
        DecodeValues(block, values);
        for (int i = 0; i < 16; i++)
            pixels[i] = Pack(255, values[i], 255, 255);
        break;
    // Two independent value blocks follow each other, the first for red and the second for green.
    case kBlockTwo: {
        uint8_t second[16];
        DecodeValues(block, values);
        DecodeValues(block + 8, second);
        for (int i = 0; i < 16; i++)
            pixels[i] = Pack(255, values[i], second[i], 255);
        break;
    }
    default:
        break;
    }
}
