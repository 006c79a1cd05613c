#include "capture/sound/TimeScaleBuffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

static constexpr int kFrameRoom = 3000;

int TimeScaleBuffer::FrameLengthForRate(int rate)
{
    static constexpr struct {
        int rate;
        int samples;
    } kLengths[] = { { 8000, 270 }, { 10000, 270 }, { 11000, 360 }, { 11025, 360 }, { 12000, 370 }, { 16000, 510 },
        { 22000, 730 }, { 22050, 730 }, { 44000, 1200 }, { 44100, 1480 } };
    for (const auto& row : kLengths) {
        if (row.rate == rate)
            return row.samples;
    }
    return std::clamp(int(rate / 30.625), 1, kMaxOutput);
}

TimeScaleBuffer::TimeScaleBuffer(double ratio, int rate)
    : m_rate(rate)
    , m_outputLength(FrameLengthForRate(rate))
    , m_queue(static_cast<int16_t*>(FixedNewArray(kFrameRoom, sizeof(int16_t))))
    , m_input(static_cast<double*>(FixedNewArray(kFrameRoom, sizeof(double))))
    , m_history(static_cast<double*>(FixedNewArray(2 * kFrameRoom, sizeof(double), kZeroFill)))
{
    SetRatio(ratio);
}

TimeScaleBuffer::~TimeScaleBuffer()
{
    FixedFree(m_queue);
    FixedFree(m_input);
    FixedFree(m_history);
}

void TimeScaleBuffer::SetRatio(double ratio)
{
    m_ratio = std::clamp(ratio, 1.0, 1.5);
    m_inputLength = int(m_outputLength * m_ratio);
}

void TimeScaleBuffer::Process(const int16_t* input, int count, int16_t* output, Joints& joints)
{
    const bool follows = joints.count > 0;
    int frame = 0;
    while (count > 0 || m_waiting >= m_inputLength) {
        const int taken = std::clamp(m_inputLength - m_waiting, 0, count);
        memcpy(m_queue + m_waiting, input, size_t(taken) * sizeof *input);
        input += taken;
        count -= taken;
        m_waiting += taken;
        if (m_waiting < m_inputLength)
            return;
        int offset = follows && frame < joints.count ? joints.offsets[frame] : -1;
        ProcessFrame(output, &offset);
        if (!follows && frame < Joints::kMost)
            joints.offsets[joints.count++] = offset;
        frame++;
        output += m_outputLength;
        // After a change of the ratio more than a frame may have waited.
        m_waiting -= m_inputLength;
        memmove(m_queue, m_queue + m_inputLength, size_t(m_waiting) * sizeof *m_queue);
    }
}

// Of the stretch to leave out: where the input looks most like what was to come.
int TimeScaleBuffer::FindOffset() const
{
    const double* const expected = m_history + m_outputLength;
    int best = 0;
    double bestMatch = -1e37;
    for (int offset = 0; offset < m_inputLength - m_outputLength; offset++) {
        double match = 0;
        for (int i = 0; i < m_overlap; i++)
            match += expected[i] * m_input[offset + i];
        if (match > bestMatch) {
            bestMatch = match;
            best = offset;
        }
    }
    return best;
}

void TimeScaleBuffer::ProcessFrame(int16_t* output, int* offset)
{
    std::copy_n(m_queue, m_inputLength, m_input);
    const double* const expected = m_history + m_outputLength;
    const int extra = m_inputLength - m_outputLength;
    if (extra > 0 && 2 * m_outputLength < m_overlap + m_inputLength) {
        if (*offset < 0)
            *offset = FindOffset();
        const double* const joined = m_input + *offset;
        for (int i = 0; i < m_overlap; i++) {
            const double old = (std::cos(i * std::numbers::pi / m_overlap) + 1) / 2;
            m_history[i] = old * expected[i] + (1 - old) * joined[i];
        }
        std::copy_n(joined + m_overlap, m_inputLength - *offset - m_overlap, m_history + m_overlap);
        m_overlap = extra - *offset;
    } else {
        *offset = 0;
        std::copy_n(expected, m_overlap, m_history);
        std::copy_n(m_input, m_inputLength, m_history + m_overlap);
        m_overlap += extra;
    }
    for (int i = 0; i < m_outputLength; i++)
        output[i] = int16_t(std::clamp(m_history[i], -32767.0, 32767.0));
}
