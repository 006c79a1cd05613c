#include "vp6enc/Vp6Prediction.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static constexpr int kAround = 2; // samples that filters reach beyond a block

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

void Vp6FrameBuffer::CopyFrom(const Vp6SourceImage& picture)
{
    const uint8_t* samples[3] = { picture.y, picture.u, picture.v };
    for (int i = 0; i < 3; i++) {
        const ptrdiff_t stride = i ? picture.chromaStride : picture.yStride;
        for (int y = 0; y < planes[i].height; y++)
            memcpy(planes[i].At(0, y), samples[i] + y * stride, size_t(planes[i].width));
    }
    ExtendEdges();
}

Vp6BlockPredictor::Vp6BlockPredictor(int profile, const Vp6FilterState& filters, bool smoothsEdges, int quantiser)
    : m_filters(profile ? filters : Vp6FilterState())
    , m_edgeLimit(profile && smoothsEdges ? kVp6EdgeLimits[quantiser] : -1)
{
}

// Finds the block at a position of the plane, with at least two samples around it. What lies
// beyond the border is copied into the area.
Vp6BlockPredictor::Samples Vp6BlockPredictor::Fetch(const BorderedPlane& reference, int x, int y, Area& area)
{
    constexpr int kRowRead = 16; // bytes that fast forms load
    constexpr ptrdiff_t pitch = Vp6DspRoutines::kAreaPitch;
    const int left = x - kAround;
    const int top = y - kAround;
    if (left >= -reference.border && left + kRowRead + 1 <= reference.width + reference.border
        && top >= -reference.border && top + kAreaRows <= reference.height + reference.border)
        return { reference.At(x, y), reference.pitch };
    for (int row = 0; row < kAreaRows; row++) {
        const uint8_t* source = reference.At(0, std::clamp(top + row, 0, reference.height - 1));
        for (int column = 0; column < kAreaRows; column++)
            area[row * pitch + column] = source[std::clamp(left + column, 0, reference.width - 1)];
    }
    return { area + kAround * pitch + kAround, pitch };
}

bool Vp6BlockPredictor::IsCubic(Vp6Vector vector, const Samples& source) const
{
    if (m_filters.mode != Vp6FilterMode::adaptive)
        return m_filters.mode == Vp6FilterMode::cubic;
    const int longest = 2 << m_filters.vectorLength;
    if (m_filters.vectorLength && (std::abs(vector.x) > longest || std::abs(vector.y) > longest))
        return false;
    return !m_filters.varianceThreshold
        || m_routines->BlockVariance(source.samples, source.pitch) >= m_filters.varianceThreshold;
}

Vp6BlockPredictor::Source Vp6BlockPredictor::Find(
    const BorderedPlane& reference, Vp6BlockPlace place, Vp6Vector vector, bool isLuma, Area& area) const
{
    // Whole pixels towards 0: that decides which samples are smoothed and measured.
    const int unit = isLuma ? 4 : 8;
    const int offsetX = vector.x / unit;
    const int offsetY = vector.y / unit;
    Source source = { Fetch(reference, place.x + offsetX, place.y + offsetY, area),
        (vector.x & (unit - 1)) * (8 / unit), (vector.y & (unit - 1)) * (8 / unit), nullptr };
    if (m_edgeLimit >= 0 && ((offsetX | offsetY) & 7)) {
        // Of the reference's blocks, one edge in each direction can run through the area.
        constexpr ptrdiff_t pitch = Vp6DspRoutines::kAreaPitch;
        const int column = offsetX & 7 ? (-offsetX & 7) + kAround : 0;
        const int row = offsetY & 7 ? (-offsetY & 7) + kAround : 0;
        const Samples& from = source.from;
        m_routines->CopySmoothed(
            from.samples - kAround * from.pitch - kAround, from.pitch, column, row, m_edgeLimit, area);
        source.from = { area + kAround * pitch + kAround, pitch };
    }
    if (!source.phaseX && !source.phaseY)
        return source;
    if (isLuma && IsCubic(vector, source.from))
        source.filters = kVp6CubicFilters[m_filters.filterSet];
    // The fractions count from the pixel to the left and above.
    if (source.phaseX && vector.x < 0)
        source.from.samples--;
    if (source.phaseY && vector.y < 0)
        source.from.samples -= source.from.pitch;
    return source;
}

void Vp6BlockPredictor::Predict(const BorderedPlane& reference, Vp6BlockPlace place, Vp6Vector vector, bool isLuma,
    uint8_t* target, ptrdiff_t targetPitch) const
{
    alignas(16) Area area;
    const Source source = Find(reference, place, vector, isLuma, area);
    const Samples& from = source.from;
    if (source.phaseX || source.phaseY) {
        m_routines->PredictBlock(
            from.samples, from.pitch, target, targetPitch, source.phaseX, source.phaseY, source.filters);
        return;
    }
    for (int row = 0; row < 8; row++)
        memcpy(target + row * targetPitch, from.samples + row * from.pitch, 8);
}

Vp6BlockPredictor::Samples Vp6BlockPredictor::Look(
    const BorderedPlane& reference, Vp6BlockPlace place, Vp6Vector vector, bool isLuma, Room& room) const
{
    const Source source = Find(reference, place, vector, isLuma, room.area);
    if (!source.phaseX && !source.phaseY)
        return source.from;
    m_routines->PredictBlock(
        source.from.samples, source.from.pitch, room.block, 8, source.phaseX, source.phaseY, source.filters);
    return { room.block, 8 };
}
