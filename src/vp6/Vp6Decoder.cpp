#include "vp6/Vp6Decoder.h"
#include "runtime/CpuInfo.h"

#include <algorithm>

Vp6Status Vp6Decoder::Decode(const uint8_t* data, size_t size)
{
    constexpr size_t kEmptyHead = 3;
    if (size == 0 || (size >= kEmptyHead && std::all_of(data, data + kEmptyHead, [](uint8_t byte) { return !byte; })))
        return kVp6Ok;
    const uint64_t start = Vp6Microseconds();
    const Vp6FrameHeader before = m_frames.GetHeader();
    if (const Vp6Status status = m_frames.Decode(data, size))
        return status;
    m_decoding.Add(start);
    const Vp6FrameHeader& header = m_frames.GetHeader();
    m_quantiser = header.isKey ? header.quantiser : (3 * m_quantiser + header.quantiser + 2) / 4;
    if (m_target && (header.rows != before.rows || header.columns != before.columns))
        ChooseFirstLevel();
    return kVp6Ok;
}

void Vp6Decoder::SetLevel(int level)
{
    m_level = level;
    m_target = 0;
}

void Vp6Decoder::SetAutomaticLevel(int target)
{
    if (m_target == std::max(target, 1))
        return; // the level has been found out meanwhile
    m_target = std::max(target, 1);
    ChooseFirstLevel();
}

void Vp6Decoder::ChooseFirstLevel()
{
    const Vp6FrameHeader& header = m_frames.GetHeader();
    const int64_t clock = std::max(GetCpuMhz(), 1);
    const int64_t load = int64_t(header.Width()) * header.Height() * 100 / (clock * m_target);
    m_level = load > 150 ? 0 : load > 100 ? 8 : load > 90 ? 4 : load > 80 ? 5 : 6;
}

void Vp6Decoder::ChooseLevel()
{
    // Until a level was tried, its time is a guess.
    static constexpr uint32_t kShares[4] = { 2, 2, 4, 8 };
    for (int i = 0; i < 4; i++) {
        if (!m_filtering[i].microseconds)
            m_filtering[i].microseconds = m_decoding.microseconds / kShares[i] + m_showing.microseconds;
    }
    uint64_t current = 0;
    for (int i = 0; i < 4; i++)
        current = kChoices[i] == m_level ? m_filtering[i].microseconds : current;

    const uint64_t target = uint64_t(m_target);
    const uint64_t least = uint64_t(m_decoding.microseconds) + m_showing.microseconds + m_filtering[3].microseconds;
    uint64_t budget, base;
    if (least + current > target * 310) {
        budget = target * 310;
        base = least;
        m_decodingBefore = m_decoding.microseconds;
    } else if (least + current > target * 280 && least + current < target * 300) {
        return;
    } else {
        budget = target * 280;
        base = uint64_t(m_decodingBefore) + m_showing.microseconds;
    }
    m_level = 0;
    for (int i = 3; i >= 0; i--) {
        if (m_filtering[i].microseconds + base < budget)
            m_level = kChoices[i];
    }
}

const Vp6FrameBuffer* Vp6Decoder::GetPicture()
{
    const Vp6FrameBuffer* decoded = m_frames.GetPicture();
    if (!decoded)
        return nullptr;
    if (m_target)
        ChooseLevel();
    const uint64_t start = Vp6Microseconds();
    const Vp6FrameBuffer* picture = m_filters.Filter(*decoded, m_level, m_quantiser, m_mayAddNoise);
    if (m_black && picture != decoded)
        m_filters.ClampLumaRange(m_black, m_white);
    for (int i = 0; i < 4; i++) {
        if (kChoices[i] == m_level)
            m_filtering[i].Add(start);
    }
    return picture;
}
