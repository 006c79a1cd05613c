#include "raster/Gradient.h"

#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/LinearLight.h"

#include <algorithm>

namespace {

// The two stops around a position that moves from 0 to 256. The first and the last colour
// reach to the ends.
class StopWalk {
public:
    StopWalk(const GradientRecord& record, bool linearLight)
        : m_record(record)
        , m_linearLight(linearLight)
    {
        if (record.count) {
            m_right = record.ratios[0];
            m_leftColor = m_rightColor = ColorOf(0);
        }
    }

    void MoveTo(int position)
    {
        while (m_right < position) {
            m_left = m_right;
            m_leftColor = m_rightColor;
            m_right = 256;
            if (m_next < m_record.count) {
                m_right = m_record.ratios[m_next];
                m_rightColor = ColorOf(m_next++);
            }
        }
        m_leftWeight = m_right - position;
        m_rightWeight = position - m_left;
    }

    // The channel at the position, times GetDivisor.
    int GetChannel(int shift) const
    {
        const int left = int(m_leftColor >> shift & 0xff);
        const int right = int(m_rightColor >> shift & 0xff);
        return m_leftWeight + m_rightWeight > 0 ? left * m_leftWeight + right * m_rightWeight : left;
    }
    int GetDivisor() const { return std::max(m_leftWeight + m_rightWeight, 1); }

private:
    uint32_t ColorOf(int stop) const
    {
        return m_linearLight ? SrgbToLinear8(m_record.colors[stop]) : m_record.colors[stop];
    }

    const GradientRecord& m_record;
    bool m_linearLight;
    int m_next = 1;
    int m_left = 0;
    int m_right = 256;
    uint32_t m_leftColor = 0;
    uint32_t m_rightColor = 0;
    int m_leftWeight = 0;
    int m_rightWeight = 0;
};

} // namespace

void BuildGradientRamp(const GradientRecord& record, GradientRamp& ramp, int interpolation)
{
    const bool linearLight = (interpolation & kInterpolationMask) == kInterpolateLinearRgb;
    StopWalk walk(record, linearLight);
    for (int position = 0; position < GradientRamp::kEntries; position++) {
        walk.MoveTo(position);
        uint32_t color = 0;
        for (int shift = 0; shift < 32; shift += 8)
            color |= uint32_t(walk.GetChannel(shift) / walk.GetDivisor()) << shift;
        ramp.colors[position] = PremultiplyArgb(linearLight ? LinearToSrgb8(color) : color);
    }
}

void BuildGradientRampFloat(const GradientRecord& record, GradientRampFloat& ramp, int interpolation)
{
    const bool linearLight = (interpolation & kInterpolationMask) == kInterpolateLinearRgb;
    StopWalk walk(record, linearLight);
    for (int position = 0; position < GradientRamp::kEntries; position++) {
        walk.MoveTo(position);
        const auto channel = [&](int shift) { return float(walk.GetChannel(shift)) / float(walk.GetDivisor()); };
        const float alpha = channel(24);
        const float scale = alpha >= 255 ? 1.0f : alpha > 0 ? (alpha + 1) / 255 : 0.0f;
        const auto color
            = [&](int shift) { return (linearLight ? LinearToSrgbFloat(channel(shift)) : channel(shift)) * scale; };
        ramp.entries[position] = { color(16), color(8), color(0), alpha };
    }
}
