/*
 * Finds the colour and alpha streams of a picture in a JPEG XR container and writes them into a
 * BitmapImage, block by block. ReadHeader fills the members that NewDecoder passes on, and runs a
 * probe to learn the final size. Decode then runs one decoder for each stream, whose callbacks
 * reach this object through the user data and write to m_image. PutAlpha changes the pixels that
 * PutColors has left, so the colours must come first.
 */
#include "raster/images/JxrImageDecoder.h"

#include "codecs/jxr/JxrContainer.h"
#include "codecs/jxr/JxrDecoder.h"
#include "codecs/jxr/JxrPixelFormats.h"
#include "raster/BitmapImage.h"
#include "raster/RasterPlayer.h"
#include "runtime/PaintBreak.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr int kBlock = 16; // pixels in each direction
constexpr int kPlane = kBlock * kBlock;

// Formats that are treated apart, by their number.
constexpr int kPremultipliedBytes = 17;
constexpr int kPremultipliedWords = 18;
constexpr int kPremultipliedFloats = 19;

// Exponent 0 has no hidden leading 1, exponent 31 gives 65536 for infinity and 0 for what is no
// number, and the rest add the 1. For example 0x3c00 has exponent 15 and fraction 0, which makes
// 1.
float HalfToFloat(uint32_t half)
{
    const int exponent = int(half >> 10 & 31);
    const float fraction = float(half & 1023) / 1024;
    const float value = exponent == 0 ? std::ldexp(fraction, -14)
        : exponent == 31              ? (half & 1023 ? 0.0f : 65536.0f)
                                      : std::ldexp(1 + fraction, exponent - 15);
    return half & 0x8000 ? -value : value;
}

