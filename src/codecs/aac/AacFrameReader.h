#pragma once

#include "codecs/BitReader.h"
#include "codecs/aac/AacTypes.h"

// Finds the next frame of an access unit: an ADTS frame, or the raw data as it is.

struct AdtsHeader {
    bool isPresent = false;
    int versionBit;
    int profile;
    int rateIndex;
    int channelConfiguration;
    int frameBytes; // with the header
};

class AacFrameReader {
public:
    explicit AacFrameReader(const AacAccessUnit& unit)
        : m_reader(unit.data + unit.consumed, size_t(unit.length - unit.consumed), BitReader::kOnes)
        , m_size(unit.length - unit.consumed)
        , m_searchLength(unit.searchLength)
    {
    }

    // After kAacOk the reader stands at the raw data. Without a header in an ADTS
    // stream that is also the answer: what was searched stays skipped.
    int FindFrame(int streamCode, AdtsHeader& header);

    BitReader& Reader() { return m_reader; }
    int BytesUsed() const { return int(m_reader.BytesUsed()); }
    void SkipFrame(const AdtsHeader& header) { m_reader.Seek(m_frameStart + size_t(header.frameBytes) * 8); }

private:
    int ReadHeader(AdtsHeader& header);
    int CheckBlockPositions(int blocks);

    BitReader m_reader;
    int m_size; // bytes
    int m_searchLength;
    size_t m_frameStart = 0; // in bits
};
