/*
 * Builds the 'avcC' and 'esds' boxes as plain bytes and reads picture size, sample rate and
 * channels from codec configurations. ParseAvcDecoderConfig splits an H.264 record into its
 * parameter sets and hands them to an AvcConfigBuilder, which keeps copies until Build finds the
 * declared counts reached and writes the box. ReadSpsSize walks through a set with SpsBits; since
 * numbers vary in length, each field must be read in order even if its value is not needed. Input
 * that is cut off or not understood gives null or zeros.
 */
#include "f4v/CodecBoxes.h"

#include "f4v/Box.h"

#include <algorithm>

using orvx::f4v::impl::FieldBytes;

// ---- 'avcC'

AvcConfigBuilder::AvcConfigBuilder(
    int profile, int compatibility, int level, int lengthSize, int spsCount, int ppsCount)
    : m_profile(profile)
    , m_compatibility(compatibility)
    , m_level(level)
    , m_lengthSize(lengthSize)
    , m_spsCount(spsCount)
    , m_ppsCount(ppsCount)
{
}

int AvcConfigBuilder::Add(Sets& sets, int declared, std::span<const uint8_t> bytes, int tooMany)
{
    // A set beyond the declared count is refused and not kept, so Build never writes more sets
    // than its count bytes say.
    if (int(sets.size()) >= declared)
        return tooMany;
    sets.emplace_back(bytes.begin(), bytes.end());
    return 0;
}

int AvcConfigBuilder::Build(std::vector<uint8_t>& out) const
{
    // Both counts are checked before anything is written, so out stays as it was on failure.
    if (int(m_sps.size()) < m_spsCount)
        return kTooFewSps;
    if (int(m_pps.size()) < m_ppsCount)
        return kTooFewPps;

    FieldBytes fields;
    const auto putSets = [&](const Sets& sets) {
        for (const auto& set : sets)
            fields.Put16(uint32_t(set.size())).PutBytes(set);
    };
    // 8 bytes of box header, 6 up to the count of the first sets, and 1 for the count of the
    // second. Each set adds its 2 bytes of length.
    size_t length = 15;
    for (const Sets* sets : { &m_sps, &m_pps }) {
        for (const auto& set : *sets)
            length += 2 + set.size();
    }
    fields.Put32(length).Put32(FourCC("avcC")).Put8(1);
    // The upper six bits are reserved ones, and the lower two hold the length size less one: 4
    // gives 0xFF.
    fields.Put8(m_profile).Put8(m_compatibility).Put8(m_level).Put8(0xFC | (m_lengthSize - 1));
    // Five bits are left for the count, so it must not exceed 31.
    fields.Put8(0xE0 | m_spsCount);
    putSets(m_sps);
    fields.Put8(m_ppsCount);
    putSets(m_pps);
    out = fields.Bytes();
    return 0;
}

// Takes the next set off the record; empty when it is cut off.
static std::span<const uint8_t> TakeSet(std::span<const uint8_t>& record)
{
    if (record.size() < 2)
        return {};
    const size_t length = size_t(record[0]) << 8 | record[1];
    // On failure the record is not moved on. A set of length 0 also comes back empty, and the
    // parser rejects both alike.
    if (record.size() - 2 < length)
        return {};
    const auto set = record.subspan(2, length);
    record = record.subspan(2 + length);
    return set;
}

std::unique_ptr<AvcConfigBuilder> ParseAvcDecoderConfig(std::span<const uint8_t> record)
{
    // Six fixed bytes and the second count are the least a record can have.
    if (record.size() < 7)
        return nullptr;
    const auto head = record;
    const int spsCount = head[5] & 0x1F;
    record = record.subspan(6);
    std::vector<std::span<const uint8_t>> sets;
    for (int i = 0; i < spsCount; i++)
        sets.push_back(TakeSet(record));
    // The sets may have used up the record, and the second count is read from its first byte.
    if (record.empty())
        return nullptr;
    const int ppsCount = record[0] & 0x1F;
    record = record.subspan(1);
    for (int i = 0; i < ppsCount; i++)
        sets.push_back(TakeSet(record));

    if (spsCount == 0 || ppsCount == 0)
        return nullptr;
    auto builder = std::make_unique<AvcConfigBuilder>(head[1], head[2], head[3], (head[4] & 3) + 1, spsCount, ppsCount);
    // The first spsCount entries are sequence sets and the rest picture sets. The builder was
    // given these same counts, so no Add can fail here.
    for (int i = 0; i < int(sets.size()); i++) {
        if (sets[i].empty())
            return nullptr;
        if (i < spsCount)
            builder->AddSps(sets[i]);
        else
            builder->AddPps(sets[i]);
    }
    return builder;
}