float LinearToSrgb(float value)
{
    return value <= 0.003130805f ? 12.92f * value : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

// Values above 1 are cut to 255. A value of 0.5 gives 127.5, which becomes 128 in the default
// rounding mode.
uint32_t ToByte(float value)
{
    return value > 0 ? uint32_t(std::nearbyint(std::min(value, 1.0f) * 255)) : 0; // also for what is no number
}

// Tells which scale a channel is on, and so must agree with the cases in Convert: true where 1 is
// full light, false where 255 is. kJxrRgbe belongs here because ToColor turns its channels into
// light.
bool IsFloat(const JxrPixelFormat& format)
{
    return format.depth == kJxrBits16Signed || format.depth == kJxrHalf || format.depth == kJxrBits32Signed
        || format.depth == kJxrFloat || format.colour == kJxrRgbe;
}

// A sample as a byte, or for the wide formats with 1 as full light.
float Convert(int32_t sample, const JxrPixelFormat& format, int channel)
{
    switch (format.depth) {
    case kJxrBit1White:
        return sample ? 0 : 255;
    case kJxrBit1Black:
        return sample ? 255 : 0;
    case kJxrBits16:
        return float(sample >> 8);
    case kJxrBits16Signed:
        return float(sample) / (1 << 13);
    case kJxrHalf:
        return HalfToFloat(uint32_t(sample));
    case kJxrBits32Signed:
        return float(sample) / (1 << 24);
    case kJxrFloat:
        return std::bit_cast<float>(sample);
    case kJxrBits5:
        // The top bits are repeated at the bottom so that the largest sample reaches full light:
        // 31 gives 248 | 7 = 255.
        return float(sample << 3 | sample >> 2);
    case kJxrBits565:
        // Channel 1 has six bits here and the others five, so its largest sample, 63, gives 252 |
        // 3 = 255.
        return float(channel == 1 ? sample << 2 | sample >> 4 : sample << 3 | sample >> 2);
    case kJxrBits10:
        return float(sample >> 2);
    default:
        return float(sample);
    }
}

// One pixel's channels, alpha last, in the order red, green, blue or cyan, magenta ...
void ReadChannels(const int32_t* samples, const JxrPixelFormat& format, int channels, int x, int y, float* out)
{
    const bool isYuv = format.colour >= kJxrYuv420 && format.colour <= kJxrYuv444;
    const bool isPlanar = isYuv || format.colour == kJxrCmykDirect;
    for (int channel = 0; channel < channels; channel++) {
        int index = (y * kBlock + x) * channels + channel;
        if (isPlanar) {
            const bool isChroma = isYuv && (channel == 1 || channel == 2);
            const bool halfWidth = isChroma && format.colour != kJxrYuv444;
            const bool halfHeight = isChroma && format.colour == kJxrYuv420;
            // Planes start kPlane samples apart even when chroma is halved, but the rows of a
            // halved plane are packed 8 samples apart. In kJxrYuv420, channel 1 at x = 5, y = 3 is
            // at 256 + 1 * 8 + 2 = 266.
            index = channel * kPlane + (halfHeight ? y / 2 : y) * (halfWidth ? kBlock / 2 : kBlock)
                + (halfWidth ? x / 2 : x);
        }
        out[channel] = Convert(samples[index], format, channel);
    }
    // These three arrive with the first and third channels the other way round from the order
    // given above.
    if (format.depth == kJxrBits5 || format.depth == kJxrBits565 || format.depth == kJxrBits10)
        std::swap(out[0], out[2]);
}

// Undoes the transform in steps, green first, since red needs green and blue needs red. With bytes
// 100, 138, 118, u is 10 and v is -10: green is 105, red 105 - 10 + 5 = 100 and blue 90. Results
// may leave the range; ToColor clamps them.
void YuvToRgb(float* c, bool isFloat)
{
    const float middle = isFloat ? 0 : 128;
    const float u = c[1] - middle;
    const float v = c[2] - middle;
    const auto half = [isFloat](float value) { return isFloat ? value / 2 : std::ceil(value / 2); };
    const float green = c[0] + half(u);
    const float red = green - u - half(v);
    c[0] = red;
    c[1] = green;
    c[2] = red + v;
}

void PlanesToCmyk(float* c, bool isFloat)
{
    // The planes are copied because the lines below overwrite c while the old values are still
    // needed. c[2] builds on the new c[0], so their order matters.
    const float p0 = c[0], p1 = c[1], p2 = c[2], p3 = c[3];
    const auto half = [isFloat](float value) { return isFloat ? value / 2 : std::floor(value / 2); };
    c[0] = p1 + half(p0) + half(p2) - half(p1);
    c[1] = half(p0) - half(p1);
    c[2] = c[0] - p2;
    c[3] = half(p0) + p3;
}

// The colour of a pixel without its alpha.
uint32_t ToColor(float* c, const JxrPixelFormat& format, int colors, bool staysLinear)
{
    const bool isFloat = IsFloat(format);
    if (format.colour == kJxrRgbe && colors >= 3) {
        // The fourth channel is an exponent shared by the other three. With 129 the scale is 2^-7,
        // so a channel of 128 becomes 1, full light.
        const float scale = std::ldexp(1.0f, int(c[3]) - 136);
        for (int i = 0; i < 3; i++)
            c[i] *= scale;
    }
    if (format.colour >= kJxrYuv420 && format.colour <= kJxrYuv444)
        YuvToRgb(c, isFloat);
    if (format.colour == kJxrCmykDirect)
        PlanesToCmyk(c, isFloat);
    if (format.colour == kJxrCmyk || format.colour == kJxrCmykDirect) {
        // Turns ink into light: 100 of one ink and 50 of black leave 255 - 100 - 50 = 105. More
        // ink than light gives 0.
        for (int i = 0; i < 3; i++)
            c[i] = std::max(0.0f, (isFloat ? 1.0f : 255.0f) - c[i] - c[3]);
    }
    uint32_t color = 0;
    for (int i = 0; i < 3; i++) {
        const float value = c[colors == 1 ? 0 : i];
        const uint32_t byte
            = !isFloat ? uint32_t(std::clamp(value, 0.0f, 255.0f)) : ToByte(staysLinear ? value : LinearToSrgb(value));
        color = color << 8 | byte;
    }
    return color;
}

// Multiplies red and blue together, as they lie 16 bits apart and can't run into each other. The
// shift divides by 256, so alpha 255 would turn 255 into 254; PutColors calls this only for
// smaller alphas.
uint32_t Premultiply(uint32_t color, uint32_t alpha)
{
    return alpha << 24 | ((color & 0xff00ff) * alpha >> 8 & 0xff00ff) | ((color & 0xff00) * alpha >> 8 & 0xff00);
}

} // namespace

bool JxrImageDecoder::Contains(const Stream& stream) const
{
    // The sum is made in 64 bits so that a large offset can't wrap round. An empty stream counts
    // as absent.
    return stream.length > 0 && uint64_t(stream.offset) + stream.length <= uint64_t(m_size);
}

