#include "codecs/jxr/JxrDecoder.h"
#include "codecs/jxr/JxrTileDecoder.h"
#include "memory/FixedSizeHeap.h"

struct JpegXrDecoder : FixedObject {
    int Decode(const uint8_t* data, size_t length, bool headerOnly);
    void DeliverRow(int row, JxrOutput* const (&outputs)[2]);

    int error = 0;
    bool isUsed = false;
    JxrExpectations expected;
    jxr_output_callback callback = nullptr;
    void* userData = nullptr;
    int tileRow = -1;
    JxrImageHeader header {};
    JxrPlane plane;
    JxrPlane alpha;
    std::vector<int32_t> samples;
};

int JpegXrDecoder::Decode(const uint8_t* data, size_t length, bool headerOnly)
{
    if (isUsed || !expected.format)
        return error = kJxrMalformed;
    isUsed = true;
    BitReader reader(data, length, BitReader::kOnes);
    if (const JxrStatus status = JxrReadImageHeader(reader, expected, header))
        return status == kJxrNoSignature ? status : error = status;
    if (headerOnly) {
        plane.colour = uint8_t(reader.Read(3)); // comes first in the plane's header
        return kJxrOk;
    }

    std::vector<uint64_t> indexTable;
    JxrStatus status = JxrReadPlaneHeader(reader, header, false, plane);
    if (!status && header.hasAlphaPlane)
        status = JxrReadPlaneHeader(reader, header, true, alpha);
    if (!status && header.hasIndexTable)
        status = JxrReadIndexTable(reader, header, plane, indexTable);
    if (!status)
        status = JxrCheckProfile(reader, header, plane);
    if (!status && tileRow >= header.rows.Count())
        status = kJxrMalformed;
    if (status)
        return error = status;
    reader.AlignToByte();

    JxrTileDecoder tiles(reader, header, { &plane, header.hasAlphaPlane ? &alpha : nullptr }, indexTable, tileRow,
        [this](int row, JxrOutput* const(&outputs)[2]) { DeliverRow(row, outputs); });
    status = tiles.Decode();
    error = status ? status : tiles.MacroblockError();
    return status;
}

void JpegXrDecoder::DeliverRow(int row, JxrOutput* const (&outputs)[2])
{
    if (!callback)
        return;
    const int channels = outputs[0]->Channels();
    const int all = channels + (outputs[1] ? 1 : 0);
    const bool isPlanar = JxrOutput::IsPlanar(header);
    samples.resize(size_t(all) * 256);
    for (int column = 0; column < header.MacroblockColumns(); column++) {
        for (int channel = 0; channel < all; channel++) {
            const bool isAlpha = channel == channels;
            outputs[isAlpha]->Write(isAlpha ? 0 : channel, column,
                samples.data() + (isPlanar ? channel * 256 : channel), isPlanar ? 1 : all);
        }
        callback(this, column, row, samples.data());
    }
}

JpegXrDecoder* jxr_decoder_create()
{
    return new (kMayFail) JpegXrDecoder;
}

JpegXrDecoder* jxr_decoder_destroy(JpegXrDecoder* decoder)
{
    delete decoder;
    return decoder;
}

void jxr_decoder_configure(JpegXrDecoder* decoder, int pixelFormat, uint32_t width, uint32_t height,
    uint32_t alphaOffset, uint8_t, uint8_t, int isAlphaImage)
{
    if (decoder->error)
        return;
    JxrExpectations& expected = decoder->expected;
    expected.width = width;
    expected.height = height;
    expected.hasAlphaImage = alphaOffset != 0;
    expected.isAlphaImage = isAlphaImage != 0;
    if (pixelFormat < 0 || pixelFormat >= kJxrPixelFormatCount)
        decoder->error = kJxrMalformed;
    else
        expected.format = &kJxrPixelFormats[pixelFormat];
}

JpegXrDecoder* jxr_decoder_set_output_callback(JpegXrDecoder* decoder, jxr_output_callback callback)
{
    if (!decoder->error)
        decoder->callback = callback;
    return decoder;
}

JpegXrDecoder* jxr_decoder_set_user_data(JpegXrDecoder* decoder, void* data)
{
    if (!decoder->error)
        decoder->userData = data;
    return decoder;
}

void* jxr_decoder_get_user_data(const JpegXrDecoder* decoder)
{
    return decoder->error ? nullptr : decoder->userData;
}

JpegXrDecoder* jxr_decoder_select_tile_row(JpegXrDecoder* decoder, int tileRow)
{
    if (!decoder->error)
        decoder->tileRow = tileRow;
    return decoder;
}

int jxr_decoder_decode(JpegXrDecoder* decoder, const uint8_t* data, int32_t length, int headerOnly)
{
    if (decoder->error)
        return decoder->error;
    return decoder->Decode(data, length > 0 ? size_t(length) : 0, headerOnly == 1);
}

int jxr_decoder_get_error(const JpegXrDecoder* decoder)
{
    return decoder->error;
}

uint32_t jxr_decoder_image_width(const JpegXrDecoder* decoder)
{
    return decoder->error ? 0 : decoder->header.width;
}

uint32_t jxr_decoder_image_height(const JpegXrDecoder* decoder)
{
    return decoder->error ? 0 : decoder->header.height;
}

int jxr_decoder_tile_rows(const JpegXrDecoder* decoder)
{
    return decoder->error ? 0 : decoder->header.rows.Count();
}

int jxr_decoder_has_free_tile_rows(const JpegXrDecoder* decoder)
{
    const JxrImageHeader& header = decoder->header;
    return !decoder->error && header.hasIndexTable && !header.isByFrequency
        && (header.hasHardTiles || header.overlap == 0)
        && decoder->plane.colour != kJxrYuv420; // its colours are mixed with those of the next row
}

int jxr_decoder_has_alpha_plane(const JpegXrDecoder* decoder)
{
    return decoder->error ? 0 : decoder->header.hasAlphaPlane;
}

int jxr_decoder_channel_count(const JpegXrDecoder* decoder)
{
    return decoder->error ? 0 : decoder->plane.channels;
}
