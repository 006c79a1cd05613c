#pragma once

#include "codecs/aac/AacChannelStream.h"

// Reads one raw data block into channels, in the order of the stream.
class AacElementList {
public:
    AacElementList() = default;
    ~AacElementList();
    AacElementList(const AacElementList&) = delete;
    AacElementList& operator=(const AacElementList&) = delete;

    // kAacNeedsData when the data ends inside the block. A stream code that leaves the
    // kind of stream open is settled here.
    int ParseRawDataBlock(BitReader& reader, const AacSyntaxContext& context, int32_t& streamCode);

    int Count() const { return m_count; } // channels of the frame
    AacChannelItem& Channel(int index) { return *m_channels[index]; }
    bool HasSbr() const { return m_hasSbr; }

private:
    static constexpr int kMaxChannels = 64;

    int ParseElement(BitReader& reader, const AacSyntaxContext& context, int element);
    int ParseFillElement(BitReader& reader);
    AacChannelItem* TakeChannel();

    AacChannelItem* m_channels[kMaxChannels] = {}; // those of earlier frames are used again
    int m_count = 0;
    int m_previousElement = 0;
    bool m_hasSbr = false;
};
