#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// The boxes that describe H.264 and AAC to a player, made of what streams say about
// themselves in their first message.

class AvcConfigBuilder {
public:
    static constexpr int kTooManySps = 43, kTooManyPps = 44, kTooFewSps = 45, kTooFewPps = 46;

    AvcConfigBuilder(int profile, int compatibility, int level, int lengthSize, int spsCount, int ppsCount);

    // 0, or one of the numbers above.
    int AddSps(std::span<const uint8_t> bytes) { return Add(m_sps, m_spsCount, bytes, kTooManySps); }
    int AddPps(std::span<const uint8_t> bytes) { return Add(m_pps, m_ppsCount, bytes, kTooManyPps); }
    int Build(std::vector<uint8_t>& out) const; // an 'avcC' box

    const std::vector<uint8_t>& FirstSps() const { return m_sps.front(); }

private:
    using Sets = std::vector<std::vector<uint8_t>>;

    static int Add(Sets& sets, int declared, std::span<const uint8_t> bytes, int tooMany);

    const int m_profile;
    const int m_compatibility;
    const int m_level;
    const int m_lengthSize; // of a unit's length in the stream: 1 to 4 bytes
    const int m_spsCount;
    const int m_ppsCount;
    Sets m_sps;
    Sets m_pps;
};

// Null when the record is cut off, or lacks a set of either kind.
std::unique_ptr<AvcConfigBuilder> ParseAvcDecoderConfig(std::span<const uint8_t> record);

struct CodedSize {
    int width = 0; // 0 x 0: not known
    int height = 0;
};
CodedSize ReadSpsSize(std::span<const uint8_t> sps);

struct AacConfig {
    uint32_t sampleRate = 0; // 0: not known
    int channels = 0;
};
AacConfig ReadAacConfig(std::span<const uint8_t> config); // an AudioSpecificConfig

std::vector<uint8_t> BuildEsds(std::span<const uint8_t> config, uint32_t maxBitrate, uint32_t avgBitrate);
