#include "capture/camera/CaptureFormat.h"

#include <algorithm>
#include <cstdint>

std::vector<CaptureFormat> ListCaptureFormats(const std::vector<VideoCaptureFormat>& formats)
{
    constexpr int kUsualRate = 30;
    std::vector<CaptureFormat> list;
    for (const VideoCaptureFormat& format : formats) {
        CaptureFormat entry { format };
        if (entry.framesPerSecond <= 0)
            entry.framesPerSecond = kUsualRate;
        const bool isKnown = std::any_of(list.begin(), list.end(), [&](const CaptureFormat& other) {
            return other.width == entry.width && other.height == entry.height
                && other.framesPerSecond == entry.framesPerSecond;
        });
        if (!isKnown)
            list.push_back(entry);
    }
    std::reverse(list.begin(), list.end());
    return list;
}

PictureSize FitToShape(const CaptureFormat& format, const CaptureRequest& request)
{
    const float wanted = float(request.width) / float(request.height);
    const float given = float(format.width) / float(format.height);
    if (wanted > given)
        return { format.width, std::max(int(float(format.width) / wanted + 0.5f), 1) };
    if (given > wanted)
        return { std::max(int(wanted * float(format.height) + 0.5f), 1), format.height };
    return { format.width, format.height };
}

// ---- Scores: the lower, the better

static int AreaScore(const CaptureFormat& format, const CaptureRequest& request)
{
    constexpr int kLargestExcess = 133;
    const PictureSize fitted = FitToShape(format, request);
    const int64_t percent = int64_t(fitted.width) * fitted.height * 100 / (int64_t(request.width) * request.height);
    if (percent < 100)
        return int(kLargestExcess - percent);
    return int(std::min<int64_t>(percent <= kLargestExcess ? percent - 100 : percent - 75, INT32_MAX));
}

static int RateScore(const CaptureFormat& format, const CaptureRequest& request)
{
    return std::max(100 - format.framesPerSecond * 100 / std::max(request.framesPerSecond, 1), 0);
}

// Size and rate take turns in narrowing the choice; the one that counts more begins.
const CaptureFormat* ChooseCaptureFormat(const std::vector<CaptureFormat>& formats, const CaptureRequest& request)
{
    constexpr int kPasses = 4;
    constexpr int kGoodArea = 58;
    constexpr int kGoodRate = 20;
    std::vector<const CaptureFormat*> left;
    for (const CaptureFormat& format : formats)
        left.push_back(&format);
    const CaptureFormat* best = nullptr;
    for (int pass = 0; pass < kPasses && !left.empty(); pass++) {
        const bool byArea = (pass % 2 == 0) == request.favourArea;
        const auto score = [&](const CaptureFormat* format) {
            return byArea ? AreaScore(*format, request) : RateScore(*format, request);
        };
        best = *std::min_element(left.begin(), left.end(), [&](const CaptureFormat* a, const CaptureFormat* b) {
            const int first = score(a);
            const int second = score(b);
            return first != second ? first < second : a->width * a->height < b->width * b->height;
        });
        int limit = score(best);
        if (pass < 2)
            limit = std::max(limit, byArea ? kGoodArea : kGoodRate);
        std::erase_if(left, [&](const CaptureFormat* format) { return score(format) > limit; });
    }
    return best;
}

static int RoundUp(int value, int step)
{
    return step > 1 ? (value + step - 1) / step * step : value;
}

CaptureFormat NegotiateFormat(const CaptureFormat& format, int width, int height)
{
    CaptureFormat result = format;
    if (format.maxWidth == 0 || format.width == width || format.height == height)
        return result;
    result.isResized = true;
    // Of the format's shape, and no smaller than what is wanted
    const double across = double(format.width) / width;
    const double down = double(format.height) / height;
    if (across > down)
        width = int(format.width / down);
    else if (across < down)
        height = int(format.height / across);
    result.width = std::clamp(RoundUp(width, format.stepX), format.minWidth, format.maxWidth);
    result.height = std::clamp(RoundUp(height, format.stepY), format.minHeight, format.maxHeight);
    return result;
}