// Needs the members that ReadHeader sets. The result may be null; otherwise the caller must
// destroy it.
JpegXrDecoder* JxrImageDecoder::NewDecoder(bool forAlpha)
{
    JpegXrDecoder* decoder = jxr_decoder_create();
    if (decoder)
        jxr_decoder_configure(decoder, m_pixelFormat, uint32_t(m_width), uint32_t(m_height), m_alpha.offset,
            m_colorBands, m_alphaBands, forAlpha);
    return decoder;
}

bool JxrImageDecoder::ReadHeader()
{
    JxrContainer* file = jxr_container_create();
    if (!file)
        return false;
    bool done = jxr_container_parse(file, m_data, m_size) == 0 && jxr_container_get_error(file) == 0
        && jxr_container_image_count(file) > 0;
    if (done) {
        m_pixelFormat = jxr_container_pixel_format(file, 0);
        // Cut before the cast, so that a huge size doesn't turn negative.
        m_width = int(std::min<uint32_t>(jxr_container_width(file, 0), INT32_MAX));
        m_height = int(std::min<uint32_t>(jxr_container_height(file, 0), INT32_MAX));
        m_colors = { jxr_container_image_offset(file, 0), jxr_container_image_byte_count(file, 0) };
        m_alpha = { jxr_container_alpha_offset(file, 0), jxr_container_alpha_byte_count(file, 0) };
        m_colorBands = jxr_container_image_band_presence(file, 0);
        m_alphaBands = jxr_container_alpha_band_presence(file, 0);
        // PutColors and PutAlpha index kJxrPixelFormats with m_pixelFormat without another check,
        // so it must lie within the table here.
        done = m_pixelFormat >= 0 && m_pixelFormat < kJxrPixelFormatCount && m_width > 0 && m_height > 0
            && IsValidBitmapSize(m_width, m_height, m_swfVersion);
    }
    jxr_container_destroy(file);
    if (!done || !Contains(m_colors))
        return false;

    // The codestream may state another size than the file.
    JpegXrDecoder* probe = NewDecoder(false);
    done = probe && jxr_decoder_decode(probe, m_data + m_colors.offset, int32_t(m_colors.length), 1) == 0;
    if (done) {
        // Decode creates the image with these sizes and NewDecoder passes them on, so they replace
        // those of the container and are checked again below.
        m_width = int(std::min<uint32_t>(jxr_decoder_image_width(probe), INT32_MAX));
        m_height = int(std::min<uint32_t>(jxr_decoder_image_height(probe), INT32_MAX));
        // Alpha comes in one of two ways: as a stream of its own, which needs an offset and bands,
        // or as one more channel in the colour stream.
        m_hasAlpha = (m_alpha.offset && m_alphaBands) || jxr_decoder_has_alpha_plane(probe);
    }
    jxr_decoder_destroy(probe);
    return done && m_width > 0 && m_height > 0 && IsValidBitmapSize(m_width, m_height, m_swfVersion);
}

bool JxrImageDecoder::Decode(BitmapImage& image)
{
    // Pixels that the image already has are reused whatever their size, since PutColors and
    // PutAlpha clip to the image; only the format must fit.
    if (!image.pixels && !image.Init(kBitmap32, m_width, m_height))
        return false;
    if (image.format != kBitmap32)
        return false;
    image.hasAlpha = m_hasAlpha;
    m_image = &image;
    const auto decode = [this](const Stream& stream, bool forAlpha, jxr_output_callback put) {
        JpegXrDecoder* decoder = Contains(stream) ? NewDecoder(forAlpha) : nullptr;
        if (!decoder)
            return false;
        jxr_decoder_set_output_callback(decoder, put);
        jxr_decoder_set_user_data(decoder, this);
        const bool done = jxr_decoder_decode(decoder, m_data + stream.offset, int32_t(stream.length), 0) == 0;
        jxr_decoder_destroy(decoder);
        return done;
    };
    const auto self = [](const JpegXrDecoder* decoder) {
        return static_cast<JxrImageDecoder*>(jxr_decoder_get_user_data(decoder));
    };
    // The callbacks become plain function pointers and so can't capture anything; a static
    // constexpr lambda can be used in them without a capture.
    static constexpr auto kSelf = self;
    bool done = decode(m_colors, false, [](JpegXrDecoder* decoder, int column, int row, const int32_t* samples) {
        kSelf(decoder)->PutColors(decoder, column, row, samples);
    });
    if (done && m_alpha.offset && m_alphaBands)
        done = decode(m_alpha, true, [](JpegXrDecoder* decoder, int column, int row, const int32_t* samples) {
            kSelf(decoder)->PutAlpha(decoder, column, row, samples);
        });
    if (PaintBreak::IsDueHere()) { // what is there would be taken for all of it
        image.PurgeBits(false);
        return false;
    }
    return done;
}

