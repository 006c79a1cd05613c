/*
 * Converts a decoded picture, or every second row of it, to 32-bit pixels. A field is handled as a
 * picture of half the height whose pitches are doubled, so the same converter serves both.
 */
#include "codecs/VideoFrame.h"
#include "codecs/yuv/YuvToRgbConverter.h"

static constexpr int kWrongFormat = 50;

int video_frame_to_rgb(const VideoFrame* frame, PixelBufferDesc* output)
{
    return video_frame_field_to_rgb(frame, output, 0);
}

// The planes as seen from a lower row, counted in rows of the whole picture. The frame's own
// record isn't changed, and planes that are null stay null.
static VideoPlanes MovedDown(const VideoFrame& frame, int lumaRows, int chromaRows)
{
    VideoPlanes planes = *frame.planes;
    planes.y += ptrdiff_t(lumaRows) * frame.yPitch;
    if (planes.u)
        planes.u += ptrdiff_t(chromaRows) * frame.chromaPitch;
    if (planes.v)
        planes.v += ptrdiff_t(chromaRows) * frame.chromaPitch;
    if (planes.a)
        planes.a += ptrdiff_t(lumaRows) * frame.alphaPitch;
    return planes;
}

int video_frame_field_to_rgb(const VideoFrame* frame, PixelBufferDesc* output, int field)
{
    if (!frame || !frame->planes || !frame->planes->y || !output)
        return 0;
    if (output->format != kPixelsBgra32)
        return kWrongFormat;
    if (field != 1 && field != 2) {
        return YuvToRgbConverter::Convert(*frame, frame->width, frame->height, *frame->planes, frame->yPitch,
            frame->chromaPitch, frame->alphaPitch, *output);
    }

    const int first = field - 1;
    output->pixels += ptrdiff_t(first) * output->pitch;
    output->height /= 2;
    output->pitch *= 2;
    const int rows = frame->height / 2;
    if (output->height < rows)
        return 0;
    const auto convert = [&](int firstRow, int count, int chromaRow) {
        PixelBufferDesc part = *output;
        part.pixels += ptrdiff_t(firstRow) * part.pitch;
        part.height = count;
        YuvToRgbConverter::Convert(*frame, frame->width, count, MovedDown(*frame, first + 2 * firstRow, chromaRow),
            frame->yPitch * 2, frame->chromaPitch * 2, frame->alphaPitch * 2, part);
    };
    // The second field of such a height has a row more than its rows of chroma serve.
    const bool lacksChroma = field == 2 && frame->height % 4 == 2;
    // With a height of 6, field 2 has luma rows 1, 3 and 5 but only chroma row 1 of its own,
    // enough for two rows. Row 5 is converted apart, with chroma row 2, the last there is.
    const int served = lacksChroma ? rows - 1 : rows;
    convert(0, served, first);
    if (lacksChroma)
        convert(served, 1, served);
    return 0;
}
