// Smaller copies of a bitmap, each half as wide and high as the one before. They are
// purged and restored like the bitmap itself.

#include "raster/BitmapImage.h"

#include "memory/Instead.h"
#include "raster/BitmapDecodeJob.h"
#include "raster/PurgeManager.h"
#include "raster/pixels/Downsample.h"

#include <algorithm>
#include <utility>

class MipLevelItem : public PurgeableItem, public FixedObject {
public:
    MipLevelItem(PurgeManager* manager, BitmapImage& level)
        : PurgeableItem(manager, kMipLevel)
        , m_level(level)
    {
    }

    size_t GetByteSize() const override { return m_level.GetByteSize(); }
    bool CanPurge() const override { return m_level.HasPixels() && m_level.useCount == 0; }
    void Purge() override { m_level.PurgeBits(false); }
    void Restore() override { m_level.RebuildMipLevel(nullptr); }

private:
    BitmapImage& m_level;
};

BitmapImage* BitmapImage::GetMipLevel(PurgeManager* manager)
{
    const bool isHalvable = width >= 2 && height >= 2 && !((width | height) & 1);
    if (m_mipLevel || noMipLevels || format < kBitmap8 || format > kBitmap32 || !isHalvable)
        return m_mipLevel;
    BitmapImage* level = new BitmapImage;
    level->m_parent = this;
    level->format = kBitmap32;
    level->width = width / 2;
    level->height = height / 2;
    level->rowBytes = level->width * 4;
    level->hasAlpha = hasAlpha;
    level->transparentBorder = transparentBorder;
    level->borderScanned = borderScanned;
    level->allocationMayFail = true;
    level->m_item = new MipLevelItem(manager, *level);
    return m_mipLevel = level;
}

void BitmapImage::FreeMipChain()
{
    delete std::exchange(m_mipLevel, nullptr); // which frees its own first
}

void BitmapImage::InvalidateMipLevels(const IntRect& rect)
{
    IntRect part = rect;
    for (BitmapImage* level = m_mipLevel; level && !part.IsEmpty(); level = level->m_mipLevel) {
        part = { part.xmin >> 1, int((int64_t(part.xmax) + 1) >> 1), part.ymin >> 1,
            int((int64_t(part.ymax) + 1) >> 1) };
        if (level->pixels)
            level->RebuildMipLevel(&part);
    }
}

// The part is in the level's own pixels; null: all of it.
void BitmapImage::RebuildMipLevel(const IntRect* part)
{
    if (m_isRestoring)
        return;
    IntRect area = { 0, width, 0, height };
    if (part && pixels)
        area = { std::max(part->xmin, 0), std::min(part->xmax, width), std::max(part->ymin, 0),
            std::min(part->ymax, height) };
    if (area.xmin >= area.xmax || area.ymin >= area.ymax)
        return;

    const int32_t users = useCount;
    bool done = false;
    {
        const Instead<bool> restoring(m_isRestoring, true);
        const Instead<int32_t> keepsPixels(useCount, users + (pixels != nullptr)); // nobody purges them meanwhile
        BitmapImage* larger = m_parent;
        int levels = 1;
        for (; !larger->pixels && larger->m_parent; levels++)
            larger = larger->m_parent;
        if (!larger->pixels && levels > 3) {
            // The largest one is only made smaller by up to 8.
            for (int i = 0; i < 3; i++)
                larger = larger->m_mipLevel;
            levels -= 3;
        } else if (!larger->pixels) {
            done = !pixels && DecodeMipFromSource(*larger, 1 << levels);
        }
        if (!done)
            done = ReduceFrom(*larger, levels, area);
    }
    lockedPixels = users > 0 ? pixels : nullptr;
    if (pixels)
        m_item->Register();
}

bool BitmapImage::ReduceFrom(BitmapImage& larger, int levels, const IntRect& area)
{
    const uint8_t* bits = larger.AcquireBits();
    if (bits && !pixels)
        Allocate(true);
    const int factor = 1 << (levels - 1); // that is left to the last pass
    const ptrdiff_t stepBytes = ptrdiff_t(area.Width()) * factor * 4;
    uint8_t* steps = nullptr; // half-done rows
    if (bits && pixels && levels > 1)
        steps = static_cast<uint8_t*>(FixedAlloc(size_t(stepBytes) * size_t(factor), kMayFail));
    const bool done = bits && pixels && (levels == 1 || steps);
    hasAlpha = larger.hasAlpha;

    for (int y = area.ymin; done && y < area.ymax; y++) {
        const BitmapRows source = { bits, larger.rowBytes, larger.format, larger.colorTable };
        uint32_t* const out = reinterpret_cast<uint32_t*>(pixels + ptrdiff_t(y) * rowBytes) + area.xmin;
        if (levels == 1) {
            DownsampleRows(source, out, 0, { area.xmin, area.xmax, y, y + 1 });
            continue;
        }
        uint32_t* const first = reinterpret_cast<uint32_t*>(steps);
        DownsampleRows(
            source, first, stepBytes, { area.xmin * factor, area.xmax * factor, y * factor, (y + 1) * factor });
        const BitmapRows reduced = { steps, stepBytes, kBitmap32 };
        for (int left = factor / 2; left >= 1; left /= 2)
            DownsampleRows(reduced, left > 1 ? first : out, stepBytes, { 0, area.Width() * left, 0, left });
    }
    FixedFree(steps);
    larger.ReleaseBits();
    return done;
}
