/*
 * Locates the next frame in an access unit and leaves the bit reader at its raw data. For ADTS,
 * FindFrame tries one byte position after another, and ReadHeader takes the fields apart and has
 * CheckBlockPositions verify the checksum if there are several blocks. Other kinds of stream are
 * passed through with only a test of size. m_frameStart remembers where the current header begins,
 * for stepping back, for the checksum and for SkipFrame.
 */
#include "codecs/aac/AacFrameReader.h"

#include "codecs/aac/AacConfig.h"

static constexpr int kHeaderBytes = 7;
static constexpr int kMinBytes = 10; // that a search needs
static constexpr int kMinRawBytes = 4;

int AacFrameReader::FindFrame(int streamCode, AdtsHeader& header)
{
    header = {};
    if (streamCode != kAacAdts)
        return m_size < kMinRawBytes ? kAacNeedsData : kAacOk;

    const int last = m_size - kMinBytes;
    for (int skipped = 0; skipped <= last; skipped++) {
        m_frameStart = size_t(skipped) * 8;
        m_reader.Seek(m_frameStart);
        if (!IsAdtsHeader(m_reader.Peek32()))
            continue;
        const int result = ReadHeader(header);
        // Stepping back to the header keeps it unread, so BytesUsed counts only the bytes skipped
        // before it.
        if (header.frameBytes > m_searchLength - skipped) {
            m_reader.Seek(m_frameStart);
            return kAacNeedsData;
        }
        // A frame no longer than its header holds no data, so this was a chance match and the
        // search goes on.
        if (header.frameBytes <= kHeaderBytes)
            continue;
        if (result)
            return result;
        if (header.frameBytes > m_size - skipped) {
            m_reader.Seek(m_frameStart);
            return kAacNeedsData;
        }
        header.isPresent = true;
        return kAacOk;
    }
    // With 100 bytes the last position tried is 90. The reader moves to 91, and the nine bytes
    // left may still begin a header.
    if (last >= 0)
        m_reader.Seek(size_t(last + 1) * 8);
    return kAacOk;
}

int AacFrameReader::ReadHeader(AdtsHeader& header)
{
    m_reader.Skip(12);
    header.versionBit = int(m_reader.Read(1));
    m_reader.Skip(2);
    // The bit is set when there is no checksum.
    const bool hasChecksum = !m_reader.ReadFlag();
    header.profile = int(m_reader.Read(2));
    header.rateIndex = int(m_reader.Read(4));
    m_reader.Skip(1);
    header.channelConfiguration = int(m_reader.Read(3));
    m_reader.Skip(4);
    header.frameBytes = int(m_reader.Read(13));
    m_reader.Skip(11); // buffer fullness
    const int moreBlocks = int(m_reader.Read(2));
    if (!hasChecksum)
        return kAacOk;
    if (moreBlocks)
        return CheckBlockPositions(moreBlocks);
    // This sum also covers the elements behind it. Like most players, we don't check it.
    m_reader.Skip(16);
    return kAacOk;
}

// A CRC with the polynomial 0x8005, highest bit first. From 0xFFFF, a 1 bit gives 0xFFFE and a 0
// bit gives 0x7FFB.
static uint32_t AddToChecksum(uint32_t sum, uint32_t value, int bits)
{
    for (int i = bits - 1; i >= 0; i--) {
        const bool differs = (value >> i & 1) != (sum >> 15 & 1);
        sum = (sum << 1 & 0xFFFF) ^ (differs ? 0x8005 : 0);
    }
    return sum;
}

// A frame of several blocks says where each begins, and has a sum over its header
// alone. Some writers leave the positions out of it.
int AacFrameReader::CheckBlockPositions(int blocks)
{
    // The header is read a second time for the sum, so the place behind it is kept to return to.
    const size_t positions = m_reader.Position();
    m_reader.Seek(m_frameStart);
    uint32_t sum = 0xFFFF;
    for (int i = 0; i < kHeaderBytes; i++)
        sum = AddToChecksum(sum, m_reader.Read(8), 8);
    const uint32_t headerSum = sum;
    m_reader.Seek(positions);
    for (int i = 0; i < blocks; i++)
        sum = AddToChecksum(sum, m_reader.Read(16), 16);
    const uint32_t expected = m_reader.Read(16);
    return expected == sum || expected == headerSum ? kAacOk : kAacInternalError;
}
