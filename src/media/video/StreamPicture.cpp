#include "media/video/StreamPicture.h"

#include "codecs/yuv/YuvToRgbConverter.h"
#include "raster/BitmapImage.h"

#include <cstring>

StreamPicture::~StreamPicture()
{
    YuvToRgbConverter::Destroy(m_converter);
}

void StreamPicture::Release()
{
    if (--m_references == 0)
        delete this;
}

void StreamPicture::SetFrame(const DecodedFrame& frame)
{
    m_frame = frame;
    NoteHeldMemory();
    m_serial = m_serial < INT32_MAX ? m_serial + 1 : 1;
    m_drawnInto = nullptr;
}

void StreamPicture::NoteHeldMemory()
{
    m_heldMemory.Set((m_frame.buffer ? m_frame.buffer->ByteSize() : 0) + m_drawnBytes);
}

static bool CopyPixels(BitmapImage& image, const VideoFrameBuffer& from)
{
    if (image.width != from.width || image.height != from.height || !image.HasPixels()) {
        image.allocationMayFail = true;
        if (!image.Init(kBitmap32, from.width, from.height))
            return false;
    }
    uint8_t* const pixels = image.AcquireBits();
    if (!pixels)
        return false;
    for (int row = 0; row < from.height; row++)
        memcpy(pixels + ptrdiff_t(row) * image.rowBytes, from.Pixels() + ptrdiff_t(row) * from.width,
            size_t(from.width) * sizeof(uint32_t));
    image.hasAlpha = false;
    image.InvalidateMipLevels();
    image.ReleaseBits();
    return true;
}

bool StreamPicture::UpdateBitmap(BitmapImage* image)
{
    const VideoFrameBuffer* const buffer = m_frame.buffer.get();
    if (!buffer)
        return false;
    if (m_drawnInto == image && image->HasPixels())
        return true;
    if (buffer->hasPixels) {
        if (!CopyPixels(*image, *buffer))
            return false;
    } else {
        if (!m_converter)
            m_converter = YuvToRgbConverter::Create(m_frame.matrix, m_frame.isFullRange);
        m_converter->Configure(m_frame.matrix, m_frame.isFullRange);
        VideoPlanes planes = buffer->planes;
        VideoFrame frame = {};
        frame.converter = m_converter;
        frame.width = buffer->width;
        frame.height = buffer->height;
        frame.planes = &planes;
        frame.yPitch = frame.alphaPitch = buffer->yPitch;
        frame.chromaPitch = buffer->chromaPitch;
        if (!image->CopyFromVideoFrame(&m_player, frame))
            return false;
    }
    m_drawnInto = image;
    m_drawnBytes = image->GetByteSize();
    NoteHeldMemory();
    return true;
}
