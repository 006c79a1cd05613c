#pragma once

#include "codecs/aac/AacTypes.h"

class AacDecoderInstance;

// Decodes AAC (Main and Low Complexity, with the high band and the stereo of HE-AAC
// where a stream has them) to floats on the scale of 16-bit samples.
//
// Set the output format, then the configuration and the stream format. After that
// each access unit takes a DecodeAccessUnit, which parses it, and a RenderFrame,
// which writes its sound. The first frame after SetOutputFormat only fills the
// filters and gives no sound. One thread at a time uses a decoder.
//
// All results are AacResult.
class AacDecoder {
public:
    AacDecoder();
    ~AacDecoder();
    AacDecoder(const AacDecoder&) = delete;
    AacDecoder& operator=(const AacDecoder&) = delete;

    int32_t SetOutputFormat(const AacOutputFormat* format);
    int32_t ValidateDecoderConfig(AacDecoderSpecificInfo* info) const; // parses it when needed
    int32_t SetDecoderSpecificInfo(AacDecoderSpecificInfo* info);
    int32_t SetStreamFormat(const AacStreamFormat* format);

    // On success the unit has moved on to the next frame in it.
    int32_t DecodeAccessUnit(AacAccessUnit* unit, AacAccessUnitInfo* info);
    // The record counts what was written, which may be nothing.
    int32_t RenderFrame(AacPcmBuffer* buffer, AacFrameRecord* record);

private:
    AacDecoderInstance* m_instance; // null without memory
};