void JxrImageDecoder::PutColors(const JpegXrDecoder* decoder, int column, int row, const int32_t* samples)
{
    const JxrPixelFormat& format = kJxrPixelFormats[m_pixelFormat];
    const int colors = jxr_decoder_channel_count(decoder);
    const bool withAlpha = jxr_decoder_has_alpha_plane(decoder);
    const int channels = colors + (withAlpha ? 1 : 0);
    const bool isCmyk = format.colour == kJxrCmyk || format.colour == kJxrCmykDirect || format.colour == kJxrRgbe;
    // The array c below holds five values, at most four colours and alpha. A block whose channel
    // count doesn't suit the format leaves its pixels as they were.
    if (channels > 5 || colors != (isCmyk ? 4 : format.colour == kJxrGrey ? 1 : 3))
        return;
    const bool isPremultiplied = m_pixelFormat == kPremultipliedBytes || m_pixelFormat == kPremultipliedWords;
    for (int y = 0; y < kBlock && row * kBlock + y < m_image->height; y++) {
        uint32_t* const out
            = reinterpret_cast<uint32_t*>(m_image->pixels + ptrdiff_t(row * kBlock + y) * m_image->rowBytes);
        // Blocks at the right and bottom edges may stick out: with a width of 20, column 1 writes
        // just x = 0 to 3.
        for (int x = 0; x < kBlock && column * kBlock + x < m_image->width; x++) {
            float c[5] = {};
            ReadChannels(samples, format, channels, x, y, c);
            const float last = c[channels - 1];
            const uint32_t alpha = !withAlpha ? 255
                : IsFloat(format)             ? ToByte(last)
                                              : uint32_t(std::clamp(last, 0.0f, 255.0f));
            const uint32_t color = ToColor(c, format, colors, m_pixelFormat == kPremultipliedFloats);
            out[column * kBlock + x]
                = alpha == 255 || isPremultiplied ? alpha << 24 | color : Premultiply(color, alpha);
        }
    }
}

void JxrImageDecoder::PutAlpha(const JpegXrDecoder* decoder, int column, int row, const int32_t* samples)
{
    const JxrPixelFormat& format = kJxrPixelFormats[m_pixelFormat];
    if (jxr_decoder_channel_count(decoder) != 1)
        return;
    const bool isPremultiplied = m_pixelFormat == kPremultipliedBytes || m_pixelFormat == kPremultipliedWords;
    for (int y = 0; y < kBlock && row * kBlock + y < m_image->height; y++) {
        uint32_t* const out
            = reinterpret_cast<uint32_t*>(m_image->pixels + ptrdiff_t(row * kBlock + y) * m_image->rowBytes);
        for (int x = 0; x < kBlock && column * kBlock + x < m_image->width; x++) {
            // The colour is what PutColors stored; its old alpha is ignored and replaced.
            uint32_t& pixel = out[column * kBlock + x];
            const float value = Convert(samples[y * kBlock + x], format, 0);
            const uint32_t alpha = IsFloat(format) ? ToByte(value) : uint32_t(std::clamp(value, 0.0f, 255.0f));
            uint32_t color = 0;
            for (int shift = 16; shift >= 0; shift -= 8) {
                uint32_t channel = pixel >> shift & 255;
                // PutColors leaves this format linear, so the sRGB curve must be applied here,
                // before alpha.
                if (m_pixelFormat == kPremultipliedFloats)
                    channel = ToByte(LinearToSrgb(float(channel) / 255));
                const uint32_t product = channel * alpha;
                // Divides by 255 without a division: 200 * 128 = 25600 gives (25600 + 100 + 1) >>
                // 8 = 100, and 255 * 255 gives 255.
                color = color << 8 | (isPremultiplied ? channel : (product + (product >> 8) + 1) >> 8);
            }
            pixel = alpha << 24 | color;
        }
    }
}
