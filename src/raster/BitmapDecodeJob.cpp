#include "raster/BitmapDecodeJob.h"

#include "host/runtime/PlayerTrace.h"
#include "player/CorePlayer.h"
#include "player/ScriptPlayer.h"
#include "raster/BitmapImage.h"
#include "raster/JpegDecoder.h"
#include "raster/images/GifDecoder.h"
#include "raster/images/JxrImageDecoder.h"
#include "raster/images/PngDecoder.h"

#include <algorithm>
#include <zlib.h>

namespace {

enum BitmapTag { kBits = 6, kLossless = 20, kJpeg2 = 21, kJpeg3 = 35, kLossless2 = 36, kJpeg4 = 90 };

// Packed data that may end early.
class Inflater {
public:
    explicit Inflater(const SParser& reader)
    {
        m_stream.next_in = const_cast<uint8_t*>(reader.DataAt(reader.Position()));
        m_stream.avail_in = uInt(reader.BytesLeft());
        m_result = inflateInit(&m_stream);
    }
    ~Inflater() { inflateEnd(&m_stream); }
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;

    // How many bytes there were; the others stay as they are.
    int Read(uint8_t* out, int count)
    {
        m_stream.next_out = out;
        m_stream.avail_out = uInt(count);
        while (m_result == Z_OK && m_stream.avail_out > 0)
            m_result = inflate(&m_stream, Z_SYNC_FLUSH);
        return count - int(m_stream.avail_out);
    }
    int GetError() const { return m_result == Z_STREAM_END || m_result == Z_BUF_ERROR ? Z_OK : m_result; }

private:
    z_stream m_stream = {};
    int m_result;
};

uint8_t* GetRow(BitmapImage& image, int row)
{
    return image.pixels + ptrdiff_t(row) * image.rowBytes;
}

// The colours are premultiplied already, but may be larger than their alpha.
uint32_t LimitToAlpha(uint32_t pixel, uint32_t alpha)
{
    return alpha << 24 | std::min(pixel >> 16 & 255, alpha) << 16 | std::min(pixel >> 8 & 255, alpha) << 8
        | std::min(pixel & 255, alpha);
}

} // namespace

BitmapDecodeJob::BitmapDecodeJob(BitmapImage& image)
    : m_image(image)
    , m_movie(image.source.movie)
    , m_tagCode(image.source.tagCode)
{
    m_reader.Attach(image.source.data, 0, image.source.length);
}

int BitmapDecodeJob::GetSwfVersion() const
{
    return m_movie ? m_movie->player->GetSwfVersion() : 13;
}

bool BitmapDecodeJob::Run(bool headerOnly)
{
    if (m_image.surfaceBacked || m_image.pixels)
        return true;
    m_headerOnly = headerOnly;
    m_image.allocationMayFail = true; // a tag of a few bytes can ask for gigabytes
    const bool done = Decode();
    if (m_corrupt && m_movie)
        m_movie->player->ReportCorruptSwf(m_movie);
    return done;
}

bool BitmapDecodeJob::Decode()
{
    switch (m_tagCode) {
    case kBits:
        return DecodeShared();
    case kLossless:
    case kLossless2:
        return DecodeLossless();
    case kJpeg2:
    case kJpeg3:
    case kJpeg4:
        return ParseJpegHeader() && DecodeImageFile();
    default:
        return false;
    }
}

bool BitmapDecodeJob::ParseJpegHeader()
{
    m_alphaEnd = m_reader.End();
    if (m_tagCode != kJpeg2) {
        const uint32_t length = m_reader.GetDWord();
        m_reader.SetEnd(m_reader.Position() + int(std::min(length, uint32_t(m_reader.BytesLeft()))));
        if (m_tagCode == kJpeg4)
            m_deblocking = m_reader.GetWord();
    }
    constexpr int kSmallestImage = 8;
    return !m_reader.IsUnsafe() && m_reader.BytesLeft() >= kSmallestImage;
}

template <class Decoder> bool BitmapDecodeJob::DecodeWith(Decoder decoder)
{
    if (!decoder.ReadHeader())
        return false;
    if (!m_headerOnly)
        return decoder.Decode(m_image);
    m_image.SetHeader(kBitmap32, decoder.GetWidth(), decoder.GetHeight(), decoder.HasAlpha());
    return true;
}