// ---- The size of pictures

// Bits of a parameter set, without the bytes that keep start codes out of it. Past the
// end everything is 0.
class SpsBits {
public:
    explicit SpsBits(std::span<const uint8_t> bytes)
    {
        int zeros = 0;
        for (const uint8_t byte : bytes) {
            // In 0, 0, 3, 1 the 3 is dropped and 0, 0, 1 remains. The 3 also restarts the count of
            // zeros.
            const bool isGuard = zeros >= 2 && byte == 3;
            zeros = byte ? 0 : zeros + 1;
            if (!isGuard)
                m_bytes.push_back(byte);
        }
    }

    uint32_t Get(int count)
    {
        uint32_t value = 0;
        for (; count > 0; count--, m_position++) {
            const size_t byte = m_position / 8;
            value = value << 1 | (byte < m_bytes.size() ? m_bytes[byte] >> (7 - m_position % 8) & 1 : 0);
        }
        return value;
    }

    uint32_t GetNumber() // with as many zeros before it as it has bits behind its first
    {
        // The bits 00101 have two zeros, then the 1, then 01: 3 + 1 gives 4. The limit of 31 keeps
        // the shift within 32 bits, and the end check stops the count where Get would return zeros
        // forever.
        int zeros = 0;
        while (zeros < 31 && !IsAtEnd() && Get(1) == 0)
            zeros++;
        return (1u << zeros) - 1 + Get(zeros);
    }

    void SkipScalingList(int size)
    {
        int last = 8, next = 8;
        for (int i = 0; i < size && next != 0; i++) {
            const uint32_t coded = GetNumber();
            // Odd codes are positive and even ones negative: 1, 2, 3 mean 1, -1, 2. If next
            // becomes 0, the rest of the list is not coded and reading stops.
            const int delta = coded & 1 ? int(coded / 2) + 1 : -int(coded / 2);
            next = (last + delta) & 0xFF;
            last = next ? next : last;
        }
    }

    bool IsAtEnd() const { return m_position >= 8 * m_bytes.size(); }

private:
    std::vector<uint8_t> m_bytes;
    size_t m_position = 0;
};

static bool HasChromaFormat(uint32_t profile)
{
    // Only these profiles carry the chroma format and scaling lists. Looking for them in another
    // would shift all the fields that follow.
    constexpr uint32_t kProfiles[] = { 100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135 };
    return std::find(std::begin(kProfiles), std::end(kProfiles), profile) != std::end(kProfiles);
}

