/*
 * Moves pixels of the source by amounts that it reads from the channels of a second bitmap, the
 * map. Apply brings the map to the display's scale through ScaledMap, works out for each pixel of
 * the result where in the source it comes from, and has Surroundings mix the four pixels there and
 * supply what lies beyond the edge. GetFilterRect tells how large the result gets, for which
 * GetReach looks through the map once and keeps the largest steps until SetMap is called.
 */
#include "raster/filters/DisplacementMapFilter.h"

#include "raster/PlayerBitmapData.h"
#include "raster/RasterPlayer.h"
#include "raster/filters/FilterPixels.h"
#include "raster/pixels/ArgbSpans.h"

#include "raster/BitmapSurface.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <optional>

DisplacementMapFilter::DisplacementMapFilter(const DisplacementMapFilter& other)
    : BitmapFilter(other)
    , mapPoint(other.mapPoint)
    , componentX(other.componentX)
    , componentY(other.componentY)
    , scaleX(other.scaleX)
    , scaleY(other.scaleY)
    , mode(other.mode)
    , color(other.color)
{
    // The map is not among the members copied above: SetMap has to register this filter as a user
    // of its own, which the destructor gives back. What was found out about the map is not taken
    // over either.
    SetMap(other.m_map);
}

DisplacementMapFilter::~DisplacementMapFilter()
{
    SetMap(nullptr);
}

void DisplacementMapFilter::SetMap(PlayerBitmapData* map)
{
    if (map) {
        // The new map gets its user before the old one loses it, so a map that is set again keeps
        // one throughout.
        map->AddUser(nullptr);
        map->SyncForPixelAccess(); // now: what else shows it may be half drawn when the filter runs
    }
    if (m_map)
        m_map->Release(nullptr);
    m_map = map;
    // The largest steps belonged to the old map.
    m_isScanned = false;
}

BitmapFilter* DisplacementMapFilter::Clone() const
{
    return new (kMayFail) DisplacementMapFilter(*this);
}

bool DisplacementMapFilter::Equals(const BitmapFilter& other) const
{
    if (other.GetType() != GetType())
        return false;
    const auto& b = static_cast<const DisplacementMapFilter&>(other);
    // Two maps are equal only if they are the same object; their pixels are not compared. The
    // steps that were found are left out, as they only follow from the other members.
    return m_map == b.m_map && mapPoint == b.mapPoint && componentX == b.componentX && componentY == b.componentY
        && scaleX == b.scaleX && scaleY == b.scaleY && mode == b.mode && color == b.color;
}

// ---- The map

namespace {

// Of a channel in a pixel; 32 for none.
int DisplacementChannelShift(int component)
{
    switch (component) {
    case 1:
        return 16;
    case 2:
        return 8;
    case 4:
        return 0;
    case 8:
        return 24;
    default:
        return 32;
    }
}

// The steps from the middle.
int StepsOf(uint32_t pixel, int shift)
{
    // From -128 for 0 to 127 for 255, with 128 as the middle. The test for 32 is needed because
    // shifting a 32-bit number that far is undefined.
    return shift < 32 ? int(pixel >> shift & 255) - 128 : 0;
}

int ToInt(double value)
{
    // Keeps the conversion to int defined for scales and places of any size, with room left for
    // sums of them.
    constexpr double kFarthest = 1 << 22;
    return std::isnan(value) ? 0 : int(std::clamp(value, -kFarthest, kFarthest));
}

// Mixes four pixels by the fractions of a place between them, in 1/256.
uint32_t MixFour(const uint32_t (&pixels)[4], uint32_t fx, uint32_t fy)
{
    constexpr uint32_t kLanes = 0x00ff00ff;
    // Each weight is rounded down, so together they are at most 256 and a lane holds at most 255 *
    // 256 = 65280, which never runs into its neighbour. Halfway in both directions each is 64.
    const uint32_t weights[]
        = { (256 - fy) * (256 - fx) >> 8, (256 - fy) * fx >> 8, (256 - fx) * fy >> 8, fy * fx >> 8 };
    uint32_t low = 0, high = 0;
    for (int i = 0; i < 4; i++) {
        // Two channels are worked on at a time, with 16 bits for each: blue and red in low, green
        // and alpha in high. The sums in high already have their result in the right byte, those
        // in low are shifted down.
        low += (pixels[i] & kLanes) * weights[i];
        high += (pixels[i] >> 8 & kLanes) * weights[i];
    }
    return (low >> 8 & kLanes) | (high & ~kLanes);
}

// The map as large as the display shows it, for as long as this lives. Its pixels are copied
// when the filter draws over them.
class ScaledMap {
public:
    ScaledMap(PlayerBitmapData* map, const FilterScale& scale, const BitmapSurface* drawnOver = nullptr)
    {
        BitmapSurface* surface = map ? map->GetSurface() : nullptr;
        if (!surface)
            return;
        // Rounds up unless the rest is tiny: 100.5 gives 101, while exactly 100 stays 100 and
        // needs no scaled copy.
        const int wide = ToInt(surface->GetWidth() * scale.x + 0.99);
        const int high = ToInt(surface->GetHeight() * scale.y + 0.99);
        if (wide != surface->GetWidth() || high != surface->GetHeight())
            surface = map->GetScaledCopy(wide, high, true);
        if (!surface)
            return;
        m_pixels.emplace(*surface, IntRect { 0, wide, 0, high }, surface == drawnOver);
        // Without a map, or when its pixels can't be had, the size stays 0. Then every place
        // counts as outside the map and At must not be called.
        if (*m_pixels) {
            width = wide;
            height = high;
        }
    }