bool BitmapDecodeJob::DecodeImageFile()
{
    const uint8_t* data = m_reader.DataAt(m_reader.Position());
    const int length = m_reader.BytesLeft();
    if (IsPngData(data, length))
        return DecodeWith(PngDecoder(data, length, GetSwfVersion()));
    if (IsJpegXrData(data, length))
        return DecodeWith(JxrImageDecoder(data, length, GetSwfVersion()));
    if (IsGifData(data, length)) {
        GifDecoder decoder(data, length);
        if (!decoder.ReadHeader())
            return false;
        if (!m_headerOnly)
            return decoder.Decode(m_image);
        m_image.SetHeader(kBitmap8, decoder.GetWidth(), decoder.GetHeight(), true);
        return true;
    }
    return DecodeJpeg();
}

// Its tables are those that the movie's images share.
bool BitmapDecodeJob::DecodeShared()
{
    if (!m_movie || !m_movie->jpegTablesData)
        return false;
    SParser tables;
    tables.Attach(m_movie->jpegTablesData, 0, m_movie->jpegTablesLength);
    JpegDecoder decoder;
    if (!decoder.Open(&tables))
        return false;
    decoder.SetSource(&m_reader);
    return m_headerOnly ? decoder.ReadImageInfo(m_image) : decoder.Decode(m_image, &m_corrupt, 0, 1);
}

bool BitmapDecodeJob::DecodeJpeg()
{
    JpegDecoder decoder;
    if (!decoder.Open(&m_reader))
        return false;
    if (m_headerOnly) {
        if (!decoder.ReadImageInfo(m_image))
            return false;
        m_image.hasAlpha = m_tagCode == kJpeg3 || (m_tagCode == kJpeg4 && m_alphaEnd != m_reader.End());
        return true;
    }
    bool outOfData = false;
    if (!decoder.Decode(m_image, &outOfData, m_deblocking, 1)) {
        m_corrupt = outOfData;
        return false;
    }
    if (m_tagCode == kJpeg3 || (m_tagCode == kJpeg4 && m_reader.Position() < m_alphaEnd))
        DecodeAlpha();
    return true;
}

void BitmapDecodeJob::DecodeAlpha()
{
    m_reader.SetEnd(m_alphaEnd);
    m_image.hasAlpha = true;
    Inflater alpha(m_reader);
    uint8_t* const values = static_cast<uint8_t*>(FixedAlloc(size_t(m_image.width), kMayFail));
    for (int y = 0; values && y < m_image.height; y++) {
        const int count = alpha.Read(values, m_image.width);
        uint32_t* const row = reinterpret_cast<uint32_t*>(GetRow(m_image, y));
        for (int x = 0; x < count; x++)
            row[x] = LimitToAlpha(row[x], values[x]);
        if (count < m_image.width)
            break;
    }
    FixedFree(values);
    if (alpha.GetError() != Z_OK)
        PlayerTrace("alpha channel zlib decompressed failed with %d\n", alpha.GetError());
}

bool BitmapDecodeJob::DecodeLossless()
{
    const bool withAlpha = m_tagCode == kLossless2;
    const int format = m_reader.GetByte();
    const int width = m_reader.GetWord();
    const int height = m_reader.GetWord();
    if (format > kBitmap32 || m_reader.IsUnsafe())
        return false;
    if (m_headerOnly) {
        m_image.SetHeader(format, width, height, withAlpha);
        return true;
    }
    ColorTable table;
    if (format <= kBitmap8)
        table.count = m_reader.GetByte() + 1;
    Inflater data(m_reader);
    const int entryBytes = withAlpha ? 4 : 3;
    for (int i = 0; i < table.count; i++) {
        uint8_t entry[4] = { 0, 0, 0, 255 };
        if (data.Read(entry, entryBytes) < entryBytes)
            break;
        table.colors[i] = uint32_t(entry[3]) << 24 | uint32_t(entry[0]) << 16 | uint32_t(entry[1]) << 8 | entry[2];
    }
    if (data.GetError() != Z_OK || !m_image.Init(format, width, height, format <= kBitmap8 ? &table : nullptr))
        return false;
    m_image.hasAlpha = withAlpha;

    const int rowBytes = int(BitmapRowBytes(format, width));
    for (int y = 0; y < height; y++) {
        uint8_t* const row = GetRow(m_image, y);
        const int count = data.Read(row, rowBytes);
        if (format == kBitmap16) {
            for (int x = 0; x < width; x++)
                std::swap(row[2 * x], row[2 * x + 1]);
        } else if (format == kBitmap32) {
            uint32_t* const pixels = reinterpret_cast<uint32_t*>(row);
            for (int x = 0; x < width; x++)
                pixels[x] = __builtin_bswap32(pixels[x]) | (withAlpha ? 0 : 0xff000000);
        }
        if (count < rowBytes)
            break;
    }
    return data.GetError() == Z_OK;
}