CodedSize ReadSpsSize(std::span<const uint8_t> sps)
{
    SpsBits bits(sps);
    bits.Get(8);
    const uint32_t profile = bits.Get(8);
    bits.Get(16);
    bits.GetNumber(); // the set's own number
    uint32_t chroma = 1;
    if (HasChromaFormat(profile)) {
        chroma = bits.GetNumber();
        if (chroma == 3 && bits.Get(1)) // planes coded apart
            chroma = 0;
        bits.GetNumber();
        bits.GetNumber();
        bits.Get(1);
        if (bits.Get(1)) {
            for (int i = 0; i < (chroma == 3 ? 12 : 8); i++) {
                if (bits.Get(1))
                    bits.SkipScalingList(i < 6 ? 16 : 64);
            }
        }
    }
    bits.GetNumber();
    const uint32_t orderType = bits.GetNumber();
    if (orderType == 0) {
        bits.GetNumber();
    } else if (orderType == 1) {
        bits.Get(1);
        bits.GetNumber();
        bits.GetNumber();
        // A damaged set can announce billions of entries; the end check ends the loop when its
        // bits run out.
        for (uint32_t count = bits.GetNumber(); count > 0 && !bits.IsAtEnd(); count--)
            bits.GetNumber();
    }
    bits.GetNumber();
    bits.Get(1);
    const uint64_t columns = uint64_t(bits.GetNumber()) + 1;
    const uint64_t rows = uint64_t(bits.GetNumber()) + 1;
    const bool isFrame = bits.Get(1);
    if (!isFrame)
        bits.Get(1);
    bits.Get(1);

    const int fields = isFrame ? 1 : 2;
    int64_t width = int64_t(columns) * 16;
    // Without the frame flag a row counts for each of two fields, so the height doubles. 64 bits
    // hold the product even for the largest coded numbers.
    int64_t height = int64_t(rows) * 16 * fields;
    if (bits.Get(1)) { // cropped, in units of the chroma planes
        const int unitX = chroma == 1 || chroma == 2 ? 2 : 1;
        const int unitY = (chroma == 1 ? 2 : 1) * fields;
        // Only the sum of the two offsets matters, so it makes no difference which operand is read
        // first.
        width -= unitX * (int64_t(bits.GetNumber()) + bits.GetNumber());
        height -= unitY * (int64_t(bits.GetNumber()) + bits.GetNumber());
    }
    constexpr int64_t kMaxSide = 16384;
    // A whole set still has bits behind the cropping, so standing at the end means that it was cut
    // off and zeros were read.
    if (bits.IsAtEnd() || width <= 0 || height <= 0 || width > kMaxSide || height > kMaxSide)
        return {};
    return { int(width), int(height) };
}

// ---- 'esds'

AacConfig ReadAacConfig(std::span<const uint8_t> config)
{
    constexpr uint32_t kRates[]
        = { 96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350 };
    constexpr uint32_t kExplicitRate = 15;
    if (config.size() < 2)
        return {};
    // The index straddles two bytes: 0x12, 0x10 gives 2 << 1 | 0 = 4, which is 44100.
    const uint32_t index = (config[0] & 7) << 1 | config[1] >> 7;
    if (index < std::size(kRates))
        return { kRates[index], config[1] >> 3 & 15 };
    if (index != kExplicitRate || config.size() < 5)
        return {};
    // The 24 bits of an explicit rate begin in the second byte and are split 7, 8, 8 and 1.
    const uint32_t rate
        = (config[1] & 0x7Fu) << 17 | uint32_t(config[2]) << 9 | uint32_t(config[3]) << 1 | config[4] >> 7;
    return { rate, config[4] >> 3 & 15 };
}

// The descriptors' lengths always take four bytes of 7 bits.
static void PutLength(FieldBytes& fields, size_t length)
{
    // The top bit says that another byte follows: 200 becomes 0x80, 0x80, 0x81, 0x48. The fixed
    // width lets BuildEsds use constant sums.
    for (int shift = 21; shift > 0; shift -= 7)
        fields.Put8(0x80 | (length >> shift & 0x7F));
    fields.Put8(length & 0x7F);
}

std::vector<uint8_t> BuildEsds(std::span<const uint8_t> config, uint32_t maxBitrate, uint32_t avgBitrate)
{
    constexpr uint8_t kStream = 3, kDecoder = 4, kDecoderConfig = 5, kSync = 6;
    const size_t size = config.size();

    FieldBytes fields;
    // 12 bytes up to the first descriptor, 5 for its tag and length, and the size + 32 inside it.
    fields.Put32(size + 49).Put32(FourCC("esds")).Put32(0);
    fields.Put8(kStream);
    PutLength(fields, size + 32);
    fields.Put16(0x40).Put8(0x10); // its number and its priority
    fields.Put8(kDecoder);
    // 13 fixed bytes, then 5 for the tag and length of the config, then the config itself.
    PutLength(fields, size + 18);
    fields.Put8(0x40).Put8(0x15); // MPEG-4 audio
    fields.Put8(0).Put16(1536);   // the decoder's buffer
    fields.Put32(maxBitrate).Put32(avgBitrate);
    fields.Put8(kDecoderConfig);
    PutLength(fields, size);
    fields.PutBytes(config);
    fields.Put8(kSync);
    PutLength(fields, 1);
    fields.Put8(2); // as MP4 files have it
    return fields.Bytes();
}