    uint32_t At(int x, int y) const { return UnpremultiplyPixel(m_pixels->At(x, y)); } // straight

    int width = 0;
    int height = 0;

private:
    std::optional<FilterInput> m_pixels;
};

} // namespace

// How far the map moves anything, in pixels. It is looked through once.
IntPoint DisplacementMapFilter::GetReach(const FilterScale& scale) const
{
    if (!m_isScanned && m_map) {
        // Looked through without the display's scale, which is only multiplied in at the end, so
        // that one pass serves all scales.
        const ScaledMap map(m_map, {});
        const int shiftX = DisplacementChannelShift(componentX), shiftY = DisplacementChannelShift(componentY);
        m_largest = { 0, 0 };
        for (int y = 0; y < map.height; y++) {
            for (int x = 0; x < map.width; x++) {
                const uint32_t pixel = map.At(x, y);
                m_largest.x = std::max(m_largest.x, std::abs(StepsOf(pixel, shiftX)));
                m_largest.y = std::max(m_largest.y, std::abs(StepsOf(pixel, shiftY)));
            }
        }
        // If the map could not be read, the next call tries again.
        m_isScanned = map.width > 0;
    }
    // A scale of 64 and a largest step of 128 make 64 * 128 / 256 = 32 pixels. The sign of the
    // scale doesn't matter for the reach.
    return { std::abs(ToInt(double(scaleX) * scale.x * m_largest.x / 256)),
        std::abs(ToInt(double(scaleY) * scale.y * m_largest.y / 256)) };
}

