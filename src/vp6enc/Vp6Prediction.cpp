#include "vp6enc/Vp6Prediction.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

Vp6Vector Vp6MeanVector(const Vp6Vector (&vectors)[4])
{
    const auto mean = [](int sum) { return int16_t((sum + (sum >= 0) + 1) >> 2); };
    return { mean(vectors[0].x + vectors[1].x + vectors[2].x + vectors[3].x),
        mean(vectors[0].y + vectors[1].y + vectors[2].y + vectors[3].y) };
}

bool Vp6FrameBuffer::Create(int width, int height)
{
    const bool done = planes[0].Create(width, height, kBorder) && planes[1].Create(width / 2, height / 2, kBorder / 2)
        && planes[2].Create(width / 2, height / 2, kBorder / 2);
    if (!done)
        Destroy();
    return done;
}

void Vp6FrameBuffer::Destroy()
{
    for (BorderedPlane& plane : planes)
        plane.Destroy();
}

void Vp6FrameBuffer::ExtendEdges()
{
    for (BorderedPlane& plane : planes)
        plane.ExtendEdges();
}

void Vp6FrameBuffer::CopyFrom(const Vp6FrameBuffer& other)
{
    for (int i = 0; i < 3; i++) {
        const BorderedPlane& plane = planes[i];
        memcpy(plane.At(-plane.border, -plane.border), other.planes[i].At(-plane.border, -plane.border),
            size_t(plane.pitch) * size_t(plane.height + 2 * plane.border));
    }
}

Vp6BlockPredictor::Vp6BlockPredictor(int profile, const Vp6FilterState& filters, bool smoothsEdges, int quantiser)
    : m_filters(profile ? filters : Vp6FilterState())
    , m_edgeLimit(profile && smoothsEdges ? kVp6EdgeLimits[quantiser] : -1)
{
}

// Finds the block at a position of the plane, with at least two samples around it. What
// lies beyond the border, or is to be changed, is copied into the area.
Vp6BlockPredictor::Source Vp6BlockPredictor::Fetch(
    const BorderedPlane& reference, int x, int y, bool changes, Area& area)
{
    constexpr int kAround = 2;
    constexpr int kRowRead = 16; // bytes that fast forms load
    constexpr ptrdiff_t pitch = Vp6DspRoutines::kAreaPitch;
    const int left = x - kAround;
    const int top = y - kAround;
    const bool isInside = left >= -reference.border && left + kRowRead + 1 <= reference.width + reference.border
        && top >= -reference.border && top + kAreaRows <= reference.height + reference.border;
    if (isInside && !changes)
        return { reference.At(x, y), reference.pitch };
    if (isInside) {
        for (int row = 0; row < kAreaRows; row++)
            memcpy(area + row * pitch, reference.At(left, top + row), kRowRead);
    } else {
        for (int row = 0; row < kAreaRows; row++) {
            const uint8_t* source = reference.At(0, std::clamp(top + row, 0, reference.height - 1));
            for (int column = 0; column < kAreaRows; column++)
                area[row * pitch + column] = source[std::clamp(left + column, 0, reference.width - 1)];
        }
    }
    return { area + kAround * pitch + kAround, pitch };
}

// Of the reference's blocks, one edge in each direction can run through the area.
void Vp6BlockPredictor::SmoothEdges(int offsetX, int offsetY, Area& area) const
{
    const int column = -offsetX & 7;
    const int row = -offsetY & 7;
    if (column)
        m_routines->FilterVerticalEdge(area + column + 2, m_edgeLimit);
    if (row)
        m_routines->FilterHorizontalEdge(area + (row + 2) * Vp6DspRoutines::kAreaPitch, m_edgeLimit);
}

bool Vp6BlockPredictor::IsCubic(Vp6Vector vector, const Source& source) const
{
    if (m_filters.mode != Vp6FilterMode::adaptive)
        return m_filters.mode == Vp6FilterMode::cubic;
    const int longest = 2 << m_filters.vectorLength;
    if (m_filters.vectorLength && (std::abs(vector.x) > longest || std::abs(vector.y) > longest))
        return false;
    return !m_filters.varianceThreshold
        || m_routines->BlockVariance(source.samples, source.pitch) >= m_filters.varianceThreshold;
}

void Vp6BlockPredictor::Predict(const BorderedPlane& reference, Vp6BlockPlace place, Vp6Vector vector, bool isLuma,
    uint8_t* target, ptrdiff_t targetPitch) const
{
    // Whole pixels towards 0: that decides which samples are smoothed and measured.
    const int unit = isLuma ? 4 : 8;
    const int offsetX = vector.x / unit;
    const int offsetY = vector.y / unit;
    const bool hasEdges = m_edgeLimit >= 0 && ((offsetX | offsetY) & 7);
    alignas(16) Area area;
    Source source = Fetch(reference, place.x + offsetX, place.y + offsetY, hasEdges, area);
    if (hasEdges)
        SmoothEdges(offsetX, offsetY, area);

    const int phaseX = (vector.x & (unit - 1)) * (8 / unit);
    const int phaseY = (vector.y & (unit - 1)) * (8 / unit);
    if (!phaseX && !phaseY) {
        for (int row = 0; row < 8; row++)
            memcpy(target + row * targetPitch, source.samples + row * source.pitch, 8);
        return;
    }
    const bool isCubic = isLuma && IsCubic(vector, source);
    // The fractions count from the pixel to the left and above.
    if (phaseX && vector.x < 0)
        source.samples--;
    if (phaseY && vector.y < 0)
        source.samples -= source.pitch;
    m_routines->PredictBlock(source.samples, source.pitch, target, targetPitch, phaseX, phaseY,
        isCubic ? kVp6CubicFilters[m_filters.filterSet] : nullptr);
}