// Only a colour of its own can be seen outside the source.
IntRect DisplacementMapFilter::GetFilterRect(
    const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const
{
    // The result can't be larger than the source here, so the map need not be looked through.
    if (mode != kColor && input == sourceBounds)
        return input;
    const IntPoint reach = GetReach(scale);
    const IntRect grown = { input.xmin - multiplier * reach.x, input.xmax + multiplier * reach.x,
        input.ymin - multiplier * reach.y, input.ymax + multiplier * reach.y };
    if (mode == kColor)
        return grown;
    return { std::max(grown.xmin, sourceBounds.xmin), std::min(grown.xmax, sourceBounds.xmax),
        std::max(grown.ymin, sourceBounds.ymin), std::min(grown.ymax, sourceBounds.ymax) };
}

// ---- Pixels

namespace {

// The source with what surrounds it.
struct Surroundings {
    const FilterInput& input;
    int mode;
    uint32_t color;

    static int Place(int at, int size, int mode)
    {
        if (mode != DisplacementMapFilter::kWrap)
            return std::clamp(at, 0, size - 1);
        // The remainder of a negative number is negative in C++, so the size is added: in a width
        // of 10, -1 becomes 9.
        const int rest = at % size;
        return rest < 0 ? rest + size : rest;
    }
    uint32_t At(int x, int y) const
    {
        if (input.Contains(x, y))
            return input.At(x, y);
        if (mode == DisplacementMapFilter::kColor)
            return color;
        // With kIgnore this is reached too, by the neighbours at x + 1 and y + 1 of a place on the
        // edge; they repeat the edge.
        return input.At(Place(x, input.GetWidth(), mode), Place(y, input.GetHeight(), mode));
    }
    // Fractions in 1/256.
    uint32_t Between(int x, int y, uint32_t fx, uint32_t fy) const
    {
        if (fx == 0 && fy == 0)
            return At(x, y);
        return MixFour({ At(x, y), At(x + 1, y), At(x, y + 1), At(x + 1, y + 1) }, fx, fy);
    }
};

} // namespace

bool DisplacementMapFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const
{
    if (!IsFilterFormat(source) || !IsFilterFormat(destination))
        return false;
    if (sourceRect.IsEmpty() || destinationRect.IsEmpty())
        return true;
    const ScaledMap map(m_map, scale, &destination);
    // Only with kColor does the result begin before the source, and the area is moved by as much.
    const IntPoint reach = mode == kColor ? GetReach(scale) : IntPoint { 0, 0 };
    const IntRect result = GetFilterRect(sourceBounds, sourceRect, 1, scale);
    IntRect area = destinationRect;
    area.Offset(reach.x, reach.y);
    // Taken before the area is cut to the destination, since cutting changes the corner from which
    // it is measured.
    const IntPoint toSource = { result.xmin - area.xmin, result.ymin - area.ymin };
    // Pixels are read from all over the source while others are written, so drawing onto itself
    // needs a copy.
    const FilterInput input(source, sourceBounds, &source == &destination);
    const LockedPixels out(destination);
    if (!input || !out)
        return false;
    area = { std::max(area.xmin, 0), std::min(area.xmax, out.GetWidth()), std::max(area.ymin, 0),
        std::min(area.ymax, out.GetHeight()) };
    if (area.xmin >= area.xmax || area.ymin >= area.ymax)
        return true;

    // The source's pixels are premultiplied, so the colour is made so as well before it is mixed
    // with them.
    const Surroundings around = { input, mode, PremultiplyPixel(color | 0xff000000, color >> 24) };
    const IntPoint mapAt = { ToInt(mapPoint.x * scale.x), ToInt(mapPoint.y * scale.y) };
    const int shiftX = DisplacementChannelShift(componentX), shiftY = DisplacementChannelShift(componentY);
    // Steps times this, shifted by 8, are 1/256 pixels. A scale of 10 gives 2560; a channel of 192
    // is 64 steps, thus 640, which is two and a half pixels.
    const int64_t stepX = int64_t(double(scaleX) * scale.x * 256), stepY = int64_t(double(scaleY) * scale.y * 256);
    const auto drawRow = [&](int row) {
        const int y = row + toSource.y;
        const int mapY = y - mapAt.y;
        for (int column = area.xmin; column < area.xmax; column++) {
            const int x = column + toSource.x;
            const int mapX = x - mapAt.x;
            uint32_t& pixel = out[row][column];
            // Where the map doesn't reach, nothing is moved.
            if (mapX < 0 || mapX >= map.width || mapY < 0 || mapY >= map.height) {
                pixel = (input.Contains(x, y) ? input.At(x, y) : around.color) | out.GetOpaqueBits();
                continue;
            }
            const uint32_t says = map.At(mapX, mapY);
            const int moveX = int(StepsOf(says, shiftX) * stepX >> 8);
            const int moveY = int(StepsOf(says, shiftY) * stepY >> 8);
            // The shift rounds down, and the lower eight bits are the fraction from there on, also
            // for negative moves: -640 is -3 pixels and 128/256.
            int fromX = x + (moveX >> 8), fromY = y + (moveY >> 8);
            // As unsigned numbers negative places are large too, so one comparison covers both
            // edges. Each direction is judged by itself: a pixel may stay in its column and still
            // move down.
            if (mode == kIgnore && unsigned(fromX) >= unsigned(input.GetWidth()))
                fromX = x;
            if (mode == kIgnore && unsigned(fromY) >= unsigned(input.GetHeight()))
                fromY = y;
            pixel = around.Between(fromX, fromY, uint32_t(moveX & 255), uint32_t(moveY & 255)) | out.GetOpaqueBits();
        }
    };
    ForFilterRows(
        destination.GetPlayer(), area.Height(), int64_t(area.Width()) * area.Height(), [&](int first, int last) {
            for (int row = area.ymin + first; row < area.ymin + last; row++)
                drawRow(row);
        });
    return true;
}

// ---- Names

static constexpr const char* kModeNames[] = { "wrap", "clamp", "ignore", "color" };

int DisplacementModeFromString(const char* name)
{
    // Names must match exactly, upper and lower case included.
    for (int mode = 0; mode < int(std::size(kModeNames)); mode++) {
        if (strcmp(name, kModeNames[mode]) == 0)
            return mode;
    }
    return DisplacementMapFilter::kWrap;
}

const char* DisplacementModeToString(int mode)
{
    return mode >= 0 && mode < int(std::size(kModeNames)) ? kModeNames[mode] : "unknown";
}
